// Two people aboard write to each other in the running application.
import { randomUUID } from "node:crypto";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { bodyWithFiles } from "../../src/watch/chat/chatBody.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";
import { command, crewOf, hearCore } from "./coreOfPage.ts";
import { setCharted, testedBrowser } from "./servedApplication.ts";

/**
 * The two accounts of one local application each get a browser context of their own, so their
 * sessions and what their devices store stay apart. What a person would do goes through buttons
 * and fields, while the crew and the bulk of a long conversation are made by commands to the core.
 * One long test carries its state along: the crew must exist before the first message, and later
 * steps find a conversation by the last words written in it. Requests are cut off and let through
 * again on the way, so the order of the steps matters.
 */
const VESSEL = "0b0a0000-0000-7000-8000-000000000001";

let application: LocalApplication;
let browser: Browser;

/**
 * Signs an account in without a mailbox: the backend writes the sign-in mail directly, and its
 * token goes into the address as the link would carry it. The page is handed out only when the
 * core holds an access token, because the crew commands that follow are given to a signed-in core.
 */
async function open({ email }: { readonly email: string }): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, deviceScaleFactor: 1 });
  context.setDefaultTimeout(3 * SLOW_MS);
  await hearCore(context);
  const page = await context.newPage();
  const mail = application.backend.accounts.writeMail("sign-in", email, application.address);
  await page.goto(`${application.address}#sign-in=${mail?.token}`);
  await poll(async () => (await crewOf(page))?.session?.accessToken).toEqual(expect.any(String));
  return page;
}

/**
 * Repeats the reading until the matcher passes. An optional chain that still yields undefined is
 * therefore just "not yet", and only the timeout makes it a failure.
 */
const poll = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 3 * SLOW_MS });

/**
 * A name given as text matches any part of a label, whatever its case, so names that begin alike
 * need an anchored expression: /^Message$/ leaves out "Messages".
 */
const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name }).first().click();
const openMessages = async (page: Page) => {
  await press(page, /^Menu/);
  await press(page, /^Messages/);
};
/**
 * Filling replaces what stands in the field, so a refused text that was left there does not mix
 * with the next one.
 */
const write = async (page: Page, text: string) => {
  await page.getByRole("textbox", { name: "Message" }).fill(text);
  await press(page, "Send");
};
/**
 * The whole text of an element must match. The same words may stand in several places, and waiting
 * for more than one match would throw, hence the first.
 */
const shows = (page: Page, text: string) => page.getByText(text, { exact: true }).first().waitFor();

beforeAll(async () => {
  application = await LocalApplication.start({ folder: madeFolder() });
  setCharted(application, false);
  // Messages need no chart, and drawing two of them takes a machine without a graphics card minutes.
  browser = await testedBrowser(["--disable-3d-apis"]);
}, 4 * SLOW_MS);

// When the start failed, either may still be undefined, and the cleanup must not hide that first
// error.
afterAll(async () => {
  await browser?.close();
  await application?.close();
});

