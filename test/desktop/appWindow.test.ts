// The window in a real Chromium, with a small page of its own.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { AppWindow } from "../../desktop/shell/browser/appWindow.ts";
import type { OriginAnswer, OriginRequest, ShellPort } from "../../desktop/shell/desktopShell.ts";
import { SampleBoat } from "../../standin/boat/sampleBoat.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { Happened } from "./happened.ts";
import { crashPage, inPage, openPages, pagesBack, pressClose } from "./shownPage.ts";
import { type ShownWindow, showWindow } from "./shownWindow.ts";

// A busy machine takes its time.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 90_000 });

const BIG_BYTES = 3_000_000;
const bigFile = join(madeFolder(), "big.bin");

/**
 * `told` is a `var`, which makes it a property of the window that the frame can reach through
 * `parent`. The listener is set before the port is requested, stays for every later port, and
 * sends back what it hears, wrapped in `heard`. The icon is a data URL, so it needs no request.
 */
const PAGE = `<!doctype html><title>Test page</title><link rel="icon" href="data:,">
<a id="out" href="https://example.com/out">out</a><a id="blank" target="_blank" href="https://example.com/blank">blank</a>
<iframe src="/frame"></iframe>
<script>
var told = [];
addEventListener("message", ({ data, ports: [port] }) => {
  if (data !== "quillomarn-service-port") return;
  port.onmessage = ({ data }) => port.postMessage({ heard: data });
});
quillomarnDesktop.requestServicePort();
</script>`;
/**
 * "/kept" is missing on purpose: only the service worker answers it, with the text of "/word".
 */
const FILES: Readonly<Record<string, readonly [type: string, text: string]>> = {
  "/": ["text/html", PAGE],
  "/frame": [
    "text/html",
    "<script>parent.told.push('quillomarnDesktop' in window, 'quillomarnAsk' in window)</script>",
  ],
  "/worker.js": ["text/javascript", "fetch('/word').then((word) => word.text()).then(postMessage)"],
  "/sw.js": [
    "text/javascript",
    "onfetch = (e) => { if (e.request.url.endsWith('/kept')) e.respondWith(fetch('/word')); }",
  ],
  "/word": ["text/plain", "anchor"],
};

/**
 * Only the path decides, so any host and port that is led here gets the same files.
 */
function answer({ method, url }: OriginRequest): OriginAnswer {
  const { pathname } = new URL(url);
  if (pathname === "/big") {
    return {
      status: 200,
      headers: { "Content-Length": `${BIG_BYTES}` },
      body: { file: bigFile, start: 0, end: BIG_BYTES - 1 },
    };
  }
  const [type, text] = FILES[pathname] ?? ["text/plain", "Not found"];
  // The method is sent back so that a test can see what arrived. The open origin header lets the
  // page read an answer from another port, which is another origin to the browser.
  const headers = { "Content-Type": type, "X-Method": method, "Access-Control-Allow-Origin": "*" };
  return { status: pathname in FILES ? 200 : 404, headers, body: new TextEncoder().encode(text) };
}

/**
 * The window and these queues serve all tests in turn. An event that one test leaves untaken would
 * be met by the next, so each must take what it causes, and their order matters.
 */
const events = new Happened<string>();
const ports = new Happened<{ frameUrl: string; port: ShellPort }>();
const outward = new Happened<string>();
let shown: ShownWindow;
let window: AppWindow;
/**
 * Read when the window asks, not when the handler is set, so the last test can change the answer.
 */
let mayClose = false;

const page = (expression: string) => inPage(shown.browser(), expression);

beforeAll(async () => {
  writeFileSync(bigFile, new Uint8Array(BIG_BYTES).fill(7));
  shown = await showWindow(answer);
  window = shown.window;
  // All handlers are set before the page is loaded, or its first "loaded" and first port request
  // could be missed.
  for (const event of ["loaded", "gone", "closed"] as const) window.on(event, () => events.tell(event));
  window.onOutward(outward.tell);
  window.onPortRequest((frameUrl, port) => ports.tell({ frameUrl, port }));
  window.onClosing(async () => {
    events.tell("asked");
    return mayClose;
  });
  window.load("https://localhost/");
});

afterAll(() => shown?.close());

test("the page has a secure origin, and a port that keeps numbers which are not finite", async () => {
  expect(await events.next()).toBe("loaded");
  expect(await window.bounds()).toEqual({ x: 50, y: 60, width: 700, height: 500, maximised: false });
  const { frameUrl, port } = await ports.next();
  expect(frameUrl).toBe("https://localhost/");
  const heard = new Happened();
  port.on("message", heard.tell);
  port.on("close", () => heard.tell("closed"));
  // JSON would turn Infinity into null; this shows that the port does not pass through it.
  port.post({ touchSec: Number.POSITIVE_INFINITY });
  port.start();
  expect(await heard.next()).toEqual({ heard: { touchSec: Number.POSITIVE_INFINITY } });
  expect(await page("[isSecureContext, Boolean(document.createElement('canvas').getContext('webgl2'))]")).toEqual([
    true,
    true,
  ]);
  expect(await page("quillomarnDesktop.platform")).toBe(process.platform);
  // What a JPEG begins with, in base64.
  expect(await page("quillomarnDesktop.takePicture().then((picture) => picture.slice(0, 4))")).toBe("/9j/");
  expect(await page("told")).toEqual([false, false]);
  // Its service ended. Nobody answers at first.
  port.close();
  // The first new port is closed unanswered, so the page has to ask once more by itself. It has no
  // listener here, which is why only one "closed" is heard below.
  (await ports.next()).port.close();
  const next = (await ports.next()).port;
  next.on("message", heard.tell);
  next.post("again");
  next.start();
  expect([await heard.next(), await heard.next()]).toEqual(["closed", { heard: "again" }]);
  next.on("close", () => heard.tell("closed"));
  window.reload();
  expect(await events.next()).toBe("loaded");
  expect(await heard.next()).toBe("closed");
});

