/*
 * Starts a local copy of the app, opens it in headless Chromium at one viewport size after another
 * and saves screenshots under /tmp/shots. The default export of the module given with --do drives
 * the page and takes its own shots; without one a single "start" shot is taken. All sizes share
 * one app and one browser, but each has its own context, so nothing stored carries over. A step
 * that throws makes the exit code 1, and the remaining sizes still run.
 */
import { chromium as playwright } from "playwright-core";
import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
import { chromium } from "./scripts/chromium.ts";
import { LocalApplication } from "./scripts/localApplication.ts";
import { OBJECTS } from "./standin/data/area.ts";
const args = process.argv.slice(2);
const flag = (n: string) => args.includes(`--${n}`);
/**
 * The default also serves when the flag is the last word and has nothing after it.
 */
const value = (n: string, d: string) => { const i = args.indexOf(`--${n}`); return i < 0 ? d : (args[i + 1] ?? d); };
mkdirSync("/tmp/shots", { recursive: true });
const app = await LocalApplication.start({ folder: `/tmp/shots/app-${process.pid}` });
const step = value("do", "");
/**
 * A bare relative path would be looked up from this module; resolve() takes it from the working
 * directory.
 */
const act = step ? (await import(resolve(step))).default : undefined;
const browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox", "--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"] });
const at = (OBJECTS as any).westBay;
const place = Array.isArray(at) ? { longitude: at[0], latitude: at[1] } : { longitude: at.lon ?? at.longitude, latitude: at.lat ?? at.latitude };
let code = 0;
try {
  for (const size of value("sizes", "844x390,390x844,1280x720").split(",")) {
    const [width = 0, height = 0] = size.split("x").map(Number);
    const context = await browser.newContext({ viewport: { width, height }, hasTouch: width < 900, isMobile: width < 900, permissions: ["geolocation", "microphone", "camera"], geolocation: place });
    // Runs before the page's own scripts at every load, so it writes only what is absent: a reload
    // keeps what the page has saved since.
    await context.addInitScript(([look, theme]) => {
      if (!localStorage.getItem("quillomarn:v1")) localStorage.setItem("quillomarn:v1", JSON.stringify({ chartLook: look }));
      if (!localStorage.getItem("quillomarn:theme")) localStorage.setItem("quillomarn:theme", theme as string);
    }, [flag("traditional") ? "traditional" : "standard", flag("night") ? "night" : "day"]);
    const page = await context.newPage();
    // Both listeners are set before goto(), so that errors during loading are printed too.
    page.on("pageerror", (e) => console.log(`[${size}] page error`, e.message));
    let lines = 0; page.on("console", (m) => { if (m.type() === "error" && lines++ < 5) console.log(`[${size}] console`, m.text().slice(0, 300)); });
    await page.goto(app.signedInAddress);
    await page.waitForTimeout(9000);
    const shot = async (name: string) => { const f = `/tmp/shots/${value("out", "shot")}-${size}-${name}.png`; await page.screenshot({ path: f }); console.log(f); };
    try { if (act) await act(page, { app, size, shot, context, browser }); else await shot("start"); }
    catch (e) { code = 1; console.log(`[${size}]`, (e as Error).message.slice(0, 1200)); await shot("failed"); }
    await context.close();
  }
} finally { await browser.close(); await app.close(); }
process.exit(code);
