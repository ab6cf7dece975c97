// People of one crew, each in a browser, with Chromium's made-up microphones: they call and hear each other.
import { type Browser, type Page, chromium as playwright } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

let application: LocalApplication;
let browser: Browser;
let ada: Page;
let ben: Page;

async function open(account: { readonly email: string }): Promise<Page> {
  const geolocation = { latitude: 46.83, longitude: -29.99, accuracy: 5 };
  const context = await browser.newContext({ permissions: ["geolocation", "microphone"], geolocation });
  context.setDefaultTimeout(3 * SLOW_MS);
  await context.addInitScript(() => {
    // The test speaks to the core itself where a screen has no button for it, and measures what the page plays.
    window.Worker = class extends Worker {
      constructor(url: string | URL, options?: WorkerOptions) {
        super(url, options);
        if (options?.name !== "core") return;
        Reflect.set(window, "coreWorker", this);
        this.addEventListener("message", ({ data }) => {
          const crew = data.out?.state?.crew;
          if (crew) Reflect.set(window, "crewView", crew);
        });
      }
    };
    const connections: RTCPeerConnection[] = [];
    Reflect.set(window, "connections", connections);
    window.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(settings?: RTCConfiguration) {
        super(settings);
        connections.push(this);
      }
    };
  });
  const page = await context.newPage();
  const mail = application.backend.accounts.writeMail("sign-in", account.email, application.address);
  await page.goto(`${application.address}#sign-in=${mail?.token}`);
  return page;
}

const command = (page: Page, type: string, fields: object = {}) =>
  page.evaluate(
    (cmd) => {
      (Reflect.get(window, "coreWorker") as Worker).postMessage({ type: "input", input: { kind: "command", cmd } });
    },
    { type, ...fields },
  );

const crewOf = (page: Page) => page.evaluate(() => Reflect.get(window, "crewView") as CrewView | undefined);
const poll = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 3 * SLOW_MS });

/** Waits until the crew's view has it. */
const known = <T>(page: Page, read: (crew: CrewView) => T): Promise<NonNullable<T>> =>
  vi.waitFor(
    async () => {
      const crew = await crewOf(page);
      const value = crew && read(crew);
      if (!value) throw new Error("not there yet");
      return value;
    },
    { timeout: 3 * SLOW_MS, interval: 200 },
  );

/** Over how many open connections sound came in. */
const heard = (page: Page) =>
  page.evaluate(async () => {
    let voices = 0;
    for (const connection of Reflect.get(window, "connections") as RTCPeerConnection[]) {
      if (connection.connectionState !== "connected") continue;
      for (const report of (await connection.getStats()).values()) {
        if (report.type === "inbound-rtp" && report.totalAudioEnergy > 0) voices += 1;
      }
    }
    return voices;
  });

const button = (page: Page, name: string) => page.getByRole("dialog", { name: "Call" }).getByRole("button", { name });

/** The last one joins the others. */
async function comeAboard(crew: readonly Page[]): Promise<void> {
  const used = (await crewOf(ada))?.pairing.code;
  await command(ada, "crew.invite");
  const code = await known(ada, ({ pairing }) => (pairing.code === used ? null : pairing.code));
  await command(crew.at(-1) as Page, "crew.join", { code });
  // Each knows what the others' devices are and can.
  const isHeard = ({ members }: CrewView) =>
    members.length === crew.length - 1 && members.every(({ live, account }) => live && account !== null);
  for (const page of crew) await known(page, isHeard);
}

beforeAll(async () => {
  application = await LocalApplication.start({ folder: madeFolder() });
  // Without a chart the pages leave the machine to the calls.
  const media = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
  browser = await playwright.launch({
    executablePath: chromium(),
    args: ["--no-sandbox", "--disable-3d-apis", ...media],
  });
  [ada, ben] = [await open(application.account), await open(application.second)];
  for (const page of [ada, ben]) await known(page, ({ session }) => session?.accessToken);
  await command(ada, "crew.start", { vesselId: null, name: "" });
  await comeAboard([ada, ben]);
}, 12 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

async function call(...called: readonly Page[]): Promise<void> {
  const members = await Promise.all(called.map(async (page) => (await crewOf(page))?.self.id));
  await command(ada, "crew.call-start", { members });
}

test(
  "one calls, the other answers, both are heard, and an alarm holds the call back",
  async () => {
    await call(ben);
    await button(ben, "Answer").waitFor();
    expect(await heard(ben)).toBe(0);
    await button(ben, "Answer").click();
    for (const page of [ada, ben]) {
      await page.getByRole("dialog", { name: "Call" }).getByRole("timer").waitFor();
      await poll(() => heard(page)).toBe(1);
    }
    await command(ben, "alarm.test", { sound: "siren" });
    await ben.getByText("The call’s audio is held until it stops.").waitFor();
    await button(ada, "Hang up").click();
    for (const page of [ada, ben]) {
      await page.getByRole("dialog", { name: "Call" }).waitFor({ state: "detached" });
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
    await button(ada, "Hang up").click();
    await button(ben, "back").click();
    await button(ada, "Decline").click();
    await ben.getByRole("heading", { name: "can’t talk now" }).waitFor();
  },
  12 * SLOW_MS,
);

test(
  "three hear each other, whoever answers first, and two go on when the third leaves",
  async () => {
    const eve = await open(application.account);
    await known(eve, ({ session }) => session?.accessToken);
    const all = [ada, ben, eve];
    await comeAboard(all);
    await call(ben, eve);
    await button(eve, "Answer").click();
    await button(ben, "Answer").click();
    for (const page of all) await poll(() => heard(page)).toBe(2);
    await button(eve, "Hang up").click();
    for (const page of [ada, ben]) await poll(() => heard(page)).toBe(1);
  },
  12 * SLOW_MS,
);
