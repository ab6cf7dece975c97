/*
 * Drives AdjustDropTime and AlreadySetAnchor on a made anchoring page, with a fake clock in place
 * of real time. Each screen builds a picker, and the picker here is a stub that keeps the screen's
 * callbacks in bar.press and what the screen tells it in bar.shown. A test presses through those
 * callbacks, then reads the answer from bar.shown and the anchor from page.watch by way of held().
 * The page and its recording are made anew before each test, while bar belongs to the picker
 * constructed last.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TimedFix } from "../../../../src/anchoring/anchorLanding.ts";
import { bowTrack } from "../../../../src/anchoring/bowTrack.ts";
import { distanceM, localDestination } from "../../../../src/geo.ts";
import { NAMESPACES } from "../../../../src/i18n/en/index.ts";
import { setLang, useEnglish } from "../../../../src/i18n/index.ts";
import { MadeAnchoringPage, SPOT } from "../../../../test/made/madeAnchoringPage.ts";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { redrawAll } from "../../../elements/view.ts";
import { AnchoringRecording } from "../../../model/dropAudio/anchoringRecording.ts";
import { NO_SOUND } from "../../../model/dropAudio/audioTimeline.ts";
import type { DropTimeCallbacks, DropTimeInfo } from "../../anchorPanels/dropTime/dropTimePicker.ts";
import { AdjustDropTime } from "./adjustDropTime.ts";
import { AlreadySetAnchor } from "./alreadySetAnchor.ts";

// Vitest hoists vi.mock calls above the imports, so these stubs are in place before the screens
// load the modules.
vi.mock("../../../../storage/alarmLog/alarmLog.ts", () => ({ logAlarmRow: () => {} }));
vi.mock("../../../run/backStack.ts", () => ({
  BackStep: class {
    set(): void {}
  },
}));
vi.mock("../../anchorConsole/sourcePicker.ts", () => ({
  PositionSourceChip: class {
    set(): void {}
    setReadOnly(): void {}
  },
}));
vi.mock("../../anchorConsole/fromBowSliders.ts", () => ({
  FromBowSliders: class {
    show(): void {}
  },
}));

/** What the screen that was made last shows, and how the test presses on it. */
const bar = vi.hoisted(() => ({
  press: {} as DropTimeCallbacks,
  shown: {} as { info?: DropTimeInfo; applied?: string | null; cursor?: number; copy?: readonly string[] },
}));
vi.mock("../../anchorPanels/dropTime/dropTimePicker.ts", () => ({
  DropTimePicker: class {
    readonly root = { focus: () => {} };
    /**
     * A new picker takes over bar and empties what was shown, so values left by an earlier screen
     * cannot satisfy an assertion.
     */
    constructor(callbacks: DropTimeCallbacks) {
      bar.press = callbacks;
      bar.shown = {};
    }
    setInfo(info: DropTimeInfo): void {
      bar.shown.info = info;
    }
    setApplied(applied: string | null): void {
      bar.shown.applied = applied;
    }
    setCursor(cursor: number): void {
      bar.shown.cursor = cursor;
    }
    setCopy(...copy: readonly string[]): void {
      bar.shown.copy = copy;
    }
    /**
     * Reports the move through onCursor as well, whereas setCursor just stores the moment.
     */
    pick(at: number): void {
      this.setCursor(at);
      bar.press.onCursor(at);
    }
    show(): void {}
    hide(): void {}
    setAlt(): void {}
    setAudio(): void {}
    setAudioWhy(): void {}
    setBack(): void {}
    setMarks(): void {}
    setOffset(): void {}
    setPlaying(): void {}
    setSource(): void {}
    setSpeedProfile(): void {}
  },
}));

/** Nothing is stored: the record of the present anchoring is held. */
const STORE = {
  putSession: async () => {},
  putSegment: async () => {},
  sessions: async () => [],
  segments: async () => [],
  deleteSession: async () => {},
};

let page: MadeAnchoringPage;
let recording: AnchoringRecording;
beforeEach(() => {
  useEnglish(Object.values(NAMESPACES));
  // Comes before the recording and the page are made, so that whatever they read or schedule
  // already runs on the fake clock.
  vi.useFakeTimers();
  // Playback.rest() calls this even when no frame was requested, and plain Node has no such
  // function.
  vi.stubGlobal("cancelAnimationFrame", () => {});
  Object.assign(globalThis, { innerWidth: 800, innerHeight: 600 });
  recording = new AnchoringRecording({ store: STORE, sound: () => null });
  page = new MadeAnchoringPage(recording);
});
afterEach(() => vi.useRealTimers());

