/*
 * Runs three made devices on one made clock, over a made local network and a made relay, and
 * checks what each knows of the others when their ways differ, break or fall quiet. A device is
 * built with its ways, the first one invites the rest, then GPS fixes go in while the clock is
 * moved on, and the results are read from the devices' states. The lists of devices, relay hosts
 * and send times share one index and are emptied before each test. Time must be passed after a
 * command before the others can be expected to show it.
 */
import { beforeEach, expect, it } from "vitest";
import { b64url, utf8 } from "../../src/bytes.ts";
import { type LatLon, localDestination } from "../../src/geo.ts";
import type { DragView } from "../../src/watch/anchor/anchorView.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import { sentence } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { MadeLan } from "../made/madeLan.ts";
import { MadeRelay, type MadeRelayHost } from "../made/madeRelay.ts";
import { SeededRandom } from "../made/seededRandom.ts";

const SECOND = 1000;
const HOUR = 3600 * SECOND;
/**
 * Added to whatever the relay hands a device, so relayed input arrives only once the clock has
 * passed another 60 ms.
 */
const RELAY_DELAY_MS = 60;
const ANCHOR = { lat: 43.5, lon: 16.25 };

let clock: MadeClock;
let lan: MadeLan;
let relay: MadeRelay;
let devices: MadeDevice[];
let relayHosts: MadeRelayHost[];
/** When each device sent anything, monotonic ms. */
let sentM: Set<number>[];

const viewOf = ({ state }: MadeDevice) => state?.crew as CrewView;
const drag = ({ state }: MadeDevice) => state?.drag as DragView;
const errors = () => devices.flatMap(({ log }) => log.filter(({ kind }) => /-(error|refused)$/.test(kind)));

/** A device with that many ways to the others. Each account is its own. */
function device(...ways: readonly ("lan" | "relay")[]): MadeDevice {
  // The device is not in the list yet, so the seeds are 1, 2 and 3: devices differ from each
  // other, but a run repeats exactly.
  const random = new SeededRandom(devices.length + 1);
  const sends = new Set<number>();
  sentM.push(sends);
  // The callbacks here and below name `made` before it exists. That works as long as they are
  // called only after the constructor has returned.
  const local = ways.includes("lan") ? lan.join((input) => made.receive(input)) : () => {};
  const host = relay.host((input) => clock.set(() => made.receive(input), RELAY_DELAY_MS));
  const made: MadeDevice = new MadeDevice(clock, null, new Map(), {
    random: (count) => random.bytes(count),
    perform: (request) => {
      // A set of moments, not of messages: a send on both ways in the same millisecond counts
      // once.
      if (request.kind === "lan-send" || request.op === "send") sends.add(clock.m);
      local(request);
      host.perform([request]);
    },
  });
  made.command("crew.backend", { url: "https://backend.example", anonKey: "key" });
  // Every device has a relay host. One without this way gets no session.
  if (ways.includes("relay")) {
    // Shaped like a JWT: only the middle part carries data, and its `sub` is account-0, account-1
    // and so on. The hour of validity outlasts the longest test, which passes 20 + 5 + 320 + 250 =
    // 595 seconds.
    const accessToken = `head.${b64url(utf8(JSON.stringify({ sub: `account-${devices.length}` })))}.seal`;
    const session = { accessToken, refreshToken: "r", expiresAt: clock.now() + HOUR };
    made.command("crew.session", { session, signedOut: false });
  }
  devices.push(made);
  relayHosts.push(host);
  return made;
}

/** The first one invites the others. */
function becomeCrew(captain: MadeDevice, ...others: readonly MadeDevice[]): void {
  captain.command("crew.start", { vessel: { id: "v1", name: "Wild Duck" } });
  for (const other of others) {
    captain.command("crew.invite");
    clock.pass(SECOND);
    // The code is read a second after the invite, and anew for each device, so nobody joins with
    // the code of the one before.
    other.command("crew.join", { code: viewOf(captain).pairing.code });
    clock.pass(9 * SECOND);
  }
}

