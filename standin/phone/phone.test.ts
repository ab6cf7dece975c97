/*
 * Runs whole phones on made time and judges them by the words they say. Before each test, a phone
 * in a fresh folder starts with the boat 5 m north of its anchor, drops that anchor with radius
 * 30, arms the watch and stays locked for a minute. Tests then move the boat through metresNorth,
 * type commands, let seconds pass and read what was said. Each look through heard empties the
 * whole list, also of lines that did not match, so the order of looks matters. Restarts and second
 * phones use the same folder: what was watched comes back from the store there.
 */
import { readdirSync, readFileSync, truncateSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, it } from "vitest";
import { openSlotFiles } from "../../node/fdFile.ts";
import { buildPhoneScripts } from "../../scripts/phoneScripts.ts";
import type { SlotFile } from "../../src/coreHost/slotRecord.ts";
import { recordOf } from "../../src/json.ts";
import { SNAPSHOT_KV } from "../../src/phone/nativeLoopIo.ts";
import { WatchTapeReader } from "../../src/watch/host/log/watchTape.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { sentence } from "../boat/sentences.ts";
import { Phone } from "./phone.ts";
import { type PhonePrograms, type PhoneScripts, phonePrograms } from "./phoneEngine.ts";
import { PhoneStore } from "./phoneStore.ts";

const ANCHOR = { lat: 10.5, lon: -60.25 };
const WATCH = { title: "Anchor watch on", body: "", anchor: true, grounding: false, sounder: false };

let scripts: PhoneScripts;
/** No turn is cut off: that costs a thread for each. */
let programs: PhonePrograms;
let clock: MadeClock;
let phone: Phone;
let folder: string;
let said: string[];
let metresNorth: number;

/**
 * Looks up the list at each call, so a test may put a new empty one in its place while the phone
 * keeps this function.
 */
const say = (words: string) => said.push(words);
/**
 * The clock is also the phone's timers, so its fixes and polls run inside this call and a test can
 * look at the result without awaiting anything.
 */
const seconds = (count: number) => clock.pass(1000 * count);
/** What was said since the last look and speaks of that. */
const heard = (about: RegExp) => said.splice(0).filter((line) => about.test(line));

beforeAll(async () => {
  scripts = await buildPhoneScripts();
  programs = phonePrograms(scripts, { turnMaxMs: undefined });
}, 240_000);

/**
 * Folder and clock are shared with the phone before it, which has to be closed first. The new one
 * then finds the record of what was running and goes on with it.
 */
const openPhone = (loaded = programs) =>
  new Phone({
    programs: loaded,
    folder,
    clock,
    timers: clock,
    // Asked anew for each position, so assigning metresNorth moves the boat from the next second
    // on. With 90 it lies 90 / 111,195, about 0.00081 degrees, north of the anchor and well
    // outside a radius of 30.
    place: () => ({ lat: ANCHOR.lat + metresNorth / 111_195, lon: ANCHOR.lon }),
    // Depth 7.4 below the transducer and an offset of 0.5: the instruments' state shows 7.4, while
    // the spoken depth is their sum, 7.9.
    sentences: () => [sentence("SDDPT,7.4,0.5")],
    say,
  });

beforeEach(() => {
  folder = madeFolder();
  clock = new MadeClock(5000);
  said = [];
  metresNorth = 5;
  phone = openPhone();
  phone.front(true);
  seconds(3);
  phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 30 } });
  // The core must have answered and must know the anchor before the watch is armed, as arm hands
  // both facts to the guard. Without an anchor it answers "stale-anchor".
  seconds(3);
  expect(phone.arm({ ...WATCH, source: null, sourceKey: null })).toBeNull();
  phone.command("lock");
  seconds(60);
  // Closes whichever phone the variable holds at the end. A test that opens a second one closes
  // the first itself.
  return () => phone.close();
});

