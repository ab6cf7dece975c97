import { beforeEach, expect, it } from "vitest";
import { localDestination } from "../../src/geo.ts";
import type { DragView } from "../../src/watch/anchor/anchorView.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { MadeLan } from "../made/madeLan.ts";
import { SeededRandom } from "../made/seededRandom.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const SECOND = 1000;

let clock: MadeClock;
let lan: MadeLan;
let ada: MadeDevice;
let ben: MadeDevice;

function device(seed: number): MadeDevice {
  const random = new SeededRandom(seed);
  let made: MadeDevice | undefined;
  const perform = lan.join((input) => made?.receive(input));
  made = new MadeDevice(clock, null, new Map(), { random: (count) => random.bytes(count), perform });
  return made;
}

const viewOf = ({ state }: MadeDevice) => state?.crew as CrewView;

/** Both devices lie so far from the anchor, and their GPS swings a little. */
function lie(seconds: number, distanceM: number): void {
  for (let i = 0; i < seconds; i += 1) {
    const at = localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, 90 + Math.sin(clock.m) * 3);
    const fix = { kind: "fix", source: "gps", ...at, acc: 4 };
    for (const made of [ada, ben]) made.receive({ ...fix, fixTime: clock.now(), gpsTime: clock.now() });
    clock.pass(SECOND);
  }
}

/** On both devices. */
const each = <T>(read: (device: MadeDevice) => T): T[] => [ada, ben].map(read);
const drag = ({ state }: MadeDevice) => state?.drag as DragView;
const isSounding = (made: MadeDevice) => drag(made).dragging;

beforeEach(() => {
  clock = new MadeClock(5000);
  lan = new MadeLan(clock);
  ada = device(1);
  ben = device(2);
  ada.command("crew.start", { vessel: { id: "v1", name: "Wild Duck" } });
  ada.command("crew.invite");
  ben.command("crew.join", { code: viewOf(ada).pairing.code });
  clock.pass(2 * SECOND);
});

it("two devices pair by a code, watch one anchor, and Silence on one quiets the other", () => {
  expect(each((made) => viewOf(made).members.map(({ id }) => id))).toEqual([
    [viewOf(ben).self.id],
    [viewOf(ada).self.id],
  ]);
  ada.command("anchor.drop", { ...ANCHOR, radius: 30 });
  clock.pass(100);
  expect(drag(ben)).toMatchObject({ alarmOff: true, radius: 30, anchor: ANCHOR });
  ben.command("anchor.alarm", { on: true });
  lie(60, 20);
  expect(each(isSounding)).toEqual([false, false]);
  lie(10, 60);
  expect(each(isSounding)).toEqual([true, true]);
  ben.command("anchor.silence");
  clock.pass(100);
  expect(each(isSounding)).toEqual([false, false]);
  // It sounds again further out, and ends for both with the anchor.
  lie(10, 90);
  expect(each(isSounding)).toEqual([true, true]);
  ada.command("anchor.raise");
  clock.pass(100);
  expect(each((made) => [isSounding(made), drag(made).anchor])).toEqual([
    [false, null],
    [false, null],
  ]);
  expect(each(({ log }) => log.filter(({ kind }) => /-(error|refused)$/.test(kind)))).toEqual([[], []]);
});
