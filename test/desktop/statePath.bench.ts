// The watch's whole state on its way from the built service through the main process to the page.
import { readFileSync } from "node:fs";
import { afterAll, bench, describe } from "vitest";
import { AppWindow } from "../../desktop/shell/browser/appWindow.ts";
import { type RunningBrowser, startBrowser } from "../../desktop/shell/browser/browserProcess.ts";
import { Loopback } from "../../desktop/shell/browser/loopback.ts";
import { windowHints } from "../../desktop/shell/system/windowHints.ts";
import { chromium } from "../../scripts/chromium.ts";
import { builtScript } from "../made/builtScript.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { LivedService } from "../service/livedService.ts";
import { madeScreen } from "./madeScreen.ts";
import { inPage } from "./shownPage.ts";

/** Asked for one after the other in each run, so that the question to the page itself hardly counts. */
const STATES = 50;

/** `ask` sends a message so many times, each after the answer to the last one, and tells the mean time in between. */
const PAGE = `<!doctype html><title>Test page</title><link rel="icon" href="data:,"><script>
const joined = new Promise((resolve) => addEventListener("message", ({ data, ports: [port] }) => {
  if (data === "quillomarn-service-port") resolve(port);
}));
async function ask(msg, answer, times) {
  const port = await joined;
  const began = performance.now();
  for (let i = 0; i < times; i += 1) {
    const answered = new Promise((resolve) => {
      port.onmessage = ({ data }) => data.k === "core" && data.msg.type === answer && resolve(data.msg);
    });
    port.postMessage({ k: "core", msg });
    globalThis.last = await answered;
  }
  return (performance.now() - began) / times;
}
quillomarnDesktop.requestServicePort();
</script>`;

const service = new LivedService(await builtScript("service"));
await service.live(60);
// As a page does that has just come. No step follows that would leave the track away again.
service.command("anchor.track", {});

const screen = await madeScreen();
const loopback = new Loopback();
let browser: RunningBrowser | undefined;
const window = await AppWindow.open(
  {
    title: "Quillomarn",
    background: "#081019",
    minWidth: 480,
    minHeight: 360,
    place: () => ({ width: 700, height: 500 }),
  },
  {
    startBrowser: async (url) => {
      browser = await startBrowser({
        program: chromium(),
        switches: ["--no-sandbox"],
        profile: madeFolder(),
        url,
      });
      return browser;
    },
    hints: (pid) => windowHints(Promise.resolve(undefined), pid),
    origin: {
      host: "localhost",
      answer: () => ({ status: 200, headers: { "Content-Type": "text/html" }, body: new TextEncoder().encode(PAGE) }),
    },
    permissions: [],
    bridgeScript: readFileSync(await builtScript("bridge"), "utf8"),
    loopback,
  },
);
window.onPortRequest((_frameUrl, port) => service.joinPage(port));
const loaded = new Promise<void>((resolve) => window.on("loaded", () => resolve()));
window.load("https://localhost/");
await loaded;

async function page(expression: string): Promise<number> {
  if (browser === undefined) throw new Error("There is no browser");
  return Number(await inPage(browser, expression));
}
const askState = (times: number) => page(`ask({ type: "init" }, "out", ${times})`);
const askWord = (times: number) => page(`ask({ type: "ping", id: 1 }, "pong", ${times})`);

await askState(STATES);
const kilobytes = (await page("JSON.stringify(last).length")) / 1000;
const [stateMs, wordMs] = [await askState(STATES), await askWord(STATES)];
console.log(
  `a state of ${kilobytes.toFixed(0)} kB takes ${stateMs.toFixed(1)} ms to the page, a word ${wordMs.toFixed(1)} ms`,
);

afterAll(async () => {
  await window.close();
  loopback.close();
  await screen.close();
  await service.crash();
});

const runs = { iterations: 10, time: 0, warmupIterations: 1, warmupTime: 0 };
describe(`${STATES} times to the page and back`, () => {
  bench("the state after an hour at anchor", async () => void (await askState(STATES)), runs);
  bench("a word", async () => void (await askWord(STATES)), runs);
});
