// What a device is asked when it joins a crew, and when the captain changes something.
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type BoatParams, CAPTAIN_SETTING_KEYS, DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { madeOwnCrew } from "../../../test/made/madeCrewView.ts";
import { CaptainSettingsOffer, type CaptainValues, SETTLE_MS } from "./captainSettingsOffer.ts";
import { JoinAlarmsOffer, LOST_MS, type OwnAlarm } from "./joinAlarmsOffer.ts";

// The offers wait by timers and the made crews are stamped by the clock, so both stand still until
// a test moves them.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * A full set of the captain's settings: the defaults, which the device starts with too, so that
 * just what is named in `more` differs.
 */
const valuesOf = (more: Partial<BoatParams>) =>
  Object.fromEntries(CAPTAIN_SETTING_KEYS.map((key) => [key, { ...DEFAULT_PARAMS, ...more }[key]]));

function madeOffer(selfId = "me") {
  const device = {
    ...{ params: DEFAULT_PARAMS, figuresWait: false },
    ...{ kept: null as string | null, published: [] as CaptainValues[] },
  };
  const offer = new CaptainSettingsOffer({
    ...{ selfId: () => selfId, params: () => device.params, vesselId: () => "v1", show: () => {} },
    figuresWait: () => device.figuresWait,
    publish: (values) => device.published.push(values),
    apply: (values) => {
      device.params = { ...device.params, ...values } as BoatParams;
    },
    kept: {
      get: () => device.kept,
      set: (text) => {
        device.kept = text;
      },
    },
  });
  const crewWith = (more: Partial<BoatParams>) => {
    const captainSettings = { values: { ...valuesOf(more), vesselId: "v1" }, by: "cap", at: Date.now() };
    return madeOwnCrew({ captainId: "cap", captainSettings });
  };
  const captainHas = (more: Partial<BoatParams>) => offer.crewChanged(crewWith(more));
  return { offer, device, crewWith, captainHas };
}

test("a burst of the captain's changes is one offer, and what was declined is not offered again", () => {
  const { offer, device, captainHas } = madeOffer();
  captainHas({ scope: 7, swingBuffer: 9 });
  expect(offer.current).toMatchObject({ reason: "differ", keys: ["scope", "swingBuffer"] });
  // The answer names what is taken: swingBuffer becomes 9, while scope keeps the default and
  // counts as declined from here on.
  offer.answer(["swingBuffer"]);
  expect(device.params).toMatchObject({ scope: DEFAULT_PARAMS.scope, swingBuffer: 9 });

  captainHas({ scope: 7, swingBuffer: 9, safetyMargin: 1 });
  vi.advanceTimersByTime(SETTLE_MS - 1000);
  // Comes 1,000 ms before the first change would have settled, and the wait starts again: the
  // margin of 1 is never offered, and 2 is after a full SETTLE_MS.
  captainHas({ scope: 7, swingBuffer: 9, safetyMargin: 2 });
  vi.advanceTimersByTime(SETTLE_MS - 1000);
  expect(offer.current).toBeNull();
  vi.advanceTimersByTime(1000);
  expect(offer.current).toMatchObject({ reason: "change", keys: ["safetyMargin"], captain: { safetyMargin: 2 } });

  offer.crewChanged(null);
  expect(offer.current).toBeNull();
  // Of these two, scope was declined and swingBuffer is 9 here already, so the return of the crew
  // brings no question.
  captainHas({ scope: 7, swingBuffer: 9 });
  expect(offer.current).toBeNull();
});

test("where an anchor alarm keeps the own boat's figures in use, the other settings are offered", () => {
  const { offer, device, captainHas } = madeOffer();
  device.figuresWait = true;
  // Both differ from this device's, yet draft is left out while `figuresWait` is true.
  captainHas({ draft: 3, swingBuffer: 9 });
  expect(offer.current?.keys).toEqual(["swingBuffer"]);
});

test("an alarm that was just turned off here is not offered on again, until the captain changes it", () => {
  const { offer, crewWith, captainHas } = madeOffer();
  offer.keepMine(crewWith({ groundAlarmMode: "sounder" }), "groundAlarmMode");
  captainHas({ groundAlarmMode: "sounder", scope: 7 });
  expect(offer.current?.keys).toEqual(["scope"]);
  offer.answer([]);
  // A new value lifts the refusal of the old one; as a change within a known crew it shows after
  // SETTLE_MS.
  captainHas({ groundAlarmMode: "both", scope: 7 });
  vi.advanceTimersByTime(SETTLE_MS);
  expect(offer.current?.keys).toEqual(["groundAlarmMode"]);
});