/**
 * Picks the coordinates out as plain values, so a snapshot taken before a press does not follow a
 * later change of the anchor. With no anchor both are undefined.
 */
const held = () => {
  const { anchor, radius, swingRadius, chain } = page.watch.state;
  return { lat: anchor?.lat, lon: anchor?.lon, radius, swingRadius, chain };
};

/** A guided anchoring, in which the drop was pressed after the boat had begun to back down. */
async function adjusting(): Promise<AdjustDropTime> {
  page.press();
  page.backDown(8);
  page.press();
  // One metre further south on each call, so a drop time moved by some seconds gives an anchor
  // moved by a distance the tests can check.
  for (let southM = 9; southM <= 40; southM += 1) page.lie(1, southM);
  page.press();
  expect(page.flow.mode).toBe("anchored");
  const sound = { recording, isOn: () => false, whyNone: () => "" };
  const screen = new AdjustDropTime(page.flow, sound);
  await screen.enter();
  expect(screen.isOpen).toBe(true);
  return screen;
}

test("an earlier drop moves the anchor, and Undo brings it back", async () => {
  await adjusting();
  const before = held();
  expect(bar.shown.info).toMatchObject({ outcome: "The anchor in use", canUse: false, rel: "At the Drop tap" });
  // The cursor opens at the Drop tap, so 6000 ms less reads as 6.0 s before it.
  bar.press.onCursor((bar.shown.cursor ?? 0) - 6000);
  expect(bar.shown.info).toMatchObject({ canUse: true, rel: "6.0 s before the Drop tap" });
  bar.press.onUse();
  // With 0 digits toBeCloseTo accepts less than half a metre off 6.
  expect(distanceM(held() as never, before as never)).toBeCloseTo(6, 0);
  expect(bar.shown).toMatchObject({ applied: expect.stringMatching(/^Anchor moved 6/), info: { canUse: false } });
  bar.press.onUndo();
  expect(held()).toEqual(before);
  // One Undo more than there were uses must change nothing and leave no applied note.
  bar.press.onUndo();
  expect([held(), bar.shown.applied]).toEqual([before, null]);
});

test("an open drop time follows the language", async () => {
  await adjusting();
  setLang("nl", { "anchorSetup.dropStartAsk": "Wanneer?", "anchorSetup.anchorInUse": "Dit anker" });
  redrawAll();
  // English returns without a redraw, so bar.shown still holds what the Dutch redraw wrote.
  setLang("en");
  expect([bar.shown.copy?.[0], bar.shown.info?.outcome]).toEqual(["Wanneer?", "Dit anker"]);
});

test("a chain that another device tells meanwhile is not taken back by the next drop time", async () => {
  await adjusting();
  const told = { m: 60, given: true, depthM: 4, rollerM: 1 };
  // Arrives while the screen is open, after it has seen the old chain. Undo may take back the
  // anchor's move, but the 60 m of chain and the radius of 75 must stay.
  page.watch.setChain(told, 75);
  bar.press.onCursor((bar.shown.cursor ?? 0) - 6000);
  bar.press.onUse();
  expect(held().chain).toMatchObject(told);
  bar.press.onUndo();
  expect(held()).toMatchObject({ chain: told, swingRadius: 75 });
});

test("any number of new drop times and as many Undos leave the anchor as it was; a refused one changes nothing", async () => {
  await adjusting();
  const first = held();
  // Taken once, as the fixed base for all the random moments, which run from 8 s before the tap to
  // 20 s after it.
  const tapT = bar.shown.cursor ?? 0;
  for (let seed = 1; seed <= 12; seed += 1) {
    const random = new SeededRandom(seed);
    let uses = 0;
    for (let i = 0; i < 20; i += 1) {
      bar.press.onCursor(tapT + random.between(-8000, 20_000));
      const isTaken = random.chance(0.7);
      // The session is kept as text, because a reference would still equal itself after a change
      // in place.
      const [before, kept] = [held(), JSON.stringify(recording.session)];
      page.standing = { state: isTaken ? "running" : "other-tab" };
      // With nothing to undo it is always a use, so uses cannot fall below zero.
      const isUse = uses === 0 || random.chance(0.6);
      // Read before the press, since a use that succeeds turns canUse false.
      const canUse = bar.shown.info?.canUse ?? false;
      if (isUse) bar.press.onUse();
      else bar.press.onUndo();
      // A refused press leaves the count alone: from 2, a refused Undo stays at 2, a taken one
      // gives 1, and a taken use gives 3 if canUse was true.
      if (!isTaken) expect([held(), JSON.stringify(recording.session)], `seed ${seed}`).toEqual([before, kept]);
      else if (!isUse) uses -= 1;
      else if (canUse) uses += 1;
    }
    // The remaining Undos must be accepted, or the anchor would not get back to where this seed
    // began.
    page.standing = { state: "running" };
    for (; uses > 0; uses -= 1) bar.press.onUndo();
    expect(held(), `seed ${seed}`).toEqual(first);
  }
});

