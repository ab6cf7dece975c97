// The window in a real Chromium, with a small page of its own.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { AppWindow } from "../../desktop/shell/browser/appWindow.ts";
import { startBrowser } from "../../desktop/shell/browser/browserProcess.ts";
import { Loopback } from "../../desktop/shell/browser/loopback.ts";
import type { OriginAnswer, OriginRequest, ShellPort } from "../../desktop/shell/desktopShell.ts";
import { windowHints } from "../../desktop/shell/system/windowHints.ts";
import { chromium } from "../../scripts/chromium.ts";
import { type MadeScreen, madeScreen } from "./madeScreen.ts";

const root = fileURLToPath(new URL("../..", import.meta.url));
const BIG_BYTES = 3_000_000;
const dir = mkdtempSync(join(tmpdir(), "quillomarn-window-"));
const bigFile = join(dir, "big.bin");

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
const FILES: Readonly<Record<string, readonly [type: string, text: string]>> = {
  "/": ["text/html", PAGE],
  "/frame": [
    "text/html",
    "<script>parent.told.push('quillomarnDesktop' in window, 'quillomarnAsk' in window)</script>",
  ],
  "/worker.js": ["text/javascript", "fetch('/word').then((word) => word.text()).then(postMessage)"],
  "/sw.js": ["text/javascript", "onfetch = (e) => e.request.url.endsWith('/kept') && e.respondWith(fetch('/word'))"],
  "/word": ["text/plain", "anchor"],
};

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
  const headers = { "Content-Type": type, "X-Method": method, "Access-Control-Allow-Origin": "*" };
  return { status: pathname in FILES ? 200 : 404, headers, body: new TextEncoder().encode(text) };
}

/** Keeps what happened, until a test has waited for it. */
class Happened {
  readonly all: unknown[] = [];
  readonly tell = (what: unknown) => void this.all.push(what);

  async first<What>(wanted: (what: unknown) => boolean = () => true): Promise<What> {
    for (;;) {
      const at = this.all.findIndex(wanted);
      if (at >= 0) return this.all.splice(at, 1)[0] as What;
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  }
}

const events = new Happened();
const ports = new Happened();
const outward = new Happened();
let screen: MadeScreen;
let window: AppWindow;
const loopback = new Loopback();
const mayClose = false;

beforeAll(async () => {
  writeFileSync(bigFile, new Uint8Array(BIG_BYTES).fill(7));
  await build({ root, configFile: `${root}vite.bridge.config.ts`, logLevel: "warn", build: { outDir: dir } });
  screen = await madeScreen();
  const program = chromium();
  window = await AppWindow.open(
    {
      title: "Quillomarn",
      background: "#081019",
      minWidth: 480,
      minHeight: 360,
      place: ([display]) => ({ x: 50, y: 60, width: (display?.width ?? 0) / 2, height: 500 }),
    },
    {
      startBrowser: (url) => startBrowser({ program, switches: ["--no-sandbox"], profile: join(dir, "profile"), url }),
      hints: (pid) => windowHints(Promise.resolve(undefined), pid),
      origin: { host: "localhost", answer },
      permissions: ["notifications"],
      bridgeScript: readFileSync(join(dir, "pageBridge.js"), "utf8"),
      loopback,
    },
  );
  for (const event of ["loaded", "gone", "closed"] as const) window.on(event, () => events.tell(event));
  window.onOutward(outward.tell);
  window.onPortRequest((frameUrl, port) => ports.tell({ frameUrl, port }));
  window.onClosing(async () => {
    events.tell("asked");
    return mayClose;
  });
  window.load("https://localhost/");
}, 60_000);

afterAll(async () => {
  await window?.close();
  loopback.close();
  await screen?.close();
  rmSync(dir, { recursive: true, force: true });
}, 30_000);

test("the page", async () => {
  await events.first((event) => event === "loaded");
  expect(await window.bounds()).toEqual({ x: 50, y: 60, width: 700, height: 500, maximised: false });
  const { frameUrl, port } = await ports.first<{ frameUrl: string; port: ShellPort }>();
  expect(frameUrl).toBe("https://localhost/");
  const heard = new Happened();
  port.on("message", heard.tell);
  port.post({ touchSec: Number.POSITIVE_INFINITY });
  port.start();
  expect(await heard.first()).toEqual({ heard: { touchSec: Number.POSITIVE_INFINITY } });
}, 60_000);
