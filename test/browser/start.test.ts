// `npm start` as a newcomer meets it: what it prints opens the application, and Ctrl+C leaves nothing behind.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";
import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  type Disposable,
  type Page,
  chromium as playwright,
} from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { windowlessChromium } from "../../scripts/chromium.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS, UNHURRIED } from "./builtPage.ts";
import { drawNoChart } from "./servedApplication.ts";

/**
 * The tests run `npm start` once, collect all it prints in `printed` and take the address, the
 * accounts and the invite key from there through `after`. Their order matters: the first opens the
 * `context` and `page` that the next three go on with, and the fourth closes them. The mailed link
 * gets a context of its own, and the last test ends the process, so nothing that needs the
 * application can follow it.
 */
const folder = madeFolder();
let started: ChildProcess;
let printed = "";
let browser: Browser;

/** What was printed after these words. */
function after(words: string): string {
  // Takes the first match up to the next white space, or an empty text if there is none. The words
  // become part of a regular expression, so special characters in them would act as a pattern.
  return new RegExp(`${words}\\s+(\\S+)`).exec(printed)?.[1] ?? "";
}

beforeAll(async () => {
  // One process serves the whole file, since starting it is slow and the accounts have to outlast
  // a single test.
  started = spawn("npm", ["start"], {
    cwd: fileURLToPath(new URL("../..", import.meta.url)),
    // Its own group, as in a terminal.
    detached: true,
    env: { ...process.env, CI: "true", QM_LOCAL_FOLDER: folder, QM_BEGUN_ACCOUNTS: "" },
    stdio: ["ignore", "pipe", "pipe"],
  });
  const ready = new Promise<void>((resolve, reject) => {
    const hear = (chunk: Buffer) => {
      // The whole text so far is searched, as a sentence may arrive split over two chunks. The
      // listener stays after the start, which is how a link mailed later gets into `printed`.
      printed += chunk;
      if (printed.includes("Ctrl+C ends it all.")) resolve();
    };
    started.stdout?.on("data", hear);
    started.stderr?.on("data", hear);
    // An exit before the application is ready fails the start with everything printed so far. Once
    // the promise is resolved this changes nothing, so the wanted exit at the end does no harm.
    started.on("exit", () => reject(new Error(printed)));
  });
  await ready;
  browser = await playwright.launch({ executablePath: windowlessChromium(), args: ["--no-sandbox", UNHURRIED] });
}, 3 * SLOW_MS);

afterAll(async () => {
  // If the start failed there is no browser to close.
  await browser?.close();
  try {
    // The negative number addresses the whole group, npm and what it started. After the last test
    // the group is gone and the call throws.
    process.kill(-(started.pid ?? 0), "SIGKILL");
  } catch {
    // It has ended.
  }
});

/** Without a graphics card drawing a chart takes most of the machine: it has one once the answer's `noChart` is disposed of. */
async function open(address: string, options: BrowserContextOptions = {}) {
  // At a quarter of the scale 390 by 780 leaves about 98 by 195 pixels to draw.
  const looks = { viewport: { width: 390, height: 780 }, deviceScaleFactor: 0.25 };
  const context = await browser.newContext({ ...looks, ...options });
  context.setDefaultTimeout(SLOW_MS);
  // This applies to the context and comes before its page loads anything.
  const noChart = await drawNoChart(context);
  const page = await context.newPage();
  await page.goto(address);
  return { context, page, noChart };
}

/**
 * The address is always the printed one, while the password is the caller's, so that a wrong one
 * can be tried.
 */
const signIn = async (page: Page, password: string) => {
  await page.getByLabel("Email").fill(after("Sign in as"));
  await page.getByLabel("Password").fill(password);
  await page.getByRole("button", { name: "Sign in", exact: true }).click();
};

/** Everybody's first use of a device begins with it. */
const readSafetyNotice = async (page: Page) => {
  const notice = page.getByRole("dialog", { name: "Safety notice" });
  await notice.getByText("NOT", { exact: true }).waitFor();
  await notice.getByRole("button", { name: "I understand" }).click();
};

/** The sample boat's latitude, out of her own instruments. */
const seesTheBoat = (page: Page) => page.getByText(/46° 49\.\d{3}′ N/).waitFor();

/** The newcomer's browser: the tests go on with it one after the other. */
let context: BrowserContext;
let page: Page;
let noChart: Disposable;
const said: string[] = [];

const openAccount = async () => {
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByRole("button", { name: /^Account/ }).click();
};

test(
  "a newcomer's form helps with the address and the key, keeps what was typed, and opens the application",
  async () => {
    // The empty page comes first because the exposed function and the script below must be in
    // place before the application loads. Both last through later reloads.
    ({ context, page, noChart } = await open("about:blank", { permissions: ["geolocation"] }));
    await page.exposeFunction("heardVoice", (text: string) => said.push(text));
    // Chromium has no voice here.
    await page.addInitScript(() => {
      // Hands the words to the test and reports start and end at once, so that whoever waits for
      // one callout to finish can go on to the next.
      const speak = (words: SpeechSynthesisUtterance) => {
        (window as unknown as { heardVoice(text: string): void }).heardVoice(words.text);
        words.onstart?.(new Event("start") as SpeechSynthesisEvent);
        words.onend?.(new Event("end") as SpeechSynthesisEvent);
      };
      // The list holds one empty object, as an empty list would mean that the device has no voice.
      const voice = { getVoices: () => [{}], speak, cancel: () => {}, addEventListener: () => {} };
      // The browser defines this property without a setter, so a plain assignment would not
      // replace it.
      Object.defineProperty(window, "speechSynthesis", { value: voice });
    });
    await page.goto(after("runs at"));
    const status = page.getByRole("status");
    const create = page.getByRole("button", { name: "Create account" });
    await page.getByRole("radio", { name: "Create account" }).click();
    await page.getByLabel("Email").fill("newcomer@gmial.com");
    // Five letters are too few, but the form asks for the key and the terms first and names the
    // password only at the third attempt.
    await page.getByLabel("Password").fill("short");
    await page.getByRole("button", { name: "Did you mean newcomer@gmail.com?" }).click();
    await create.click();
    await status.getByText("Enter your invite key").waitFor();
    const key = after("invite key");
    // The key is given as somebody might paste it, with a greeting before it and a space after its
    // twentieth character, and must still be accepted.
    await page.getByLabel("Invite key").fill(`Welcome! ${key.slice(0, 20)} ${key.slice(20)}`);
    await page.getByText("Invite key accepted.").waitFor();
    await create.click();
    await status.getByText("Accept the Terms").waitFor();
    await page.getByRole("checkbox").check();
    await create.click();
    await status.getByText("at least 8 characters").waitFor();
    // The corrected address has outlasted three refused attempts.
    expect(await page.getByLabel("Email").inputValue()).toBe("newcomer@gmail.com");
    await page.getByLabel("Password").fill("long enough");
    await create.click();
    await readSafetyNotice(page);
    await seesTheBoat(page);
  },
  3 * SLOW_MS,
);