it("watches with its page closed, and sounds through sick engines", { timeout: 120_000 }, () => {
  phone.close();
  // A turn that hangs is cut off sooner than on a real phone: it keeps a whole core busy until then.
  phone = openPhone(phonePrograms(scripts, { turnMaxMs: 3000 }));
  // Nobody arms this second phone. It holds the watch because its start read the stored record,
  // and at 5 m it has no reason to sound.
  seconds(60);
  expect(heard(/♪/)).toEqual([]);
  metresNorth = 90;
  seconds(10);
  expect(heard(/♪|DRAGGING/)).toEqual(["♪ siren", expect.stringContaining("DRAGGING")]);
  for (const sickness of ["throw", "kill", "hang"]) {
    phone.command(sickness);
    seconds(10);
    // One restart for each sickness, since the look before has emptied the list. The anchor and
    // the siren's tone must both come through it.
    expect(heard(/watch-core-restart/)).toHaveLength(1);
    expect(phone.state.drag).toMatchObject({ anchor: { lat: ANCHOR.lat } });
    expect(phone.lastOutput?.sound?.tone).toBe("siren");
  }
  phone.command("silence");
  seconds(2);
  expect(heard(/♪/)).toEqual(["♪ quiet"]);
  phone.command("raise");
  seconds(2);
  expect(phone.isWatching).toBe(false);
});

it("tells a page that opens of a GPS that was lost meanwhile, until the page has taken it", {
  timeout: 120_000,
}, () => {
  // These events are the phone's own list of those not yet taken, which lastOutput puts in place
  // of the core's. The core tells each event in one output alone, so a page that opens later would
  // miss it otherwise.
  const gaps = () => phone.lastOutput?.state.drag?.events?.filter(({ event }) => event.type === "gap").length;
  phone.command("gps lost");
  seconds(150);
  phone.command("gps on");
  seconds(10);
  expect(gaps()).toBe(1);
  phone.pageInput({ kind: "command", cmd: { type: "anchor.events-seen", seen: [] } });
  // No time passes before this look: pageInput empties the list itself, before the core has
  // handled the command.
  expect(gaps()).toBe(0);
});

it("is mute for the warning that was silenced, and for none after it", { timeout: 120_000 }, () => {
  // Counts chimes alone, and drops everything else that was said in that time.
  const chimes = (count: number) => {
    seconds(count);
    return heard(/♪ chime/).length;
  };
  metresNorth = 5000;
  expect(chimes(120)).toBe(1);
  phone.command("gps lost");
  expect(chimes(150)).toBe(1);
  // Silences the warning about the lost GPS. The earlier one comes back into view without a sound,
  // and a later loss of the GPS chimes again, because the silence belonged to one warning and not
  // to its kind.
  phone.command("silence");
  // The first warning, which nobody has answered, is there to read again.
  seconds(1);
  expect(phone.lastOutput).toMatchObject({ alarm: { kind: "anchor-stall" }, sound: null });
  phone.command("gps on");
  expect(chimes(400)).toBe(0);
  phone.command("gps lost");
  expect(chimes(150)).toBe(1);
});

it("says the depth without its page, and not under an alarm", { timeout: 120_000 }, () => {
  phone.instruments({ transport: "usb" });
  phone.pageInput({ kind: "command", cmd: { type: "speech.configure", source: "depth" } });
  seconds(40);
  expect(heard(/^says/).slice(0, 2)).toEqual(["says: seven point nine", "says: seven point nine"]);
  const toPage: unknown[] = [];
  // Events other than the core's output carry no `out` and add undefined to the list, which does
  // no harm because the test only asks whether the siren's tone is among them.
  phone.onPage = (_, data) => toPage.push(recordOf(recordOf(recordOf(data).out).sound).tone);
  metresNorth = 90;
  seconds(10);
  // Throws away what was said while the alarm was coming up, so that the next 30 seconds are
  // judged alone.
  heard(/♪/);
  seconds(30);
  expect(heard(/^says/)).toEqual([]);
  // A call on the page gives way to the siren.
  expect(toPage).toContain("siren");
});