// An offer may add to the alarm that is on here, not take from it: from chart to both is offered,
// from sounder to chart is not, as the sounder would end.
test.each([
  ["off", "both", ["groundAlarmMode", "scope"]],
  ["chart", "both", ["groundAlarmMode", "scope"]],
  ["both", "off", ["scope"]],
  ["sounder", "chart", ["scope"]],
] as const)("the captain's settings end no alarm: %s here, %s there", (mine, theirs, keys) => {
  const { offer, device, captainHas } = madeOffer();
  device.params = { ...device.params, groundAlarmMode: mine };
  captainHas({ groundAlarmMode: theirs, scope: 7 });
  expect(offer.current?.keys.toSorted()).toEqual(keys);
});

test("the captain's device publishes its own, but never over another boat's", () => {
  const { offer, device } = madeOffer("cap");
  const crew = (values: object) =>
    madeOwnCrew({ captainId: "cap", captainSettings: { values: { ...values }, by: "cap", at: 1 } });
  offer.crewChanged(crew({ vesselId: "v2" }));
  expect(device.published).toEqual([]);
  // The right boat but no values yet, so they are published once; `paramsChanged` with nothing
  // changed adds no second time.
  offer.crewChanged(crew({ vesselId: "v1" }));
  offer.paramsChanged();
  expect(device.published).toEqual([valuesOf({})]);
  offer.crewChanged(crew({ ...valuesOf({}), vesselId: "v1" }));
  expect(device.published).toHaveLength(1);
});

function madeAlarms(on: readonly OwnAlarm[]) {
  const device = {
    ...{ on, asked: "", left: [] as readonly OwnAlarm[], isAnchored: true },
    // Tests put another function here; the host below looks it up at each call, so a switch works
    // at once.
    captainWatches: (_: OwnAlarm): boolean => false,
  };
  const offer = new JoinAlarmsOffer({
    ...{ captainId: () => "cap", selfId: () => "me", busy: () => false, show: () => {} },
    on: () => device.on,
    captainWatches: (alarm) => device.captainWatches(alarm),
    isNeeded: (alarm) => alarm !== "weather" || device.isAnchored,
    turnOff: (alarms) => {
      device.on = device.on.filter((alarm) => !alarms.includes(alarm));
    },
    turnOn: (alarms) => {
      device.on = [...device.on, ...alarms];
    },
    asked: {
      get: () => device.asked,
      set: (crew) => {
        device.asked = crew;
      },
    },
    left: {
      get: () => device.left,
      set: (alarms) => {
        device.left = alarms;
      },
    },
  });
  return { offer, device };
}

test("nobody is talked out of the only alarm", () => {
  const { offer, device } = madeAlarms(["grounding", "weather"]);
  offer.check("c1");
  expect([offer.current, device.asked]).toEqual([null, ""]);
  device.captainWatches = (alarm) => alarm === "grounding";
  offer.check("c1");
  expect(offer.current).toEqual(["grounding"]);
  device.captainWatches = () => false;
  // The standing question is withdrawn and `asked` emptied, so the answer that follows finds
  // nothing to turn off, and the crew can be asked again.
  offer.check("c1");
  offer.answer(true);
  expect([offer.current, device.on]).toEqual([null, ["grounding", "weather"]]);
  device.captainWatches = (alarm) => alarm === "grounding";
  offer.check("c1");
  offer.answer(true);
  offer.check("c1");
  expect([offer.current, device.on]).toEqual([null, ["weather"]]);
  device.on = ["grounding", "weather"];
  // Without a crew `asked` is emptied, so joining the same crew again brings the question again.
  offer.check(null);
  offer.check("c1");
  expect(offer.current).toEqual(["grounding"]);
});

test("an alarm that was left to the captain's device comes back when that no longer watches, and stays off by hand", () => {
  const { offer, device } = madeAlarms(["grounding", "weather"]);
  device.captainWatches = () => true;
  offer.check("c1");
  offer.answer(true);
  // Judges first and lets time pass after: `check` starts or clears the timer, and the timer
  // brings alarms back.
  const passes = (captainWatches: boolean, ms: number) => {
    device.captainWatches = () => captainWatches;
    offer.check("c1");
    vi.advanceTimersByTime(ms);
    return device.on;
  };
  expect(passes(false, LOST_MS - 1)).toEqual([]);
  // One more millisecond would have brought them back; this check clears the timer instead.
  expect(passes(true, LOST_MS)).toEqual([]);
  // Under way nobody warns of squalls.
  device.isAnchored = false;
  // Weather is not needed under way, so grounding returns alone and weather stays in `left`, to
  // come back with the next wait at anchor.
  expect(passes(false, LOST_MS)).toEqual(["grounding"]);
  device.isAnchored = true;
  expect(passes(false, LOST_MS)).toEqual(["grounding", "weather"]);
  // Both have been taken out of `left` by now, so what is off by hand starts no timer.
  device.on = [];
  expect(passes(false, LOST_MS)).toEqual([]);
});
