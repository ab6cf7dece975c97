// An anchoring beside a microphone that beeps every ten seconds: where the beeps stand when the moment of the drop is looked for.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";
import { drawPlainly, setCharted, testedBrowser } from "./servedApplication.ts";

const RATE = 48_000;
const EVERY_S = 10;

/** Ten seconds of silence but for a beep; Chromium plays them over and over. */
function beeps(): Buffer {
  const data = Buffer.alloc(2 * RATE * EVERY_S);
  for (let i = 0; i < 0.3 * RATE; i += 1) {
    data.writeInt16LE(Math.round(25_000 * Math.sin((2 * Math.PI * 700 * i) / RATE)), 2 * (5 * RATE + i));
  }
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  head.writeUInt32LE(36 + data.length, 4);
  head.write("WAVEfmt ", 8);
  for (const [value, at] of [
    [16, 16],
    [RATE, 24],
    [2 * RATE, 28],
  ] as const) {
    head.writeUInt32LE(value, at);
  }
  for (const [value, at] of [
    [1, 20],
    [1, 22],
    [2, 32],
    [16, 34],
  ] as const) {
    head.writeUInt16LE(value, at);
  }
  head.write("data", 36);
  head.writeUInt32LE(data.length, 40);
  return Buffer.concat([head, data]);
}

let application: LocalApplication;
let browser: Browser;
let page: Page;
let sentBytes = 0;

beforeAll(async () => {
  const sound = join(madeFolder(), "beeps.wav");
  writeFileSync(sound, beeps());
  application = await LocalApplication.start({ folder: madeFolder() });
  setCharted(application, false);
  const media = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
  browser = await testedBrowser([...media, `--use-file-for-fake-audio-capture=${sound}`]);
  const context = await browser.newContext({ viewport: { width: 844, height: 390 }, permissions: ["microphone"] });
  context.setDefaultTimeout(2 * SLOW_MS);
  await drawPlainly(context);
  await context.addInitScript(() => {
    localStorage.setItem("quillomarn:record-sound", JSON.stringify({ mode: "anchoring", offered: true }));
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      Reflect.set(window, "openedAt", performance.now());
      return stream;
    };
  });
  page = await context.newPage();
  page.on("request", (request) => {
    sentBytes += request.postDataBuffer()?.length ?? 0;
  });
  page.on("websocket", (socket) => {
    socket.on("framesent", ({ payload }) => {
      sentBytes += payload.length;
    });
  });
  await page.goto(application.signedInAddress);
}, 4 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
/** The microphone has been open for so long. */
const recorded = (seconds: number) =>
  page.waitForFunction((ms) => performance.now() - (Reflect.get(window, "openedAt") ?? Infinity) > ms, 1000 * seconds);

/** Where the sound on the strip about the cursor is loud, in seconds from its left edge. */
const loudAt = () =>
  page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>(".qm-droptime-detail");
    const context = canvas?.getContext("2d");
    if (!canvas || !context || canvas.width === 0) return [];
    const probe = document.createElement("canvas").getContext("2d");
    if (!probe) return [];
    probe.fillStyle = getComputedStyle(canvas).getPropertyValue("--qm-ink-soft").trim();
    probe.fillRect(0, 0, 1, 1);
    const [r, g, b] = probe.getImageData(0, 0, 1, 1).data;
    const { width, height } = canvas;
    // Below the sound's middle line: above it the name of a moment may stand over a beep.
    const row = context.getImageData(0, Math.round(height * 0.5), width, 1).data;
    const loud: number[] = [];
    for (let x = 0; x < width; x += 1) {
      const isSound = row[4 * x] === r && row[4 * x + 1] === g && row[4 * x + 2] === b;
      const second = (x / width) * 30;
      if (isSound && second - (loud.at(-1) ?? -9) > 1) loud.push(second);
    }
    return loud;
  });

test(
  "beeps ten seconds apart stand ten seconds apart, and no sound leaves the device",
  async () => {
    await press("Anchor");
    await page.getByText("Drop, back down, set").click();
    await recorded(12);
    await press("Drop");
    await recorded(30);
    await press("Set");
    // Few pixels of the chart, and all of the strip.
    await page.evaluate(() => Object.assign(window, { devicePixelRatio: 1 }));
    await press("Adjust drop time");
    await expect.poll(async () => (await loudAt()).length, { timeout: 2 * SLOW_MS }).toBeGreaterThan(1);
    const [first = 0, second = 0] = await loudAt();
    expect(second - first).toBeCloseTo(EVERY_S, 0);
    // Half a minute of it is nearly a megabyte.
    expect(sentBytes).toBeLessThan(300_000);
  },
  6 * SLOW_MS,
);
