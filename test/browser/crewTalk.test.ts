// People of one crew, each in a browser, with Chromium's made-up microphones: they call each other and write.
import { randomUUID } from "node:crypto";
import type { Page } from "playwright-core";
import { beforeAll, expect, test, vi } from "vitest";
import { bodyWithFiles } from "../../src/watch/chat/chatBody.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import { SLOW_MS } from "./builtPage.ts";
import { command, crewOf, hearCore } from "./coreOfPage.ts";
import { servedApplication } from "./servedApplication.ts";
import { followVoices, heard, VOICE_ARGS } from "./voices.ts";

// Without a chart the pages leave the machine to the calls.
const served = servedApplication({ args: ["--disable-3d-apis", ...VOICE_ARGS], isCharted: false });
/**
 * The crew is started under this id, and the same id names the crew's thread as c: plus id when
 * albums are sent, so both uses must keep the one value.
 */
const VESSEL = "0b0a0000-0000-7000-8000-000000000001";
let ada: Page;
let ben: Page;

/**
 * Makes a browser context of its own for each call, so two pages of one account still count as two
 * devices with separate storage. The microphone permission and hearCore belong to the context and
 * are set before its page exists. The page is handed back only after its crew view shows an access
 * token, so callers can send commands at once.
 */
async function open(account: { readonly email: string }): Promise<Page> {
  const context = await served.browser.newContext({ permissions: ["microphone"], deviceScaleFactor: 1 });
  context.setDefaultTimeout(3 * SLOW_MS);
  await hearCore(context);
  const page = await context.newPage();
  await page.goto(served.application.signedInAddressOf(account));
  await known(page, ({ session }) => session?.accessToken);
  await followVoices(page);
  return page;
}

/**
 * Reads anew until the matcher holds or the time is up. The result must be awaited, or the test
 * runs on without the check.
 */
const poll = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 3 * SLOW_MS });

/** Waits until the crew's view has it. */
const known = <T>(page: Page, read: (crew: CrewView) => T): Promise<NonNullable<T>> =>
  vi.waitFor(
    async () => {
      // The view is fetched again on every try, as an earlier copy would not show what has changed
      // since.
      const crew = await crewOf(page);
      const value = crew && read(crew);
      // The throw is what makes waitFor try again. Any falsy value counts as not there, so a
      // reader that returns 0, false or null keeps waiting until the time is up.
      if (!value) throw new Error("not there yet");
      return value;
    },
    { timeout: 3 * SLOW_MS, interval: 200 },
  );

/**
 * A name given as a string matches any part of the button's name, whatever its case, so "back"
 * need not be the whole label. Buttons outside the call dialog are never found.
 */
const button = (page: Page, name: string) => page.getByRole("dialog", { name: "Call" }).getByRole("button", { name });

/** The last one joins the others. */
async function comeAboard(crew: readonly Page[]): Promise<void> {
  // The code shown before the invitation is remembered, because the view may still hold it just
  // after the command. Only a code that differs from it is handed to the newcomer.
  const used = (await crewOf(ada))?.pairing.code;
  await command(ada, "crew.invite");
  const code = await known(ada, ({ pairing }) => (pairing.code === used ? null : pairing.code));
  // Only the last page of the list joins, so the pages before it must already be in the crew. The
  // first invitation is for Ben, the second for the third page.
  await command(crew.at(-1) as Page, "crew.join", { code });
  // Each knows what the others' devices are and can.
  const isHeard = ({ members }: CrewView) =>
    members.length === crew.length - 1 && members.every(({ live, account }) => live && account !== null);
  // A page's member list leaves out the page itself: in a crew of three each must see two others,
  // both live and with a known account. Calls made before that could miss a device.
  for (const page of crew) await known(page, isHeard);
}

// The tests below share these two pages and this crew, and build on what the earlier ones left.
// Ada must start the crew before comeAboard, which has her send the invitation.
beforeAll(async () => {
  [ada, ben] = [await open(served.application.account), await open(served.application.second)];
  await command(ada, "crew.start", { vesselId: VESSEL, name: "Wild Duck" });
  await comeAboard([ada, ben]);
}, 12 * SLOW_MS);

/**
 * Ada is the caller in every use. Each called page is asked for its own member id, so it must have
 * come aboard first.
 */