/** She comes from the south, drops at the spot, and lies back 30 m. A position a second. */
function recentTrack(now: number): TimedFix[] {
  // Metres south of the spot: 200 down to 2 in steps of 2, then 0 up to 29.5 in halves, then 30
  // for two minutes. Index 100 is the turn, at 0 m.
  const ways = [...Array.from({ length: 100 }, (_, i) => 200 - 2 * i), ...Array.from({ length: 60 }, (_, i) => i / 2)];
  // There are 280 positions, so the last is 1 s before now and the turn 180 s before it.
  return [...ways, ...Array.from({ length: 120 }, () => 30)].map((southM, i, { length }) => {
    return { t: now - (length - i) * 1000, ...localDestination(SPOT.lat, SPOT.lon, southM, 180), accuracy: 3 };
  });
}

test("an anchor that is down already is found on the last minutes' track and watched", async () => {
  const own = recentTrack(Date.now());
  page.lie(2, 30);
  const placed: unknown[] = [];
  // Handed out by reference, so replacing own further down changes what the next enter() finds.
  const tracks = { own, boat: bowTrack([], [], page.params) };
  const screen = new AlreadySetAnchor(page.flow, {
    tracks: async () => tracks,
    depths: async () => [],
    chartDepthAt: (_, hear) => hear(4),
    sound: () => NO_SOUND,
    recordsSound: () => false,
    whyNoSound: () => "",
    fromBow: { values: () => page.fromBow, boatLengthM: () => 10, set: () => {} },
    placeOnChart: (at) => placed.push(at),
  });
  await screen.enter();
  expect(bar.shown.copy?.slice(0, 2)).toEqual(["When did the drop start?", "Next"]);
  // Where she turned back.
  expect(Math.abs((bar.shown.cursor ?? 0) - (own[100]?.t ?? 0))).toBeLessThan(3000);
  // The same button answers the first question and goes on to the second.
  bar.press.onUse();
  expect(bar.shown.copy?.slice(0, 2)).toEqual(["When were you fully backed down?", "Set"]);
  bar.press.onCursor(own.at(-10)?.t ?? 0);
  // Back puts it aside; the menu goes on with it.
  screen.leave();
  expect([screen.isOpen, page.folded]).toEqual([false, "Anchor’s already down"]);
  page.flow.continueFolded();
  // The cursor chosen before leaving must survive being folded away.
  expect([screen.isOpen, page.folded, bar.shown.cursor]).toEqual([true, null, own.at(-10)?.t]);
  expect(bar.shown.info).toMatchObject({ canUse: true, rel: expect.stringMatching(/^(29|30).* back from the drop$/) });
  bar.press.onUse();
  const { anchor } = page.watch.state;
  expect([page.flow.mode, anchor && distanceM(anchor, SPOT) < 8]).toEqual(["anchored", true]);
  expect(placed).toEqual([]);

  page.press();
  // A single position shows no turn: the screen stays closed and placeOnChart gets null instead of
  // a place.
  tracks.own = own.slice(-1);
  await screen.enter();
  expect([screen.isOpen, placed]).toEqual([false, [null]]);
});

test("an anchor that still sinks while it is looked for can be set once it has landed", async () => {
  // Dated 180 s ahead, which puts the turn at the present moment and the backing down in the
  // future.
  const track = recentTrack(Date.now() + 180_000);
  // Reads the clock on each call, so more of the track is heard as fake time passes.
  const heard = () => track.filter(({ t }) => t <= Date.now());
  page.lie(2, 0);
  const screen = new AlreadySetAnchor(page.flow, {
    tracks: async () => ({ own: heard(), boat: bowTrack([], [], page.params) }),
    depths: async () => [],
    chartDepthAt: (_, hear) => hear(10),
    sound: () => NO_SOUND,
    recordsSound: () => false,
    whyNoSound: () => "",
    fromBow: { values: () => page.fromBow, boatLengthM: () => 10, set: () => {} },
    placeOnChart: () => {},
  });
  await screen.enter();
  bar.press.onCursor(heard().at(-1)?.t ?? 0);
  bar.press.onUse();
  expect(bar.shown.info).toMatchObject({ outcome: "No GPS fix at landing", canUse: false });
  // Moves the clock and lets pending promises settle, so positions up to 30 s later can arrive.
  // canUse must then turn true without another press.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(bar.shown.info?.canUse).toBe(true);
});
