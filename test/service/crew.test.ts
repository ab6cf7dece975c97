// Two built background services on one computer, as one crew over real sockets.
import { afterAll, beforeAll, expect, test } from "vitest";
import { localDestination } from "../../src/geo.ts";
import { builtScript } from "../made/builtScript.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { RunningService, until } from "./runningService.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const SWING_MS = 250;

let ada: RunningService;
let ben: RunningService;

beforeAll(async () => {
  const script = await builtScript("service");
  const start = () => new RunningService(script, madeFolder(), ["127.0.0.1"]);
  [ada, ben] = [start(), start()];
  await until(() => ada.state !== undefined && ben.state !== undefined, "both start", 30_000);
}, 60_000);

afterAll(() => Promise.all([ada.quit(), ben.quit()]));

const viewOf = ({ state }: RunningService) => state?.crew;
const isSounding = ({ state }: RunningService) => state?.drag?.dragging === true;

test("they pair by a code, both sirens sound, and Silence on one ends both", async () => {
  ada.command("crew.start", { vesselId: "v1", name: "Wild Duck" });
  ada.command("crew.invite", {});
  await until(() => viewOf(ada)?.pairing.code != null, "a code");
  ben.command("crew.join", { code: viewOf(ada)?.pairing.code });
  await until(() => viewOf(ben)?.crew?.vessel?.name === "Wild Duck", "ben is aboard");
  await until(() => viewOf(ada)?.members[0]?.live === true, "ada hears him");

  ada.command("anchor.drop", { ...ANCHOR, radius: 30 });
  await until(() => ben.state?.drag?.radius === 30 && ben.state.drag.anchor !== null, "one anchor", 1000);
  ben.command("anchor.alarm", { on: true });
  const timer = setInterval(() => {
    const at = localDestination(ANCHOR.lat, ANCHOR.lon, 60, 90 + Math.random() * 3);
    const fix = { kind: "fix", source: "gps", ...at, acc: 4, fixTime: Date.now(), gpsTime: Date.now() };
    for (const device of [ada, ben]) device.input(fix);
  }, SWING_MS);
  await until(() => isSounding(ada) && isSounding(ben), "both sirens");
  // Pressed at once, it would not count for a siren that began a moment later.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  ben.command("anchor.silence", {});
  await until(() => !isSounding(ada) && !isSounding(ben), "quiet everywhere", 1000);
  clearInterval(timer);
  expect([ada, ben].map(({ output }) => output)).toEqual(["", ""]);
}, 60_000);