async function call(...called: readonly Page[]): Promise<void> {
  const members = await Promise.all(called.map(async (page) => (await crewOf(page))?.self.id));
  await command(ada, "crew.call-start", { members });
}

test(
  "one calls, the other answers, both are heard, and an alarm holds the call back",
  async () => {
    await call(ben);
    await button(ben, "Answer").waitFor();
    // While it rings no voice may come through yet; the count rises to one only after the answer.
    expect(await heard(ben)).toBe(0);
    // Beside the readouts of a phone held sideways it is in sight to its edge.
    await ben.setViewportSize({ width: 667, height: 375 });
    // Compares right edges within the page. If the card is not found its edge counts as 0, so a
    // visible button fails the check instead of passing it by accident.
    const isWithinCard = () =>
      button(ben, "Answer").evaluate((answer) => {
        const rightOf = (element: Element | null) => element?.getBoundingClientRect().right ?? 0;
        return rightOf(answer) < rightOf(answer.closest(".qm-card"));
      });
    await poll(isWithinCard).toBe(true);
    await button(ben, "Answer").click();
    // Both ends are checked, since sound could flow one way only. Each hears one voice, that of
    // the other.
    for (const page of [ada, ben]) {
      await page.getByRole("dialog", { name: "Call" }).getByRole("timer").waitFor();
      await poll(() => heard(page)).toBe(1);
    }
    await command(ben, "alarm.test", { sound: "siren" });
    const why = ben.getByText("The call’s audio is held until it stops.");
    await why.waitFor();
    // The notices of an alarm leave a phone held sideways no more room than this.
    await ben.setViewportSize({ width: 740, height: 230 });
    // The same comparison as for the button, now with bottom edges: the line must end above the
    // lower edge of its card.
    const isInSight = () =>
      why.evaluate((line) => {
        const bottomOf = (element: Element | null) => element?.getBoundingClientRect().bottom ?? 0;
        return bottomOf(line) < bottomOf(line.closest(".qm-card"));
      });
    await poll(isInSight).toBe(true);
    // Ada alone hangs up, yet the dialog has to go on both pages.
    await button(ada, "Hang up").click();
    for (const page of [ada, ben]) {
      await page.getByRole("dialog", { name: "Call" }).waitFor({ state: "detached" });
      // The list must hold exactly one connection, and that one closed. A second entry fails the
      // comparison, as does one that is still open.
      const states = () =>
        page.evaluate(() => (Reflect.get(window, "connections") as RTCPeerConnection[]).map((c) => c.connectionState));
      await poll(states).toEqual(["closed"]);
    }
  },
  12 * SLOW_MS,
);

test(
  "a call that nobody took stays in sight, and can be returned",
  async () => {
    await call(ben);
    // Ada may hang up only once the call is seen to ring at Ben's. Otherwise it could end before
    // it reached him, and there would be nothing to return.
    await button(ben, "Answer").waitFor();
    await button(ada, "Hang up").click();
    // Now the roles change: Ben calls from the dialog that stayed, and Ada is the one who
    // declines.
    await button(ben, "back").click();
    await button(ada, "Decline").click();
    await ben.getByRole("heading", { name: "can’t talk now" }).waitFor();
  },
  12 * SLOW_MS,
);

test(
  "three hear each other, whoever answers first, and two go on when the third leaves",
  async () => {
    // Eve signs in with Ada's account but in a context of her own, so the crew gets a third device
    // without a third account.
    const eve = await open(served.application.account);
    const all = [ada, ben, eve];
    await comeAboard(all);
    await call(ben, eve);
    // Eve is second in the list of the called but answers first, so the connections are not made
    // in the order of the list.
    await button(eve, "Answer").click();
    await button(ben, "Answer").click();
    // With three in the call each page hears the two others. After Eve hangs up the count must
    // fall to one on the pages that remain.
    for (const page of all) await poll(() => heard(page)).toBe(2);
    await button(eve, "Hang up").click();
    for (const page of [ada, ben]) await poll(() => heard(page)).toBe(1);
    await button(ada, "Hang up").click();
    // Closing the context ends Eve's page, so that the tests after this one have only Ada and Ben
    // at work.
    await eve.context().close();
  },
  12 * SLOW_MS,
);

