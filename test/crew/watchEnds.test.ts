// Whoever sleeps by an anchor alarm, their own or another's, is woken when the crew ends it.
import { beforeEach, expect, it } from "vitest";
import { localDestination } from "../../src/geo.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { MadeLan } from "../made/madeLan.ts";
import { SeededRandom } from "../made/seededRandom.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const SECOND = 1000;
let clock: MadeClock;
let lan: MadeLan;
let ann: MadeDevice;
let ben: MadeDevice;

/**
 * As `now` is a getter, a restarted device goes on hearing the LAN. Requests go to the LAN alone:
 * no server answers here.
 */
function device(seed: number, now: () => MadeDevice | undefined): MadeDevice {
  const random = new SeededRandom(seed);
  const perform = lan.join((input) => now()?.receive(input));
  return new MadeDevice(clock, null, new Map(), { random: (count) => random.bytes(count), perform });
}

/**
 * Goes in steps of 5 seconds and so rounds up: 7 would take 10. The boat stays at 20 m, inside the
 * circles of 30 and 35 m, so the alarms in these tests come from a watch that ends and not from a
 * drag.
 */
function lie(seconds: number): void {
  for (let passed = 0; passed < seconds; passed += 5) {
    const at = localDestination(ANCHOR.lat, ANCHOR.lon, 20, 90 + Math.sin(clock.m) * 3);
    const fix = { kind: "fix", source: "gps", ...at, acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
    for (const made of [ann, ben]) made.receive(fix);
    clock.pass(5 * SECOND);
  }
}

/**
 * Title and body in one string; a test below gets the title back by splitting at the first colon.
 */
const notices = ({ requests }: MadeDevice) =>
  requests.filter(({ kind }) => kind === "notify").map(({ title, body }) => `${title}: ${body}`);

beforeEach(() => {
  clock = new MadeClock(5000);
  lan = new MadeLan(clock);
  ann = device(1, () => ann);
  ben = device(2, () => ben);
  ann.command("crew.start", { vesselId: "v1", name: "Wild Duck" });
  ann.command("crew.invite");
  ben.command("crew.join", { code: ann.state?.crew?.pairing.code });
  clock.pass(2 * SECOND);
  // Ben drops the anchor, so the alarm is on with him and off with ann: she relies on his.
  ben.command("anchor.drop", { ...ANCHOR, radius: 30 });
  lie(60);
});

it.each<[what: string, ends: () => void, title: string]>([
  [
    "dies, and her own restarts a minute later",
    () => {
      ben.end();
      lie(60);
      ann = ann.restart();
    },
    "Anchor watch not heard",
  ],
  [
    "has its alarm switched off while her own restarts",
    () => {
      ann.end();
      ben.command("anchor.alarm", { on: false });
      ann = ann.restart();
    },
    "Anchored · alarm off",
  ],
])("the device on whose alarm she relies %s", (_, ends, title) => {
  ends();
  lie(400);
  // One notice in 400 seconds, not a repeated one. The alarm stays up until ann silences it.
  expect(notices(ann)).toEqual([expect.stringContaining(title)]);
  expect(ann.alarms).toEqual([`anchor-stall: ${title}`]);
  expect(ann.out.alarm?.title).toBe(title);
  ann.command("anchor.silence");
  expect(ann.out.alarm).toBeNull();
});

it.each<[what: string, does: () => void, notice: string]>([
  ["raises", () => ben.command("anchor.raise"), "Anchor raised: Device: anchor raised. Alarm off on this device."],
  [
    "drops another one",
    () => ben.command("anchor.drop", { ...ANCHOR, radius: 35 }),
    "Anchored · alarm off: Device: another anchor dropped. Alarm off on this device.",
  ],
])("another %s while her own alarm is on", (_, does, notice) => {
  // Now she has an alarm of her own to lose. Ben, who acts, hears nothing; ann gets one notice and
  // one chime, which is over after 30 seconds without a Silence.
  ann.command("anchor.alarm", { on: true });
  lie(20);
  does();
  lie(30);
  expect([notices(ann), notices(ben)]).toEqual([[notice], []]);
  expect([ann.alarms, ben.alarms]).toEqual([[`anchor-stall: ${notice.split(": ")[0]}`], []]);
  expect(ann.out.alarm).toBeNull();
});

it("who let out chain after a Raise that was not heard is told that it was raised, without a sound", () => {
  lan.isDown = true;
  ben.command("anchor.raise");
  lie(20);
  // Ann changes the anchor later than ben raised it, without knowing. When the LAN is back the
  // Raise must still win, or the anchor would come back to life on both devices.
  ann.command("anchor.chain", { radius: 40, chain: { m: 40, given: true, depthM: null, rollerM: 1 } });
  lie(20);
  lan.isDown = false;
  lie(70);
  expect([ann.state?.drag?.anchor, ben.state?.drag?.anchor]).toEqual([null, null]);
  // Her own alarm was off, so she gets the notice but no chime.
  expect([notices(ann), ann.alarms]).toEqual([[expect.stringContaining("Anchor raised")], []]);
});