it("rings when one engine after the other ends, though each of them speaks", { timeout: 120_000 }, () => {
  for (let i = 0; i < 14; i += 1) {
    phone.command("kill");
    seconds(10);
  }
  // One chime for all 14 ends together, over 140 seconds. The phone must neither ring anew for
  // each engine nor take a few words from each as a sign of health.
  expect(heard(/♪ chime/)).toHaveLength(1);
  // This one lives.
  seconds(40);
  said = [];
  seconds(10);
  expect([phone.sounds, heard(/Not watching/)]).toEqual(["", []]);
});

it("goes on without a chime after it slept, and sounds what nobody has heard", { timeout: 120_000 }, () => {
  clock.m += 600_000;
  seconds(60);
  expect(heard(/♪/)).toEqual([]);
  // The boat moves only now, so the siren is the first sound. The third stretch then expects no
  // further "♪" line, as the siren is already sounding and must not start again.
  metresNorth = 90;
  clock.m += 600_000;
  seconds(10);
  expect(heard(/♪/)).toEqual(["♪ siren"]);
  clock.m += 600_000;
  seconds(60);
  expect([phone.sounds, heard(/♪/)]).toEqual(["siren", []]);
});

it("sounds on through a killed engine though its store is full", { timeout: 120_000 }, () => {
  phone.command("full");
  metresNorth = 90;
  seconds(10);
  phone.command("kill");
  seconds(10);
  // The look covers the time before and after the kill: the siren starts once, and the engine that
  // follows does not start it a second time.
  expect(heard(/♪/)).toEqual(["♪ siren"]);
  phone.command("silence");
  seconds(20);
  heard(/♪/);
  // The silence outlives a restart as well.
  phone.command("reboot");
  // The boat is still at 90 m, so a silence that had been forgotten would show here as a siren.
  seconds(10);
  expect(heard(/♪/)).toEqual([]);
});

it("watches an anchor that was dropped while its store was full after a restart, too", { timeout: 120_000 }, () => {
  phone.command("raise");
  seconds(3);
  phone.command("full");
  // Radius 40 instead of the 30 from before each test, so that an older record cannot pass for
  // this anchor. No arm follows: the phone takes the watch over from what the core says it has
  // armed.
  phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 40 } });
  seconds(3);
  phone.command("reboot");
  seconds(10);
  expect([phone.isWatching, phone.state.drag]).toEqual([true, expect.objectContaining({ radius: 40 })]);
  metresNorth = 90;
  seconds(10);
  expect(heard(/♪/)).toEqual(["♪ siren"]);
});

it("says that it cannot save its state for as long as it cannot", { timeout: 120_000 }, () => {
  const isTold = () => /could not save/.test(phone.lastOutput?.watchLine ?? "");
  phone.command("full");
  const told = Array.from({ length: 120 }, () => {
    seconds(1);
    return isTold();
  });
  // Nothing needs room in the first minute.
  expect(told).toContain(true);
  // The last look without the words comes before the first look with them, so the message never
  // flickers. If it appeared at index 60, the last false would be at 59, and 59 < 60 holds. A
  // single gap later on would break it.
  expect(told.lastIndexOf(false)).toBeLessThan(told.indexOf(true));
  phone.command("free");
  seconds(20);
  expect(isTold()).toBe(false);
});

it("has a silent GPS renewed, and goes on after a restart", { timeout: 120_000 }, () => {
  phone.command("gps silent");
  seconds(30);
  // The three steps in their order: the watchdog notices the silence, the location request is
  // renewed, which is what sets the silent receiver to "on" again, and positions resume.
  expect(heard(/location request|gps-watchdog/).map((line) => /renew|kick|resumed/.exec(line)?.[0])).toEqual([
    "kick",
    "renew",
    "resumed",
  ]);
  phone.command("reboot");
  seconds(5);
  expect(phone.isWatching).toBe(true);
  metresNorth = 90;
  seconds(10);
  expect(heard(/♪/)).toEqual(["♪ siren"]);
});

