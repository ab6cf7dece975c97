// The watch's whole state on its way from the built service through the main process to the page.
import { afterAll, bench, describe } from "vitest";
import { builtScript } from "../made/builtScript.ts";
import { LivedService } from "../service/livedService.ts";
import { inPage } from "./shownPage.ts";
import { showWindow } from "./shownWindow.ts";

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

const { window, browser, close } = await showWindow(() => ({
  status: 200,
  headers: { "Content-Type": "text/html" },
  body: new TextEncoder().encode(PAGE),
}));
window.onPortRequest((_frameUrl, port) => service.joinPage(port));
const loaded = new Promise<void>((resolve) => window.on("loaded", () => resolve()));
window.load("https://localhost/");
await loaded;

const page = async (expression: string) => Number(await inPage(browser(), expression));
const askState = (times: number) => page(`ask({ type: "init" }, "out", ${times})`);
const askWord = (times: number) => page(`ask({ type: "ping", id: 1 }, "pong", ${times})`);

await askState(STATES);
const kilobytes = (await page("JSON.stringify(last).length")) / 1000;
const [stateMs, wordMs] = [await askState(STATES), await askWord(STATES)];
console.log(
  `a state of ${kilobytes.toFixed(0)} kB takes ${stateMs.toFixed(1)} ms to the page, a word ${wordMs.toFixed(1)} ms`,
);

afterAll(async () => {
  await close();
  await service.crash();
});

const runs = { iterations: 10, time: 0, warmupIterations: 1, warmupTime: 0 };
describe(`${STATES} times to the page and back`, () => {
  bench("the state after an hour at anchor", async () => void (await askState(STATES)), runs);
  bench("a word", async () => void (await askWord(STATES)), runs);
});