test(
  "what one writes the other reads, to all aboard and to one alone with a photo",
  async () => {
    const [ada, ben] = await Promise.all([open(application.account), open(application.second)]);
    await command(ada, "crew.start", { vesselId: VESSEL, name: "Wild Duck" });
    await command(ada, "crew.invite");
    // The code comes some time after the invitation, and the other cannot join without it.
    await poll(async () => (await crewOf(ada))?.pairing.code).toEqual(expect.any(String));
    await command(ben, "crew.join", { code: (await crewOf(ada))?.pairing.code });
    await poll(async () => (await crewOf(ada))?.members.length).toBe(1);

    await openMessages(ada);
    await press(ada, /^Wild Duck crew/);
    // Twelve characters 84 times make 1008, eight more than a message may have.
    await write(ada, "Long story. ".repeat(84));
    await shows(ada, "Not sent: a message is 1 to 1000 characters.");
    // A refused text stays in the field whole, its last space included.
    expect(await ada.getByRole("textbox", { name: "Message" }).inputValue()).toHaveLength(1008);
    await write(ada, "Fish is ready");
    await openMessages(ben);
    await press(ben, /Fish is ready/);
    await write(ben, "Coming");
    await shows(ada, "Coming");
    // On a phone that is turned the end stays in sight.
    await ada.setViewportSize({ width: 667, height: 375 });
    // The room between the last bubble and the field below it: a field that begins at 300 and a
    // bubble that ends at 290 give 10. Below zero the field would cover the bubble.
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
        // The browser's own height cannot be set, so a property of the object itself hides it. It
        // is configurable because a second call defines it anew. With 560 covered, 284 of 844
        // pixels remain.
        Object.defineProperty(visualViewport, "height", { configurable: true, get: () => innerHeight - covered });
        // Changing the property fires nothing by itself; the page learns of the new height from
        // this event.
        visualViewport?.dispatchEvent(new Event("resize"));
      }, px);
    await ada.getByRole("textbox", { name: "Message" }).focus();
    await keyboard(560);
    // How far the last bubble reaches below the upper edge of the scrolled part. More than 20
    // means that a strip of it is in sight and not scrolled away under the head.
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
      // Listening begins before the press, or the file chooser could open unheard.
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
    // With the storage cut off, a photo that appears after the reload can only come from the
    // device. The route belongs to the page and outlasts the reload.
    await ben.route(requests, (route) => route.abort());
    await ben.reload();
    await openMessages(ben);
    await press(ben, /Happy birthday/);
    const isShown = () =>
      ben
        .locator(".qm-chat-file img")
        .first()
        .evaluate((image) => "naturalWidth" in image && image.naturalWidth);
    // An image that failed to load has a natural width of 0; the screenshot it was made from is
    // 390 wide.
    await poll(isShown).toBeGreaterThan(100);
    await ben.unroute(requests);

    // Of a long conversation only the photos in sight are fetched, each once.
    const { backend, account } = application;
    const uploader = backend.db.get<{ id: string }>("SELECT id FROM accounts WHERE email = :email", account)?.id ?? "";
    const bytes = await ada.screenshot({ type: "jpeg" });
    // Ten albums of four make 40 photos, all with the same bytes but each with an id of its own.
    for (let i = 0; i < 10; i += 1) {
      const photos = Array.from({ length: 4 }, () => ({ uploader, id: randomUUID(), ext: "jpg", size: bytes.length }));
      for (const { id } of photos) {
        // The files are put into the store before the message that names them is sent.
        backend.perform(({ files }) =>
          files.put("chat", `${uploader}/${id}.jpg`, { type: "image/jpeg", bytes }, uploader),
        );
      }
      await command(ada, "chat.send", { thread: `c:${VESSEL}`, body: bodyWithFiles(`Album ${i}`, photos) });
    }
    const fetched: string[] = [];
    ben.on("request", (request) => void (request.url().includes("/sign/chat/") && fetched.push(request.url())));
    await press(ben, /^Back to Messages/);
    await press(ben, /Album 9/);
    await poll(() => ben.locator(".qm-chat-file img[src]").count()).toBeGreaterThan(0);
    // No event tells that nothing more is fetched, so surplus requests get a second to show up.
    await ben.waitForTimeout(1000);
    // Fewer than 16 of 40 means that less than four albums' worth was asked for; the set below
    // shrinks if an address came twice.
    expect(fetched.length).toBeLessThan(16);
    expect(new Set(fetched).size).toBe(fetched.length);
    await press(ben, /^Back to Messages/);
    await press(ben, /Happy birthday/);

    // Lines go while a photo finds no way, and it goes by itself, also when its page has ended.
    await ada.route(requests, (route) => route.abort());
    await pick({ name: "buoy.png", mimeType: "image/png", buffer: await ada.screenshot() });
    await write(ada, "A buoy");
    await ada.getByText("Waiting to send").first().waitFor();
    await write(ada, "Look to port");
    await shows(ben, "Look to port");
    await ada.unroute(requests);
    // The page that held the unsent photo ends here, so the message has to be taken up again from
    // what the device kept.
    await ada.reload();
    await shows(ben, "A buoy");
    await openMessages(ada);
    await press(ada, /A buoy/);
    // One match, not two: the message that was resumed must not stand there twice.
    await poll(() => ada.getByText("A buoy", { exact: true }).count()).toBe(1);

    // A full disk takes no message: its words and its photo stand there again.
    const browser = await ada.context().newCDPSession(ada);
    // One byte is less than the origin already uses, so the next thing to be stored is refused.
    await browser.send("Storage.overrideQuotaForOrigin", { origin: new URL(application.address).origin, quotaSize: 1 });
    await pick({ name: "sea.png", mimeType: "image/png", buffer: await ada.screenshot() });
    await write(ada, "Look at the sea");
    await shows(ada, "Not sent: this device is out of storage space.");
    await ada.getByRole("button", { name: /^Remove / }).waitFor();
    expect(await ada.getByRole("textbox", { name: "Message" }).inputValue()).toBe("Look at the sea");
  },
  20 * SLOW_MS,
);
