// People of one crew, each in a browser, with Chromium's made-up microphones: they call and hear each other.
import type { Page } from "playwright-core";
import { beforeAll, expect, test, vi } from "vitest";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import { SLOW_MS } from "./builtPage.ts";
import { command, crewOf, hearCore } from "./coreOfPage.ts";
import { servedApplication } from "./servedApplication.ts";
import { followVoices, heard, VOICE_ARGS } from "./voices.ts";

// Without a chart the pages leave the machine to the calls.
const served = servedApplication({ args: ["--disable-3d-apis", ...VOICE_ARGS] });
/**
 * Both pages stay open through all tests of the file, so each test has to end its call before the
 * next one starts.
 */
let ada: Page;
let ben: Page;

/**
 * Signs in without a mailbox: the backend writes the mail, and its token goes into the address.
 * Each page has a context of its own, so even two pages of one account share no storage.
 */
async function open(account: { readonly email: string }): Promise<Page> {
  const geolocation = { latitude: 46.83, longitude: -29.99, accuracy: 5 };
  const context = await served.browser.newContext({ permissions: ["geolocation", "microphone"], geolocation });
  context.setDefaultTimeout(3 * SLOW_MS);
  await hearCore(context);
  const page = await context.newPage();
  const { accounts } = served.application.backend;
  const mail = accounts.writeMail("sign-in", account.email, served.application.address);
  await page.goto(`${served.application.address}#sign-in=${mail?.token}`);
  // The session's token shows that signing in is done. Commands for the crew come after it.
  await known(page, ({ session }) => session?.accessToken);
  await followVoices(page);
  return page;
}

const poll = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 3 * SLOW_MS });

/** Waits until the crew's view has it. */
const known = <T>(page: Page, read: (crew: CrewView) => T): Promise<NonNullable<T>> =>
  vi.waitFor(
    async () => {
      const crew = await crewOf(page);
      const value = crew && read(crew);
      // Whatever is falsy counts as not there yet, so a reader may return a value or a plain yes
      // or no. The error makes waitFor ask again after 200 ms, for up to three minutes.
      if (!value) throw new Error("not there yet");
      return value;
    },
    { timeout: 3 * SLOW_MS, interval: 200 },
  );

/**
 * A name given as text matches any part of the label, whatever its case: "back" is enough for a
 * button that also names the caller.
 */
const button = (page: Page, name: string) => page.getByRole("dialog", { name: "Call" }).getByRole("button", { name });

/** The last one joins the others. */
async function comeAboard(crew: readonly Page[]): Promise<void> {
  // The code from before the invitation. Without it the wait below could return at once with a
  // code that an earlier member has used.
  const used = (await crewOf(ada))?.pairing.code;
  await command(ada, "crew.invite");
  const code = await known(ada, ({ pairing }) => (pairing.code === used ? null : pairing.code));
  await command(crew.at(-1) as Page, "crew.join", { code });
  // Each knows what the others' devices are and can.
  const isHeard = ({ members }: CrewView) =>
    members.length === crew.length - 1 && members.every(({ live, account }) => live && account !== null);
  // The view lists the others without oneself: with three pages aboard, each has to see two
  // members, both live. A call started sooner might reach a device that the caller does not know
  // yet.
  for (const page of crew) await known(page, isHeard);
}

beforeAll(async () => {
  // The pages open one after the other. Ada has to be the one who starts the crew, since
  // invitations and calls are sent from her page.
  [ada, ben] = [await open(served.application.account), await open(served.application.second)];
  await command(ada, "crew.start", { vesselId: null, name: "" });
  await comeAboard([ada, ben]);
}, 12 * SLOW_MS);

/**
 * Ada is always the caller. The ids come from the called pages themselves, each of which knows its
 * own.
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
    // While it rings, no voice may come through yet.
    expect(await heard(ben)).toBe(0);
    // Beside the readouts of a phone held sideways it is in sight to its edge.
    await ben.setViewportSize({ width: 667, height: 375 });
    const isWithinCard = () =>
      button(ben, "Answer").evaluate((answer) => {
        // A missing card counts as 0, so the comparison fails instead of passing by chance.
        const rightOf = (element: Element | null) => element?.getBoundingClientRect().right ?? 0;
        return rightOf(answer) < rightOf(answer.closest(".qm-card"));
      });
    await poll(isWithinCard).toBe(true);
    await button(ben, "Answer").click();
    for (const page of [ada, ben]) {
      await page.getByRole("dialog", { name: "Call" }).getByRole("timer").waitFor();
      await poll(() => heard(page)).toBe(1);
    }
    // The alarm sounds on Ben's device alone, and the line that explains the silence is looked for
    // on his page.
    await command(ben, "alarm.test", { sound: "siren" });
    const why = ben.getByText("The call’s audio is held until it stops.");
    await why.waitFor();
    // The notices of an alarm leave a phone held sideways no more room than this.
    await ben.setViewportSize({ width: 740, height: 230 });
    const isInSight = () =>
      why.evaluate((line) => {
        const bottomOf = (element: Element | null) => element?.getBoundingClientRect().bottom ?? 0;
        return bottomOf(line) < bottomOf(line.closest(".qm-card"));
      });
    await poll(isInSight).toBe(true);
    await button(ada, "Hang up").click();
    for (const page of [ada, ben]) {
      await page.getByRole("dialog", { name: "Call" }).waitFor({ state: "detached" });
      // Closed connections stay in this list, so exactly one entry is right only for the first
      // call of these pages. A test with a call put before this one would change the count.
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
    await button(ben, "Answer").waitFor();
    // She gives up before Ben has answered, which leaves him with a missed call.
    await button(ada, "Hang up").click();
    // Now the parts are swapped: Ben calls and Ada declines, so the message that she can't talk
    // has to show on his page.
    await button(ben, "back").click();
    await button(ada, "Decline").click();
    await ben.getByRole("heading", { name: "can’t talk now" }).waitFor();
  },
  12 * SLOW_MS,
);

test(
  "three hear each other, whoever answers first, and two go on when the third leaves",
  async () => {
    // Eve uses Ada's account in a context of her own, so the crew has two devices of one person,
    // and they must still count as two members.
    const eve = await open(served.application.account);
    const all = [ada, ben, eve];
    await comeAboard(all);
    await call(ben, eve);
    // Ben is named first in the call but answers last, so the order of the answers differs from
    // that of the call.
    await button(eve, "Answer").click();
    await button(ben, "Answer").click();
    // Two voices on each of three pages mean that every pair is connected, Ben and Eve included,
    // though neither of them called the other.
    for (const page of all) await poll(() => heard(page)).toBe(2);
    await button(eve, "Hang up").click();
    for (const page of [ada, ben]) await poll(() => heard(page)).toBe(1);
    await button(ada, "Hang up").click();
  },
  12 * SLOW_MS,
);
