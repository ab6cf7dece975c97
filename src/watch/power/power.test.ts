/*
 * Checks the rules that keep a phone's Wi-Fi, GPS, processor and background service on, and those
 * that read a battery and warn when it runs low. The holds and battery readings are plain
 * functions, so their tests are mostly tables of inputs and expected answers, with small helpers
 * filling in defaults. The low-battery warnings carry state from step to step, so those tests run
 * on an instance, a key-value store and a request list made anew before each test, and the order
 * of the levels fed in decides the result.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { useCoreLang } from "../../i18n/coreLangs.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { IoContext } from "../context.ts";
import type { HostPower } from "../input.ts";
import type { CoreRequest } from "../request.ts";
import { batteryCharging, batteryFact, batteryWorth, lowLevel, parseBattery } from "./battery.ts";
import { batteryNeeds, LowBattery } from "./lowBattery.ts";
import {
  cpuHold,
  fullTrackingReason,
  gpsHold,
  resting,
  serviceHolds,
  type WifiCrew,
  type WifiFacts,
  wifiHold,
} from "./powerHolds.ts";

const sources = (given: Partial<AlarmSources> = {}): AlarmSources => ({
  anchor: [],
  grounding: [],
  sounder: [],
  weather: [],
  ...given,
});

describe("why the Wi-Fi is held", () => {
  const member = (given: Partial<AlarmSources>) => ({ alarmSources: sources(given) });
  const crew = (...members: WifiCrew["members"][number][]): WifiCrew => ({
    self: { id: "me" },
    members,
  });
  // Where several reasons hold, the order of the checks decides: in the fourth row grounding is
  // looked at before weather, so its crew source wins over the network. A crew without members
  // gives a boat source no reason, as the fifth row shows. The last two rows differ in
  // localInstruments: another member's watch on the boat counts only while that is true.
  test.each<[string | null, Partial<WifiFacts>]>([
    ["network-instruments", { networkInstruments: true, relaying: true }],
    ["crew-relay", { relaying: true, sources: sources({ weather: ["network"] }) }],
    ["weather:network", { sources: sources({ weather: ["network"] }) }],
    ["grounding:crew-source", { sources: sources({ grounding: ["device:b"], weather: ["network"] }), crew: crew({}) }],
    [null, { sources: sources({ sounder: ["boat"] }), crew: crew() }],
    ["crew-judges-this-device:anchor", { crew: crew({}, member({ anchor: ["device:me"] })) }],
    [null, { crew: crew(member({ anchor: ["boat"] })) }],
    ["crew-judges-this-device:sounder", { localInstruments: true, crew: crew(member({ sounder: ["boat"] })) }],
  ])("%s", (reason, facts) => {
    const none = {
      networkInstruments: false,
      localInstruments: false,
      relaying: false,
      sources: sources(),
      crew: null,
    };
    expect(wifiHold({ ...none, ...facts })).toBe(reason);
  });
});

test("what the GPS and the processor are held for", () => {
  const holds = [
    { anchor: true, gps: true },
    { anchor: true, crew: true, gpsAllowed: true },
    { crew: true, gpsAllowed: true },
    { crew: true },
  ];
  // The second entry runs a watch without this device's GPS, and that settles it as null: the
  // crew's claim is looked at only when no watch runs.
  expect(holds.map(gpsHold)).toEqual(["watch", null, "crew", null]);
  const awake = [{}, { tracking: true }, { tracking: true, gps: true }, { speech: true }];
  expect(awake.map((power) => cpuHold(power, false))).toEqual([false, true, false, true]);
  expect(cpuHold({}, true)).toBe(true);
  const own = { anchor: ["gps"], grounding: ["gps"] };
  expect([own, { grounding: ["gps"] }, {}].map((given) => fullTrackingReason(sources(given)))).toEqual([
    "anchor:own-gps",
    "grounding:own-gps",
    null,
  ]);
});

describe("the phone's service", () => {
  // The idle wait is 60 000, so from m = 5000 an idle service stops at 65 000. One resting since
  // 1000 counts from there and stops at 61 000, and one in the foreground stops at 5000 itself. A
  // missing onVessel would be taken as true, and no row could then be idle ashore.
  const FACTS = { watchLine: "Anchored", coreAnchor: false, m: 5000, onVessel: false };
  const holds = (power: HostPower, facts: Partial<Parameters<typeof serviceHolds>[1]> = {}) =>
    serviceHolds(power, { ...FACTS, ...facts });

  test.each<[string, HostPower, Parameters<typeof holds>[1], object]>([
    ["in front, idle ashore", { front: true, crew: true }, {}, { fgs: [], keep: true, stopAtM: null, vessel: false }],
    ["resting", { front: false, crew: true }, { restSinceM: 1000 }, { keep: false, stopAtM: 61_000 }],
    ["idle in the foreground", { foreground: true }, {}, { keep: false, stopAtM: 5000 }],
    ["idle", {}, {}, { keep: false, stopAtM: 65_000, title: "", text: "Anchored" }],
    [
      "a watch on this device's GPS",
      { anchor: true, gps: true, title: "Watch", body: "b", n: 4 },
      { watchLine: "" },
      { n: 4, fgs: ["location"], title: "Watch", text: "b", keep: true, vessel: true },
    ],
    ["a watch on the boat's GPS", { anchor: true }, {}, { fgs: ["connectedDevice"] }],
    ["instruments", { instruments: true }, {}, { title: "Quillomarn instruments", text: "Reading instrument data." }],
    ["instruments with an anchor", { instruments: true }, { coreAnchor: true }, { text: "Anchored" }],
    ["a call", { call: true }, {}, { fgs: ["phoneCall"], text: "Anchored On a crew call.", keep: true }],
    [
      "a camera that needs the page",
      { cameraNeedsApp: true },
      { watchLine: "" },
      { text: "Open Quillomarn to share your camera again." },
    ],
  ])("%s", (_, power, facts, expected) => {
    // Compares only the fields that a row names.
    expect(holds(power, facts)).toMatchObject(expected);
  });

  test("a device rests only where the host says that nobody looks", () => {
    // The empty record is not resting, because front must be exactly false and not merely absent.
    expect([{ front: false }, {}, { front: false, call: true }].map((power) => resting(power, false, false))).toEqual([
      true,
      false,
      false,
    ]);
    expect(resting({ front: false }, true, false)).toBe(false);
  });
});

test("a battery is read, judged, and told to the crew when that is worth it", () => {
  expect([batteryFact(49.6, true), batteryFact(140, 1), batteryFact(-1, true)]).toEqual([
    { pct: 50, charging: true },
    { pct: 100, charging: false },
    null,
  ]);
  // A boolean charging outranks the status, so the first record is not on power despite its status
  // 2.
  expect(
    [{ charging: false, status: 2 }, { status: 5 }, { plugged: 1 }, { status: 3, plugged: 0 }].map(batteryCharging),
  ).toEqual([false, true, true, false]);
  expect(parseBattery({ pct: 5, charging: false, more: 1 })).toEqual({ pct: 5, charging: false });
  expect([{ pct: 5.5, charging: true }, { pct: 101, charging: true }, { pct: 5 }, null].map(parseBattery)).toEqual([
    null,
    null,
    null,
    null,
  ]);
  const at = (pct: number, charging = false) => ({ pct, charging });
  expect([at(21), at(20), at(10), at(5, true)].map(lowLevel)).toEqual([0, 20, 10, 0]);
  // A change of 5 between healthy levels is not worth telling and one of 10 is. From 22 to 20 is
  // only 2, but the battery is now low, where each change counts.
  const worth = [
    [50, 45],
    [50, 40],
    [22, 20],
    [30, 30],
  ].map(([was = 0, now = 0]) => batteryWorth(at(was), at(now)));
  expect(worth).toEqual([false, true, true, false]);
});

test("each device is needed for the most that an alarm asks of it", () => {
  const alarms = [
    { id: "a", anchor: ["device:b"] },
    { id: "b", anchor: ["gps"] },
    { id: "c", anchor: [] },
    { id: "d", anchor: ["device:a", "device:c"] },
  ];
  // The pairs stand in the order in which each id was first needed: raising "a" from runs to
  // position keeps its place, and "c" comes last because only the final alarm names it.
  expect([...batteryNeeds(alarms)]).toEqual([
    ["a", "position"],
    ["b", "gps"],
    ["d", "runs"],
    ["c", "position"],
  ]);
});

describe("a low battery", () => {
  let store: Map<string, string>;
  let requests: CoreRequest[];
  let context: IoContext;
  let warnings: LowBattery;
  beforeEach(() => {
    store = new Map();
    requests = [];
    context = {
      kvGet: (key) => store.get(key),
      // Map.set returns the map, so has answers true for the key just written.
      kvPut: (key, value) => store.set(key, value ?? "").has(key),
      request: (request) => requests.push(request),
      log: () => {},
    };
    warnings = new LowBattery();
  });
  /** What is asked of the host, and the lines shown, at each level. */
  const told = (...levels: readonly (number | "charging" | null)[]) =>
    levels.map((level) => {
      // Emptied at each level, so after a call the list holds only what the last level asked for.
      requests.length = 0;
      const battery =
        level === null ? null : { pct: level === "charging" ? 15 : level, charging: level === "charging" };
      const { lines } = warnings.step(context, [{ id: "a", need: "gps", name: "Phone", battery }]);
      return [...requests.map(({ kind }) => kind), lines.length].join(" ");
    });

  test("is told at 20 % and at 10 %, and again once it was charged", () => {
    // 15 is still within the level told at 20, so it shows a line without a new notice. The
    // unknown battery shows no line but keeps what was told, and 10 reaches the lower level and
    // notifies again.
    expect(told(21, 20, 15, null, 10, 9)).toEqual(["0", "notify 1", "1", "0", "notify 1", "1"]);
    // At 22 the notice is cleared but the level stays told, so 18 is silent. Only 25 forgets it,
    // which lets 20 notify anew.
    expect(told(22, 18, 25, 20)).toEqual(["notify-clear 0", "1", "0", "notify 1"]);
    expect(told("charging", 15)).toEqual(["notify-clear 0", "notify 1"]);
    expect(requests).toEqual([
      {
        kind: "notify",
        key: "battery:a",
        title: "Phone battery 15%",
        body: "The anchor alarm reads its GPS. Plug it in.",
        thread: "",
        quiet: true,
      },
    ]);
  });

  test("its notification that stands reads in the language chosen meanwhile", () => {
    told(15);
    useCoreLang("nl");
    // The level was already told; the notice is sent again under the same key only because it is
    // still up and the language changed.
    expect(told(15)).toEqual(["notify 1"]);
    expect(requests).toMatchObject([{ key: "battery:a", title: "Phone: batterij 15%", quiet: true }]);
    useCoreLang("en");
    expect(told("charging", "charging")).toEqual(["notify-clear 0", "0"]);
  });

  test("is not told again after a restart, and forgotten with the device", () => {
    told(20);
    // A new instance over the same store stands for a restart: it loads the level told at 20, so
    // 19 brings no second notice.
    warnings = new LowBattery();
    expect(told(19)).toEqual(["1"]);
    requests.length = 0;
    warnings.step(context, []);
    expect(requests).toEqual([{ kind: "notify-clear", key: "battery:a" }]);
    expect(store.get("battery.told")).toBe("{}");
  });
});