test("workers, the service worker, another port and large files are answered too", async () => {
  const word = "(answer) => answer.text()";
  expect(await page("new Promise((told) => { new Worker('/worker.js').onmessage = ({ data }) => told(data); })")).toBe(
    "anchor",
  );
  // The last `then` turns the registration, which cannot be handed out of the page as a value,
  // into a plain 0.
  await page("navigator.serviceWorker.register('/sw.js').then(() => navigator.serviceWorker.ready).then(() => 0)");
  // A service worker that does not claim open pages controls a page only from its next load.
  window.reload();
  expect(await events.next()).toBe("loaded");
  expect(await page(`fetch("/kept").then(${word})`)).toBe("anchor");
  expect(await page(`fetch("https://localhost:8443/word").then(${word})`)).toBe("anchor");
  const measured =
    "async (answer) => [answer.status, answer.url, new Uint8Array(await answer.arrayBuffer()).lastIndexOf(7)]";
  // The file holds nothing but sevens, so the last one is at 2999999 if the end of the file
  // arrived and nothing follows it.
  expect(await page(`fetch("/big").then(${measured})`)).toEqual([200, "https://localhost/big", BIG_BYTES - 1]);
  expect(await page("fetch('/word', { method: 'HEAD' }).then(({ headers }) => headers.get('X-Method'))")).toBe("HEAD");
  expect(await page("navigator.permissions.query({ name: 'notifications' }).then(({ state }) => state)")).toBe(
    "granted",
  );
  expect(await page("navigator.permissions.query({ name: 'geolocation' }).then(({ state }) => state)")).toBe("denied");
});

test("the boat's own server, which has no certificate, is read with its token", async () => {
  const boat = await SampleBoat.start();
  // Plain http from a page with a secure origin is mixed content, and the Authorization header
  // makes a browser send a preflight first. The read gets its 200 only if neither stops it.
  const address = `http://server.boat:${boat.signalK.port}/signalk/v1/api/`;
  const told = await page(
    `fetch("${address}", { headers: { Authorization: "Bearer t" } }).then(({ status }) => status)`,
  );
  await boat.close();
  expect(told).toBe(200);
});

test("links that lead out are handed over, and the page stays", async () => {
  // The three ways out: a link in the same page, one for a new page, and a script that opens one.
  // `void` keeps the window object out of the answer.
  for (const [act, url] of [
    ["document.querySelector('#out').click()", "https://example.com/out"],
    ["document.querySelector('#blank').click()", "https://example.com/blank"],
    ["void open('https://example.com/opened')", "https://example.com/opened"],
  ] as const) {
    await page(act);
    expect(await outward.next()).toBe(url);
  }
  expect(await page("location.href")).toBe("https://localhost/");
  // Polled, since a page that was opened may take a moment to go. The empty queue below shows that
  // no address was handed over twice.
  await expect.poll(async () => (await openPages(shown.browser())).length).toBe(1);
  expect(outward.all).toEqual([]);
});

test("nothing leads back to the empty page that the window began with", async () => {
  expect(await pagesBack(shown.browser())).toEqual(["https://localhost/"]);
});

test("a page that crashed, or whose browser did, comes back", async () => {
  await crashPage(shown.browser());
  expect(await events.next()).toBe("gone");
  window.reload();
  expect(await events.next()).toBe("loaded");
  // Now the whole browser dies, not just its page. The same window object must start another, and
  // `page` asks for the browser at each call, so the last check reaches the new one.
  process.kill(shown.browser().pid, "SIGKILL");
  expect(await events.next()).toBe("gone");
  window.reload();
  expect(await events.next()).toBe("loaded");
  expect(await page("location.href")).toBe("https://localhost/");
});

test("only a window that is closed asks first", async () => {
  // The timer lets this call return before its page goes. The next event must be "loaded": an
  // "asked" in between would fail the check, here and for the busy page below.
  await page("void setTimeout(() => location.reload())");
  expect(await events.next()).toBe("loaded");
  await page("void setTimeout(() => { for (const end = performance.now() + 3000; performance.now() < end; ); })");
  window.reload();
  expect(await events.next()).toBe("loaded");
  await pressClose();
  expect(await events.next()).toBe("asked");
  // The answer was no, so the page must still be there and able to run code.
  expect(await page("1")).toBe(1);
  // A page that crashed cannot hold its window: that one is opened again.
  await crashPage(shown.browser());
  expect(await events.next()).toBe("gone");
  await pressClose();
  expect(await events.next()).toBe("asked");
  expect(await events.next()).toBe("loaded");
  mayClose = true;
  await pressClose();
  expect(await events.next()).toBe("asked");
  expect(await events.next()).toBe("closed");
});