it.each([
  ["always", 0],
  ["open", 1],
])("after a restart says that its track stopped only if it did: location %s", { timeout: 120_000 }, (allowed, told) => {
  // With the anchor up and the page closed, the track is what still keeps the receiver in use, so
  // the rows below depend on it alone.
  phone.command("raise");
  phone.pageInput({ kind: "command", cmd: { type: "crew.track", on: true } });
  phone.command(`location ${allowed}`);
  seconds(5);
  said = [];
  // The notice is said within the restart, before any time passes. After it the page counts as
  // never opened, so a location allowed only while "open" no longer gives positions.
  phone.command("reboot");
  expect(heard(/notice: Track stopped/)).toHaveLength(told);
  const rows = () => phone.track.rows(null).lines.length;
  const before = rows();
  seconds(60);
  expect(rows() > before).toBe(told === 0);
});

it.each([
  ["reboot", "This device restarted", "it"],
  ["end", "Quillomarn stopped checking", "the anchor watch"],
])(
  "after '%s' without the right to its location rings once, and asks nobody to move it",
  {
    timeout: 120_000,
  },
  (restart, why, what) => {
    phone.command("location refused");
    seconds(5);
    said = [];
    phone.command(restart);
    seconds(300);
    // Filters the list without emptying it, because the look below needs the same lines. In 300
    // seconds without a position the notice stays the only thing that rings.
    expect(said.filter((line) => line.includes("♪"))).toEqual([
      expect.stringContaining(`notice: The anchor watch stopped · ${why}`),
    ]);
    // The start hands the notice's text to the core as the way to get positions back, so the core
    // asks for the application to be opened and not for the phone to be moved.
    expect(heard(/^\[/).at(-1)).toContain(`Open Quillomarn to resume ${what}.]`);
  },
);

it.each([
  ["end", /^the watch goes on/],
  ["reboot", /^♪ notice: The anchor watch stopped/],
])(
  "with the boat's GPS, and its own only while it is open, after '%s' says what became of the watch",
  {
    timeout: 120_000,
  },
  (restart, told) => {
    // With another source the start does not check the phone's own right to its location. What
    // becomes of the watch is then decided by the plan for the kind of restart.
    expect(phone.arm({ ...WATCH, source: "Boat GPS", sourceKey: "boat" })).toBeNull();
    phone.command("location open");
    seconds(5);
    said = [];
    phone.command(restart);
    expect(heard(/watch (goes on|stopped)/)).toEqual([expect.stringMatching(told)]);
  },
);

it("tells the core of its networks, its battery and its GPS, also after a restart", { timeout: 120_000 }, () => {
  const told = () => {
    const [tape = ""] = readdirSync(join(folder, "logs/tape"));
    // A new reader for each look, fed from the tape's first line. The tape goes on across a
    // restart, so later looks skip what they have seen: six entries, then ten.
    const reader = new WatchTapeReader();
    const lines = readFileSync(join(folder, "logs/tape", tape), "utf8")
      .trimEnd()
      .split("\n");
    const inputs = lines.map((line) => recordOf(reader.read(JSON.parse(line)).input));
    return inputs.flatMap(({ kind, internetPath, pct, state, battery }) => {
      if (kind === "net") return internetPath;
      // An empty array drops the entry from the result, so a power input shows up only while the
      // battery is charging.
      if (kind === "power") return recordOf(battery).charging ? "on power" : [];
      return kind === "battery" ? pct : kind === "gps" ? `GPS ${state}` : [];
    });
  };
  phone.command("wifi offline");
  seconds(2);
  phone.command("wifi on");
  seconds(2);
  expect(told()).toEqual(["none", 100, "GPS on", "wifi", "none", "wifi"]);
  phone.command("reboot");
  seconds(2);
  // A restarted core is told the same four things as at the first start, though nothing about them
  // changed.
  expect(told().slice(6)).toEqual(["none", 100, "GPS on", "wifi"]);
  phone.command("battery 60 charging");
  seconds(2);
  expect(told().slice(10)).toEqual([60, "on power"]);
});

it("warns of a GPS without sky, asks for it ever more seldom, and logs the gap", { timeout: 120_000 }, () => {
  said = [];
  phone.command("gps lost");
  seconds(400);
  // Cuts each line down to the part that counts. Lines that match nothing become undefined and are
  // passed over in the count.
  const rows = said.map((line) => /"action":"(kick|missed)"|"gps-gap","action":"(start|end)"|♪ chime/.exec(line)?.[0]);
  const of = (word: string) => rows.filter((row) => row?.includes(word)).length;
  expect([of("kick"), of("start"), of("end"), of("chime")]).toEqual([3, 1, 0, 1]);
  phone.command("gps on");
  seconds(3);
  // The list was not emptied before, so this covers the 400 seconds as well: the gap ends once,
  // when positions are back.
  expect(heard(/"gps-gap","action":"end"/)).toEqual([expect.stringContaining('"alarmed":true')]);
});

it("chimes once before its battery is empty", { timeout: 120_000 }, () => {
  for (const battery of ["2", "1", "0", "1 charging"]) {
    phone.command(`battery ${battery}`);
    seconds(20);
  }
  // The phone has its last word at the step from a battery that is not empty to one that is.
  // Falling further must not ring again.
  expect(heard(/♪/)).toEqual(["♪ chime", "♪ quiet"]);
});

it("leaves its own GPS alone while the boat's is judged", { timeout: 120_000 }, () => {
  expect(phone.arm({ ...WATCH, source: "Boat GPS", sourceKey: "boat" })).toBeNull();
  seconds(1);
  said = [];
  phone.command("gps lost");
  // The facts for the watchdog say that the watch does not use the phone's GPS, since the source
  // is the boat's and no track is recorded.
  seconds(60);
  expect(heard(/gps-watchdog/)).toEqual([]);
});

it.each([
  ["usb", {}],
  ["bluetooth-spp", {}],
  ["ble-uart", { address: "00:00:5E:00:53:02" }],
])("reads the boat's instruments from an adapter on %s", { timeout: 120_000 }, (transport, more) => {
  phone.instruments({ transport, ...more });
  seconds(20);
  expect(phone.state.instruments).toMatchObject({ depth: { depthBelowTransducerM: 7.4 } });
  // The phone's next start connects to it without a page.
  phone.close();
  said = [];
  phone = openPhone();
  seconds(20);
  expect(heard(/instruments: connected/)).toHaveLength(1);
});

it("tries the instruments at once on another network", { timeout: 120_000 }, () => {
  phone.instruments({ transport: "tcp", host: "127.0.0.1", port: 1 });
  seconds(2);
  expect(heard(/instruments/)).toEqual(["instruments: connecting"]);
  phone.command("wifi offline");
  seconds(2);
  expect(heard(/instruments/)).toEqual([]);
  // "offline" keeps the phone on the same Wi-Fi, so the stream is told of the same network and
  // does not try again. "off" tells it of none, and that change starts a new attempt at once.
  phone.command("wifi off");
  seconds(2);
  expect(heard(/instruments/)).toEqual(["instruments: connecting"]);
});

it.each([
  ["always", ["♪ siren"]],
  ["open", [expect.stringMatching(/^♪ notice: The anchor watch stopped/)]],
])("goes on after the system ended its program, or rings: location %s", { timeout: 120_000 }, (allowed, told) => {
  phone.command(`location ${allowed}`);
  seconds(5);
  said = [];
  phone.command("end");
  seconds(20);
  metresNorth = 90;
  seconds(10);
  // Without a location after the restart the phone holds no watch, so the notice is the only ring
  // and the boat's drift brings no siren.
  expect(heard(/♪/)).toEqual(told);
});

it("names an input that is too large, and watches on", { timeout: 120_000 }, () => {
  said = [];
  // 600,000 letters exceed the limit of 524,288 bytes even before the rest of the message is
  // counted.
  phone.pageInput({ kind: "command", cmd: { type: "chat.send", body: "x".repeat(600_000) } });
  // A position at 0, 0 lies thousands of kilometres from the anchor. Had the watch taken it from
  // the page, the anchor would count as dragging below.
  phone.pageInput({ kind: "fix", lat: 0, lon: 0 });
  seconds(3);
  expect(heard(/rejected/)).toEqual([expect.stringContaining('"limitBytes":524288')]);
  expect(phone.state.drag).toMatchObject({ anchor: { lat: ANCHOR.lat }, dragging: false });
});

it("does not start a watch for an anchor that is up, nor one that it may not keep", { timeout: 120_000 }, () => {
  phone.command("raise");
  seconds(3);
  expect(phone.arm({ ...WATCH, source: null, sourceKey: null })).toBe("stale-anchor");
  phone.command("gps off");
  // The GPS is off here too, but a watch that asks for nothing is refused for that reason first.
  expect(phone.arm({ ...WATCH, anchor: false, source: null, sourceKey: null })).toBe("nothing-asked");
  phone.command("gps on");
  phone.command("location refused");
  phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 30 } });
  seconds(3);
  expect(phone.arm({ ...WATCH, source: null, sourceKey: null })).toBe("gps-unusable");
  seconds(1);
  phone.command("reboot");
  // Rings although arm refused the watch: the core had the anchor armed, and the stored record
  // names what the core watches as well as what the phone holds.
  expect(heard(/notice/)).toEqual([expect.stringMatching(/^♪ notice: The anchor watch stopped/)]);
});