test(
  "one can sign out from the menu, and in again with the printed account, there too after the session ended elsewhere",
  async () => {
    await openAccount();
    await page.getByRole("button", { name: "Sign out" }).click();
    await page.getByLabel("Password").waitFor();
    // The form is still there after loading anew, so the session has really ended and is not just
    // out of sight.
    await page.reload();
    await signIn(page, "a wrong one");
    await page.getByText("Wrong email or password.").waitFor();
    await signIn(page, after("Password"));
    await seesTheBoat(page);
    // Without cookies the page's requests carry no session, though the page itself stays open. The
    // `online` event, sent by hand, stands for a network that has come back.
    await context.clearCookies();
    await page.evaluate(() => dispatchEvent(new Event("online")));
    await openAccount();
    await page.getByText("Signed out on another device").waitFor();
    await signIn(page, after("Password"));
    // The button shows that signing in worked right there in the menu, which nobody opened again.
    await page.getByRole("button", { name: "Sign out" }).waitFor();
  },
  3 * SLOW_MS,
);

test(
  "the page loaded anew hears the sample boat, stays signed in, and tells nobody twice of safety",
  async () => {
    // This has to precede the reload, as the page loaded next is the one that gets a chart.
    await noChart.dispose();
    // What is charted would take half of the page's processor time.
    await context.route(/\/blocks\/v1\//, (route) => route.abort());
    await page.reload();
    await seesTheBoat(page);
    // The two counts do not wait; they mean something because the boat's position was already on
    // the page.
    expect(await page.getByLabel("Password").count()).toBe(0);
    expect(await page.getByRole("dialog").count()).toBe(0);
  },
  3 * SLOW_MS,
);

test(
  "the depth under the boat is said aloud once that is switched on",
  async () => {
    // A depth has an age once this device's GPS gave the time.
    await context.setGeolocation({ latitude: 46.83, longitude: -29.99, accuracy: 5 });
    await page.getByRole("button", { name: "Callouts", exact: true }).click();
    // Matches a number in words, such as "five point two" or "twenty one point four". Other
    // callouts may be in the list as well.
    await expect.poll(() => said, { timeout: SLOW_MS }).toContainEqual(expect.stringMatching(/^\w+( \w+)* point \w+$/));
    await page.getByRole("button", { name: "Sounder callouts" }).click();
    // The shared `context` and `page` end here, and no later test may use them.
    await context.close();
  },
  3 * SLOW_MS,
);

test(
  "a mailed link signs in",
  async () => {
    // These names hide the shared ones: a new context has no session, so only the link can sign
    // in.
    const { context, page } = await open(after("runs at"), { serviceWorkers: "block" });
    await page.getByLabel("Email").fill(after("Sign in as"));
    await page.getByRole("button", { name: "Email me a sign-in link instead" }).click();
    await page.getByText("Check your email for the sign-in link.").waitFor();
    // The mail is found in the process's output. If the link differs from the open address only
    // after the `#`, the browser does not load the page again, and the application has to notice
    // the change itself.
    const link = /Sign in: (\S+#sign-in=\S+)/.exec(printed)?.[1] ?? "";
    // Pasted into the same tab.
    await page.evaluate((address) => location.assign(address), link);
    await seesTheBoat(page);
    // The link's secret part must not stay in the address once it has been used.
    expect(page.url()).not.toContain("sign-in");
    await context.close();
  },
  3 * SLOW_MS,
);

test(
  "Ctrl+C ends it all",
  async () => {
    const address = after("runs at");
    // Only an application that answered before can prove by its silence that it has ended.
    expect((await fetch(address)).status).toBe(200);
    // Listening begins before the signal is sent, or a quick exit could be missed.
    const ended = once(started, "exit");
    // Goes to the whole group, as Ctrl+C does in a terminal, and not to npm alone.
    process.kill(-(started.pid ?? 0), "SIGINT");
    await ended;
    // A refused connection becomes "away"; any answer at all keeps the poll going.
    await expect.poll(() => fetch(address).catch(() => "away"), { timeout: SLOW_MS }).toBe("away");
    // Signal 0 is not delivered and only asks whether the group exists. It throws once the last
    // process has gone, which may be later than npm's own exit.
    const group = () => process.kill(-(started.pid ?? 0), 0);
    await expect
      .poll(
        () => {
          try {
            return group();
          } catch {
            return "gone";
          }
        },
        { timeout: SLOW_MS },
      )
      .toBe("gone");
  },
  3 * SLOW_MS,
);