/**
 * Takes the first match on the whole page, so where several buttons fit the name, their order
 * decides.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name }).first().click();
const openMessages = async (page: Page) => {
  // The patterns are tied to the start only, so a label may go on after the word and still match.
  await press(page, /^Menu/);
  await press(page, /^Messages/);
};
const write = async (page: Page, text: string) => {
  // Filling replaces what stands in the field, so text left by a refused message does not end up
  // in the next one.
  await page.getByRole("textbox", { name: "Message" }).fill(text);
  await press(page, "Send");
};
const shows = (page: Page, text: string) => page.getByText(text, { exact: true }).first().waitFor();

test(
  "what one writes the other reads, to all aboard and to one alone with a photo",
  async () => {
    const { application } = served;
    // The call tests left Ben's page at the size of a phone held sideways; here both start
    // upright.
    for (const page of [ada, ben]) await page.setViewportSize({ width: 390, height: 844 });

    await openMessages(ada);
    await press(ada, /^Wild Duck crew/);
    // Twelve characters 84 times make 1008, eight more than the limit. The field must still hold
    // all 1008 after the refusal.
    await write(ada, "Long story. ".repeat(84));
    await shows(ada, "Not sent: a message is 1 to 1000 characters.");
    expect(await ada.getByRole("textbox", { name: "Message" }).inputValue()).toHaveLength(1008);
    await write(ada, "Fish is ready");
    await openMessages(ben);
    await press(ben, /Fish is ready/);
    await write(ben, "Coming");
    await shows(ada, "Coming");
    // On a phone that is turned the end stays in sight.
    await ada.setViewportSize({ width: 667, height: 375 });
    // The gap between the last bubble and the field for writing: a field that starts at 300 and a
    // bubble that ends at 290 give 10. A bubble that runs under the field gives a negative number.
    const overField = () =>
      ada.evaluate(() => {
        const boxOf = (selector: string) => [...document.querySelectorAll(selector)].at(-1)?.getBoundingClientRect();
        return (boxOf(".qm-composer")?.top ?? 0) - (boxOf(".qm-bubble")?.bottom ?? 0);
      });
    await poll(overField).toBeGreaterThanOrEqual(0);
    await ada.setViewportSize({ width: 390, height: 844 });
    // Nor does a keyboard that leaves little room, as under an alarm, cover what was written last.
    const keyboard = (px: number) =>
      ada.evaluate((covered) => {
        // No real keyboard opens here, so the height of the visual viewport is replaced: 844 less
        // 560 leaves 284. It must be configurable, or the later call with 0 could not define it
        // again.
        Object.defineProperty(visualViewport, "height", { configurable: true, get: () => innerHeight - covered });
        // A replaced getter tells nobody of the change, so the event is sent by hand.
        visualViewport?.dispatchEvent(new Event("resize"));
      }, px);
    await ada.getByRole("textbox", { name: "Message" }).focus();
    await keyboard(560);
    // Measures how far the last bubble reaches below the top of the scrolled body. More than 20
    // pixels means that its end is not hidden under the head.
    const underHead = () =>
      ada.evaluate(() => {
        const last = [...document.querySelectorAll(".qm-bubble")].at(-1);
        return (
          (last?.getBoundingClientRect().bottom ?? 0) -
          (last?.closest(".qm-task-body")?.getBoundingClientRect().top ?? 0)
        );
      });
    await poll(underHead).toBeGreaterThan(20);
    await keyboard(0);

    // To one alone, from the card that the other's words lead to.
    await ada.getByText("Coming", { exact: true }).click();
    await press(ada, /profile$/);
    await press(ada, /^Message$/);
    const pick = async (...files: readonly { name: string; mimeType: string; buffer: Buffer }[]) => {
      // The wait for the file chooser begins before the press, since the event could otherwise
      // pass unheard.
      const picked = ada.waitForEvent("filechooser");
      await press(ada, "Add photos or videos");
      await (await picked).setFiles(files);
    };
    // One of a kind that the browser does not know.
    await pick(
      { name: "cake.png", mimeType: "image/png", buffer: await ada.screenshot() },
      { name: "cake.heic", mimeType: "image/heic", buffer: Buffer.from("ftypheic") },
    );
    await write(ada, "Happy birthday");
    await press(ben, /^Back to Messages/);
    await press(ben, /Happy birthday/);
    await ben.getByRole("button", { name: "Open Photo" }).first().waitFor();
    await ben.getByRole("button", { name: /HEIC.*Cannot be shown on this device.*Save/ }).waitFor();

    // Nor is a photo lost that was seen: it stays on the device.
    const requests = "**/storage/v1/**";
    // Blocked before the reload, so the photo that shows afterwards can only come from what the
    // device kept.
    await ben.route(requests, (route) => route.abort());
    await ben.reload();
    await openMessages(ben);
    await press(ben, /Happy birthday/);
    // An image that failed to load has a natural width of 0, so a broken picture cannot pass even
    // though its element is there.
    const isShown = () =>
      ben
        .locator(".qm-chat-file img")
        .first()
        .evaluate((image) => "naturalWidth" in image && image.naturalWidth);
    await poll(isShown).toBeGreaterThan(100);
    await ben.unroute(requests);

    // Of a long conversation only the photos in sight are fetched, each once.
    const { backend, account } = application;
    const uploader = backend.db.get<{ id: string }>("SELECT id FROM accounts WHERE email = :email", account)?.id ?? "";
    const bytes = await ada.screenshot({ type: "jpeg" });
    // Ten messages with four photos make 40. Each photo has its own id, hence its own path, though
    // all share the same bytes. The files are put into the backend before the message that names
    // them goes out.
    for (let i = 0; i < 10; i += 1) {
      const photos = Array.from({ length: 4 }, () => ({ uploader, id: randomUUID(), ext: "jpg", size: bytes.length }));
      for (const { id } of photos) {
        backend.perform(({ files }) =>
          files.put("chat", `${uploader}/${id}.jpg`, { type: "image/jpeg", bytes }, uploader),
        );
      }
      await command(ada, "chat.send", { thread: `c:${VESSEL}`, body: bodyWithFiles(`Album ${i}`, photos) });
    }
    const fetched: string[] = [];
    // Listening starts before the thread is opened, so that its first requests are counted too.
    ben.on("request", (request) => void (request.url().includes("/sign/chat/") && fetched.push(request.url())));
    await press(ben, /^Back to Messages/);
    await press(ben, /Album 9/);
    await poll(() => ben.locator(".qm-chat-file img[src]").count()).toBeGreaterThan(0);
    // The first picture only shows that fetching has begun. The extra second gives surplus
    // requests time to appear before they are counted.
    await ben.waitForTimeout(1000);
    // Fewer than 16 of the 40 may have been asked for. The set below drops repeats, so equal sizes
    // mean that no address was requested twice.
    expect(fetched.length).toBeLessThan(16);
    expect(new Set(fetched).size).toBe(fetched.length);
    await press(ben, /^Back to Messages/);
    await press(ben, /Happy birthday/);

    // Lines go while a photo finds no way, and it goes by itself, also when its page has ended.
    await ada.route(requests, (route) => route.abort());
    await pick({ name: "buoy.png", mimeType: "image/png", buffer: await ada.screenshot() });
    await write(ada, "A buoy");
    await ada.getByText("Waiting to send").first().waitFor();
    // This line is written later but must arrive while the photo is still held up, so one stuck
    // message does not block the next.
    await write(ada, "Look to port");
    await shows(ben, "Look to port");
    await ada.unroute(requests);
    await ada.reload();
    await shows(ben, "A buoy");
    await openMessages(ada);
    await press(ada, /A buoy/);
    // One bubble exactly: sending again after the reload must not double the message.
    await poll(() => ada.getByText("A buoy", { exact: true }).count()).toBe(1);

    // A full disk takes no message: its words and its photo stand there again.
    const browser = await ada.context().newCDPSession(ada);
    // One byte of quota makes the next write fail. It is not lifted again here, so a step added
    // below that stores something on Ada's page would be refused as well.
    await browser.send("Storage.overrideQuotaForOrigin", { origin: new URL(application.address).origin, quotaSize: 1 });
    await pick({ name: "sea.png", mimeType: "image/png", buffer: await ada.screenshot() });
    await write(ada, "Look at the sea");
    await shows(ada, "Not sent: this device is out of storage space.");
    await ada.getByRole("button", { name: /^Remove / }).waitFor();
    expect(await ada.getByRole("textbox", { name: "Message" }).inputValue()).toBe("Look at the sea");
  },
  20 * SLOW_MS,
);