it.each(["ended before it could ask", "was refused"])(
  "sounds for an anchor whose page %s",
  { timeout: 120_000 },
  (why) => {
    phone.command("raise");
    seconds(3);
    phone.command("unlock");
    if (why === "was refused") phone.command("gps off");
    phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 30 } });
    if (why === "was refused") {
      seconds(1);
      expect(phone.arm({ ...WATCH, source: null, sourceKey: null })).toBe("GPS_OFF");
      phone.command("gps on");
    }
    phone.command("lock");
    seconds(300);
    // The phone tries again to take over what the core has armed as further outputs come, so
    // neither a page that never asked nor an earlier refusal leaves the anchor unwatched.
    expect([phone.isWatching, heard(/♪/)]).toEqual([true, []]);
    metresNorth = 90;
    seconds(10);
    expect(heard(/♪/)).toEqual(["♪ siren"]);
  },
);

it("watches an anchor after a restart that came before its page had asked for it", { timeout: 120_000 }, () => {
  phone.command("raise");
  seconds(3);
  phone.arm({ ...WATCH, anchor: false, grounding: true, source: null, sourceKey: null });
  // The watch asked for above leaves the anchor out, and nobody arms again after the drop. The
  // anchor can reach the record only through what the core reports as armed.
  phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 30 } });
  seconds(1);
  phone.command("reboot");
  expect(heard(/goes on/)).toEqual(["the watch goes on: Anchor watch on"]);
  seconds(5);
  metresNorth = 90;
  seconds(10);
  expect(heard(/♪/)).toEqual(["♪ siren"]);
});