/** Every device's GPS speaks once a second. */
function lie(seconds: number, at: LatLon = ANCHOR, eachSecond: () => void = () => {}): void {
  for (let i = 0; i < seconds; i += 1) {
    // One step from the given place, at 0, 90, 180 and 270 degrees in turn; the fifth second is
    // back at the first.
    const swung = localDestination(at.lat, at.lon, 1, 90 * i);
    const fix = { kind: "fix", source: "gps", ...swung, acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
    for (const made of devices) made.receive(fix);
    clock.pass(SECOND);
    eachSecond();
  }
}

beforeEach(() => {
  clock = new MadeClock(5000);
  lan = new MadeLan(clock);
  relay = new MadeRelay({}, clock.now);
  devices = [];
  relayHosts = [];
  sentM = [];
});

it("who has only the local network and who has only the internet share one watch through a third", () => {
  const [ada, ben, cy] = [device("lan", "relay"), device("lan"), device("relay")];
  becomeCrew(ada, ben, cy);
  lie(5);
  ben.command("anchor.drop", { ...ANCHOR, radius: 30 });
  clock.pass(SECOND);
  expect(drag(cy)).toMatchObject({ anchor: ANCHOR, radius: 30 });
  for (const made of [ben, cy]) made.command("anchor.alarm", { on: true });
  // 80 from the anchor with a radius of 30: far outside the circle, whichever way the swing of 1
  // goes.
  lie(15, localDestination(ANCHOR.lat, ANCHOR.lon, 80, 90));
  expect([ben, cy].map((made) => drag(made).dragging)).toEqual([true, true]);
  // These two share no way, so Ben falls silent only if this passes through Ada.
  cy.command("anchor.silence");
  clock.pass(SECOND);
  expect([ben, cy].map((made) => drag(made).dragging)).toEqual([false, false]);
  expect(viewOf(cy).members.map(({ live }) => live)).toEqual([true, true]);
  expect(errors()).toEqual([]);
});

it("the depth under the boat shows on every device within two seconds, with the name of the one that has the sounder", () => {
  const [ada, ben, cy] = [device("lan", "relay"), device("lan"), device("relay")];
  ada.command("crew.device-name", { name: "Chart table" });
  becomeCrew(ada, ben, cy);
  const sound = (depthM: number) => ada.receive({ kind: "nmea", sentence: sentence(`SDDPT,${depthM},0.0`) });
  const depths = () =>
    [ben, cy].flatMap((made) => viewOf(made).instruments.map(({ name, readings }) => [name, { ...readings.depth }]));
  lie(5, ANCHOR, () => sound(4.2));
  clock.pass(SECOND);
  // Differs from the 4.2 before it, so an old reading cannot meet the check two seconds later.
  sound(3.1);
  clock.pass(2 * SECOND);
  const shown = ["Chart table", { depthBelowTransducerM: 3.1 }];
  expect(depths()).toMatchObject([shown, shown]);
});

it("when a way breaks, positions go on within ten seconds on the other", () => {
  becomeCrew(device("lan", "relay"), device("lan", "relay"), device("lan", "relay"));
  lie(5);
  let oldestMs = 0;
  const goOn = (seconds: number) =>
    lie(seconds, ANCHOR, () => {
      // A member without a fix counts as an hour old, which fails the limit of ten seconds at the
      // end.
      const ages = devices.flatMap((made) => viewOf(made).members.map(({ fix }) => fix?.ageMs ?? HOUR));
      // Three devices with two others each. Without this, an empty list would pass unnoticed.
      expect(ages).toHaveLength(6);
      oldestMs = Math.max(oldestMs, ...ages);
    });
  const paths = () => new Set(devices.flatMap((made) => viewOf(made).members.map(({ path }) => path)));
  lan.isDown = true;
  goOn(30);
  expect([...paths()]).toEqual(["relay"]);
  // The relay still works here, so the check that follows shows that the local network is
  // preferred once it is back.
  lan.isDown = false;
  goOn(10);
  expect([...paths()]).toEqual(["lan"]);
  relay.isOn = false;
  for (const host of relayHosts) host.breaks();
  goOn(20);
  expect(oldestMs).toBeLessThan(10 * SECOND);
  expect(errors()).toEqual([]);
});

it("devices with dark screens send once in 25 seconds, the relay's ping included", () => {
  becomeCrew(device("lan", "relay"), device("lan", "relay"), device("lan", "relay"));
  lie(5);
  for (const made of devices) made.receive({ kind: "screen", on: false });
  // The last invite ends meanwhile.
  clock.pass(320 * SECOND);
  // Only the 250 seconds that follow are counted; at one send in 25 seconds that makes 10.
  for (const sends of sentM) sends.clear();
  clock.pass(250 * SECOND);
  // What others ask in a tick is answered at once.
  const moments = (sends: Set<number>) => [...sends].filter((m, i, all) => m - (all[i - 1] ?? 0) > 2 * SECOND);
  // A send within two seconds of the one before it belongs to the same moment: 400000, 400060 and
  // 425000 make two. The first is compared with 0 and counts, since the clock is far past two
  // seconds by now.
  expect(sentM.map((sends) => moments(sends).length)).toEqual([10, 10, 10]);
  expect(devices.map((made) => viewOf(made).members.map(({ live }) => live))).toEqual(Array(3).fill([true, true]));
});