it("says what stopped when it may not watch by itself, and its tape holds every step", {
  timeout: 120_000,
}, () => {
  phone.command("battery 12 charging");
  seconds(620);
  phone.command("battery 80");
  phone.command("location open");
  phone.command("update");
  expect(heard(/notice/)).toEqual([
    expect.stringMatching(/^♪ notice: The anchor watch stopped · Quillomarn was updated/),
  ]);
  expect(phone.isWatching).toBe(false);
  seconds(10);
  phone.command("reboot");
  // The same notice a second time: after a start that could not go on, the record of what was
  // watched is not overwritten until the page has the watches again.
  expect(heard(/notice/)).toEqual([
    expect.stringMatching(/^♪ notice: The anchor watch stopped · This device restarted/),
  ]);
  seconds(10);
  phone.command("unlock");
  // An accepted arm is what ends that state and takes the notice away.
  expect(phone.arm({ ...WATCH, source: null, sourceKey: null })).toBeNull();
  expect(heard(/notice/)).toEqual(["the notice is gone"]);
  expect(heard(/a log was not written/)).toEqual([]);
  const [tape = ""] = readdirSync(join(folder, "logs/tape"));
  const reader = new WatchTapeReader();
  const lines = readFileSync(join(folder, "logs/tape", tape), "utf8")
    .trimEnd()
    .split("\n");
  const kinds = lines.map((line) => recordOf(reader.read(JSON.parse(line)).input).kind);
  expect(kinds).toContain("fix");
  const [rows = ""] = readdirSync(join(folder, "logs/alarm-log"));
  const text = readFileSync(join(folder, "logs/alarm-log", rows), "utf8");
  // A dot does not match a line break, so all these parts must stand in one row and in this order.
  expect(text).toMatch(/"alarm":\[1,"self"\].*"gps":\[2,0,\d+.*"pct":12,.*"kind":"power-ledger"/);
  const power = text.split("\n").filter((row) => row.includes('"kind":"power-ledger"'));
  // The first start, the charger at 12 %, one tick within the 620 seconds, the charger gone at 80
  // %, then the stop and start of the update. The phone reports a tick at every poll, so the
  // ledger keeps few of them.
  expect(power.map((row) => /"why":"([^"]*)"/.exec(row)?.[1]).slice(0, 6)).toEqual([
    ...["start", "charge-start", "tick", "charge-stop"],
    ...["stop", "start"],
  ]);
  expect(text).toMatch(/"js":\[.*\["fix",\d+,.*"kind":"core-cost"/);
});

it.each([
  ["cannot be read", '{"version":'],
  ["holds nothing that belongs there", '{"anchor":7,"stepCount":[],"alarms":"x","lang":{}}'],
])("rings when a restart finds a record that %s", { timeout: 120_000 }, (_, record) => {
  phone.close();
  const store = new PhoneStore(openSlotFiles(join(folder, "store")), clock);
  // Only the core's own record is spoiled. The phone's record of the running watch stays whole, so
  // the phone holds an anchor that the core does not know, and this difference is what rings.
  store.put(SNAPSHOT_KV, record);
  store.close();
  said = [];
  phone = openPhone();
  seconds(5);
  expect(heard(/♪|lost/)).toEqual(expect.arrayContaining(["♪ chime", "the core lost the anchor"]));
  expect(phone.sounds).toBe("chime");
  // Nobody has looked since.
  phone.command("reboot");
  seconds(5);
  expect(heard(/♪|core lost/)).toEqual(["♪ chime", "the core lost the anchor"]);
});

it.each(["reboot", "end"])(
  "rings when '%s' finds its store emptied, until somebody looks",
  { timeout: 120_000 },
  (restart) => {
    // Both slot files are emptied under the running phone. It finds out when the restart opens its
    // store again.
    for (const name of ["a", "b"]) truncateSync(join(folder, `store/watch-core-kv-${name}`));
    said = [];
    phone.command(restart);
    seconds(20);
    expect(heard(/♪|core-storage-damaged/)).toEqual([
      expect.stringMatching(/^♪ notice: Quillomarn stopped watching/),
      expect.stringContaining("core-storage-damaged"),
    ]);
    phone.command(restart);
    expect(heard(/♪/)).toHaveLength(1);
    phone.command("unlock");
    // Dropping an anchor tells the phone what is watched now. It takes the watch over, which ends
    // the ringing at later restarts.
    phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 30 } });
    seconds(3);
    phone.command(restart);
    seconds(5);
    expect([phone.isWatching, heard(/♪/)]).toEqual([true, []]);
  },
);

it("names a grounding alarm that the core lost, and none that it kept", { timeout: 120_000 }, () => {
  phone.instruments({ transport: "usb" });
  phone.pageInput({ kind: "command", cmd: { type: "anchor.settings", hullM: 12, groundAlarmMode: "both" } });
  seconds(20);
  expect(phone.state.armed).toMatchObject({ grounding: true, sounder: true });
  expect(phone.arm({ ...WATCH, grounding: true, sounder: true, source: null, sourceKey: null })).toBeNull();
  seconds(20);
  said = [];
  phone.command("reboot");
  seconds(20);
  // The first output after a start is compared with the depth watches the phone holds. Here the
  // core kept both, so nothing is said.
  expect(heard(/notice/)).toEqual([]);
  phone.close();
  const store = new PhoneStore(openSlotFiles(join(folder, "store")), clock);
  store.put(SNAPSHOT_KV, "{");
  store.close();
  phone = openPhone();
  seconds(5);
  // The guard tells of a lost anchor alone, so the loss of the grounding alarm comes from that
  // comparison, as a notice of its own.
  expect(heard(/notice/)).toEqual([expect.stringMatching(/^♪ notice: .*grounding alarm/i)]);
  expect(phone.isWatching).toBe(false);
});

it("rings when its disk no longer gives back what was watched", { timeout: 120_000 }, () => {
  phone.close();
  const store = new PhoneStore(openSlotFiles(join(folder, "store")), clock);
  // A short one is held in memory.
  store.put(SNAPSHOT_KV, JSON.stringify({ version: "x".repeat(100_000) }));
  store.close();
  said = [];
  let fails = false;
  const openFiles = (at: string) => {
    const slots = openSlotFiles(at);
    const read = (file: SlotFile) => (buffer: Uint8Array, from: number) => (fails ? 0 : file.read(buffer, from));
    // Both slots get the failing read, so neither can stand in for the other. Zero bytes is what a
    // read gives when there is nothing left.
    const [a, b] = slots.files;
    return {
      ...slots,
      files: [
        { ...a, read: read(a) },
        { ...b, read: read(b) },
      ] as const,
    };
  };
  const log: PhonePrograms["log"] = (store) => {
    // The phone asks for its log program after it has opened the store and before it starts
    // watching. Failing from here on lets the store open well and then lose what it should give
    // back.
    fails = true;
    return programs.log(store);
  };
  phone = new Phone({
    ...{ programs: { ...programs, log }, folder, openFiles, clock, timers: clock },
    place: () => ANCHOR,
    say,
  });
  seconds(5);
  expect(heard(/♪|shell-lost/)).toEqual([expect.stringContaining("shell-lost"), "♪ chime"]);
});

it("rings when no core ever speaks, and says what was watched", { timeout: 120_000 }, () => {
  phone.close();
  said = [];
  // Each attempt to make an engine throws, so no output ever arrives and the alarm has the phone's
  // regular poll alone to go by.
  const loop = () => {
    throw new Error("no engine");
  };
  phone = new Phone({ ...{ programs: { ...programs, loop }, folder, clock, timers: clock }, place: () => ANCHOR, say });
  seconds(115);
  expect(heard(/♪/)).toEqual([]);
  // The patience of the guard ends between 115 and 130 seconds. The phone then chimes, names the
  // stopped watch in words of its own, and falls quiet again.
  seconds(15);
  expect(heard(/♪|stopped/)).toEqual(["♪ chime", expect.stringContaining("The anchor watch stopped"), "♪ quiet"]);
});
