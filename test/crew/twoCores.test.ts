/*
 * Puts two made devices, `ada` and `ben`, on one made clock and one made LAN, and checks what one
 * holds after the other acts, falls silent or moves. Before a test, the devices are built and
 * paired by a code. Tests then send commands, GPS fixes and NMEA sentences, move the clock on by
 * hand, and read state, requests, alarms and log. Time stands still between those steps, so an
 * effect that has to travel shows after a `clock.pass`. Answers to http requests are made in
 * `device` from `owner`, `soldProof` and `soldAt`, which a test changes to act out a sale.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { b64url, utf8 } from "../../src/bytes.ts";
import { localDestination } from "../../src/geo.ts";
import type { DragView } from "../../src/watch/anchor/anchorView.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import { gpsSentences, sentence } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { MadeLan } from "../made/madeLan.ts";
import { SeededRandom } from "../made/seededRandom.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const SECOND = 1000;

/**
 * Shared by the helpers below and built anew before each test. A test that restarts a device must
 * assign the result back, as the helpers read these variables at the time of use.
 */
let clock: MadeClock;
let lan: MadeLan;
let ada: MadeDevice;
let ben: MadeDevice;
/** Whose the boat is, as the server says. */
let owner: string | null;
/** What the crew proved to be hers with as she was sold. */
let soldProof: string | undefined;
/**
 * Clock time of the sale in milliseconds, sent to the devices also while nothing is sold, then as
 * 0.
 */
let soldAt: number;
/** What ben's device keeps. */
let bensStore: Map<string, string>;

/**
 * `now` is a getter, not a device: the variable is still unset while the constructor runs, and
 * after `ben = ben.restart()` the LAN and the server's answers must reach the new one. Ben's
 * `store` is passed in so that a test can write to it; ada's is a fresh map.
 */
function device(seed: number, now: () => MadeDevice | undefined, store = new Map<string, string>()): MadeDevice {
  const random = new SeededRandom(seed);
  const local = lan.join((input) => now()?.receive(input));
  // Whatever a device asks for goes to the LAN first; an http request then gets an answer here as
  // well.
  const perform = (request: CoreRequest) => {
    local(request);
    if (request.kind !== "http") return;
    // The server answers that alone.
    const ok = `${request.url}`.endsWith("boat_projection");
    // True from the sale until ben's device, the buyer's, holds another proof than the one sold.
    // `soldProof` is tested first, so ben's view is not read here before a sale.
    const isOver = soldProof !== undefined && viewOf(ben).crew?.boatProof === soldProof;
    const boat = { at: clock.now(), requests: [], owner, start: null, revision: 0, viewed_until: null };
    const told = { ...boat, sold_at: soldAt, key_over: isOver };
    // `id` ties the answer to its request. Requests to other addresses get a 503 with the same
    // body, so the devices also live with a server that fails.
    const answer = { kind: "fetched", id: request.id, ok, status: ok ? 200 : 503, body: JSON.stringify(told) };
    // Handed to the clock instead of being given inside `perform`, so that a device does not get
    // its answer in the middle of asking. `now` is read when the callback runs.
    clock.set(() => now()?.receive(answer), 50);
  };
  return new MadeDevice(clock, null, store, { random: (count) => random.bytes(count), perform });
}

/**
 * The cast hides that there may be no state yet: reading `members` from the result then throws,
 * which fails the test.
 */
const viewOf = ({ state }: MadeDevice) => state?.crew as CrewView;

const ACCOUNTS = { ada: "aaaaaaaa-0000-4000-8000-000000000000", ben: "bbbbbbbb-0000-4000-8000-000000000000" };

/** `account`: null as the sign-in is lost. */
function signIn(made: MadeDevice, account: string | null, signedOut = false): void {
  // Shaped like a JWT: the middle part is base64url JSON with the account as `sub`, while the
  // first and last are mere fillers, so nothing here can check a signature. For a null account the
  // token is built but not used.
  const accessToken = `a.${b64url(utf8(JSON.stringify({ sub: account })))}.c`;
  // With a null account the session is null too. A lost sign-in and a real sign-out thus differ in
  // `signedOut` alone.
  const session = account && { accessToken, refreshToken: account, expiresAt: clock.now() + 3_600_000 };
  made.command("crew.session", { session, signedOut });
}

/** Both devices lie so far from the anchor, and their GPS swings a little. */
function lie(seconds: number, distanceM: number): void {
  // Feeds one fix a second to both devices and then moves the clock, so `lie(60, 20)` lasts a
  // minute. The bearing swings by up to 3 degrees about 90, which at 20 m is some 1 m to either
  // side: the distance holds, yet the position does not stand still as that of a stuck GPS would.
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

// The order matters: the LAN needs the clock, the devices need the LAN, and ben needs his store.
// The sale is reset so that one test's sale is not told to the next. The code is read from ada's
// view right after her invite, and the two seconds let the join cross the LAN.
beforeEach(() => {
  clock = new MadeClock(5000);
  owner = null;
  soldProof = undefined;
  soldAt = 0;
  lan = new MadeLan(clock);
  bensStore = new Map();
  ada = device(1, () => ada);
  ben = device(2, () => ben, bensStore);
  ada.command("crew.start", { vesselId: "v1", name: "Wild Duck" });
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
  // The anchor reaches ben, but his alarm stays off until he switches it on himself. `anchored`
  // below relies on this too.
  expect(drag(ben)).toMatchObject({ alarmOff: true, radius: 30, anchor: ANCHOR });
  ben.command("anchor.alarm", { on: true });
  lie(60, 20);
  expect(each(isSounding)).toEqual([false, false]);
  // The radius is 30 m: at 20 m both are quiet, at 60 m both sound.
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
  // The one who raises is not told of it; the other is.
  expect(each(told)).toEqual([[], ["Anchor raised"]]);
  expect(each(errors)).toEqual([[], []]);
});

it("two phones side by side send each other where they are, and little else", () => {
  lie(40, 20);
  // Counted from here on, so that the lines sent during pairing and the first 40 seconds are left
  // out.
  const before = lan.lines;
  lie(60, 20);
  // Two devices for 60 seconds at one and a half lines a second: fewer than 180 lines.
  expect(lan.lines - before).toBeLessThan(2 * 60 * 1.5);
});

it("a phone whose GPS is dead tells no position: the tablet that watches by it chimes", () => {
  lie(5, 20);
  ada.command("anchor.drop", { ...ANCHOR, radius: 40 });
  clock.pass(100);
  ben.command("anchor.source", { source: { kind: "device", id: viewOf(ada).self.id } });
  ben.command("anchor.alarm", { on: true });
  ada.command("anchor.alarm", { on: false });
  // Worked out once, outside the loop: the fixes carry new times but the very same position,
  // without the swing that `lie` gives. That is what makes this GPS count as dead, though it goes
  // on speaking. Ben gets no fixes of his own here.
  const at = localDestination(ANCHOR.lat, ANCHOR.lon, 20, 90);
  for (let s = 0; s < 420; s += 1) {
    ada.receive({ kind: "fix", source: "gps", ...at, acc: 4, cn0: 31, fixTime: clock.now(), gpsTime: clock.now() });
    clock.pass(SECOND);
  }
  expect(ben.alarms).toEqual(["anchor-stall: ANCHOR WATCH: NO POSITION"]);
});

it("whoever left the crew has no key of hers any more, until they are invited again", () => {
  // The proof stands for the crew's key: equal proofs mean that both hold the same one, undefined
  // that a device has no crew.
  const proofs = () => each((made) => viewOf(made).crew?.boatProof);
  const [first] = proofs();
  expect(proofs()).toEqual([first, first]);
  ben.command("crew.leave");
  clock.pass(20 * SECOND);
  const [next] = proofs();
  // Ada's key has changed and ben has none, so what he held before no longer matches hers.
  expect([proofs(), next === first]).toEqual([[next, undefined], false]);
  ada.command("crew.invite");
  ben.command("crew.join", { code: viewOf(ada).pairing.code });
  clock.pass(20 * SECOND);
  // Coming back gives ben the key that ada has by now; the join itself does not change it again.
  // Each then lists the one other device as a member.
  expect([proofs(), ...each((made) => viewOf(made).members.length)]).toEqual([[next, next], 1, 1]);
  expect(each(errors)).toEqual([[], []]);
});

it("a device whose sign-in was lost stays of the crew as its account, also when it is invited again", () => {
  const join = () => {
    ada.command("crew.invite");
    ben.command("crew.join", { code: viewOf(ada).pairing.code });
    clock.pass(2 * SECOND);
  };
  // The accounts of the other devices as ada sees them, which can differ from what ben's device
  // says of itself.
  const listed = () => viewOf(ada).members.map(({ account }) => account);
  signIn(ben, ACCOUNTS.ben);
  clock.pass(SECOND);
  signIn(ben, null);
  clock.pass(SECOND);
  // Ada still lists ben under his account, while his own view has none: losing the session does
  // not undo whose device it is.
  expect([listed(), viewOf(ben).self.account]).toEqual([[ACCOUNTS.ben], null]);
  ben.command("crew.leave");
  clock.pass(10 * SECOND);
  join();
  expect(listed()).toEqual([ACCOUNTS.ben]);
  // Now a real sign-out: the device drops out of the crew and forgets the account, so the next
  // join lists it with null.
  signIn(ben, null, true);
  clock.pass(10 * SECOND);
  expect(listed()).toEqual([]);
  join();
  expect(listed()).toEqual([null]);
});

describe("a boat that is sold to one of her crew", () => {
  const MINUTE = 60 * SECOND;
  const proof = () => viewOf(ben).crew?.boatProof;
  /** Whether the seller's device is of the buyer's crew. */
  const isTogether = () => viewOf(ben).members.length > 0 && viewOf(ada).crew !== null;

  // Takes the proof that ben holds at this moment, so it must run before the key changes. The
  // devices learn of the sale from the server's next answer, which is why the tests let minutes
  // pass afterwards.
  const sell = () => {
    owner = ACCOUNTS.ben;
    soldProof = proof();
    soldAt = clock.now();
  };

  // Runs after the outer `beforeEach`, so the crew exists already. The owner is set before the
  // devices go online, so that the first answer names ada; the three minutes let both hear it
  // before a test sells the boat.
  beforeEach(() => {
    owner = ACCOUNTS.ada;
    for (const made of [ada, ben]) {
      made.receive({ kind: "net", online: true });
      made.command("crew.backend", { url: "https://backend.example", anonKey: "key" });
    }
    signIn(ada, ACCOUNTS.ada);
    signIn(ben, ACCOUNTS.ben);
    clock.pass(3 * MINUTE);
  });

  it("is no more the seller's: her devices are taken off, once, and may be invited again", () => {
    const before = proof();
    expect(isTogether()).toBe(true);
    sell();
    clock.pass(4 * MINUTE);
    expect([isTogether(), proof() === before]).toEqual([false, false]);
    ben.command("crew.invite");
    ada.command("crew.join", { code: viewOf(ben).pairing.code });
    // Five more minutes with the sale still on the server's record: since ben's proof is no longer
    // the sold one, `key_over` is false and ada is not taken off again.
    clock.pass(5 * MINUTE);
    expect([isTogether(), ...each(errors)]).toEqual([true, [], []]);
  });

  it("has a new key also where the seller had left", () => {
    ada.command("crew.leave");
    clock.pass(MINUTE);
    // Read after ada has left, as her leaving changes the key too. The sale must bring one more
    // change, and then no further one.
    const before = proof();
    sell();
    clock.pass(4 * MINUTE);
    const next = proof();
    clock.pass(5 * MINUTE);
    expect([next === before, proof() === next]).toEqual([false, true]);
  });

  it("keeps her crew at anchor, under the next key, through a restart, until the anchor is raised", () => {
    anchored();
    const before = proof();
    sell();
    lie(180, 20);
    ben = ben.restart();
    lie(10, 60);
    const next = proof();
    // At anchor the key changes but ada gets the next one as well, so the watch goes on for both.
    expect([isTogether(), next === before, next === viewOf(ada).crew?.boatProof]).toEqual([true, false, true]);
    expect(each(isSounding)).toEqual([true, true]);
    ben.command("anchor.raise");
    clock.pass(2 * MINUTE);
    // Once the anchor is raised the seller's device is taken off, and the key changes a second
    // time so that hers no longer fits.
    expect([isTogether(), proof() === next, ...each(told)]).toEqual([false, false, ["Anchor raised"], []]);
  });
});

/** The titles of its notifications: whoever sleeps by it hears of them. */
const told = ({ requests }: MadeDevice) => requests.filter(({ kind }) => kind === "notify").map(({ title }) => title);

/**
 * Gives the log entries themselves, not a count, so that a failed comparison with an empty list
 * shows what went wrong.
 */
const errors = ({ log }: MadeDevice) => log.filter(({ kind }) => /-(error|refused)$/.test(kind));

/** Ben's device watches too. */
function anchored(): void {
  ada.command("anchor.drop", { ...ANCHOR, radius: 30 });
  clock.pass(100);
  ben.command("anchor.alarm", { on: true });
  lie(60, 20);
}

describe("the watch on a device", () => {
  // Both alarms are on at 20 m within a radius of 30 m when a test below starts. Ada's came on
  // with her own drop, ben's by his command.
  beforeEach(anchored);

  it("goes on through a restart, with or without the crew's record", () => {
    ben = ben.restart();
    lie(5, 20);
    expect(viewOf(ben).members).toHaveLength(1);
    // Not valid JSON. Ben comes up without a crew, yet his watch sounds at 60 m: it must not
    // depend on the crew's record.
    bensStore.set("crew.doc", "{torn");
    ben = ben.restart();
    lie(10, 60);
    expect([viewOf(ben).crew, ...each(isSounding)]).toEqual([null, true, true]);
  });

  it("is silenced by the other once they hear each other again, and not twice", () => {
    lie(10, 60);
    lan.isDown = true;
    ada.command("anchor.silence");
    lie(90, 60);
    // Out of reach, ada's Silence quiets her own device and ben's goes on.
    expect(each(isSounding)).toEqual([false, true]);
    lan.isDown = false;
    lie(30, 60);
    expect(each(isSounding)).toEqual([false, false]);
    // The Silence was for the alarm at 60 m. Further out, at 100 m, both must sound again, also on
    // the device that heard of it late.
    lie(10, 100);
    expect(each(isSounding)).toEqual([true, true]);
  });

  it("is recorded until the Raise, also where it was pressed out of reach", () => {
    lan.isDown = true;
    clock.pass(60 * SECOND);
    ada.command("anchor.raise");
    // Taken before the clock moves on: ben's mark must carry the time at which ada pressed, in
    // whole milliseconds, not the time at which he heard of it a minute later.
    const raisedAt = Math.floor(clock.now());
    clock.pass(SECOND);
    lan.isDown = false;
    clock.pass(60 * SECOND);
    expect(drag(ben).marks).toMatchObject([{ raisedAt }]);
  });

  it("is off at an anchor that another one drops anew, and says so", () => {
    ada.command("anchor.drop", { ...ANCHOR, radius: 40 });
    clock.pass(SECOND);
    expect(drag(ben)).toMatchObject({ alarmOff: true, radius: 40 });
    expect(each(told)).toEqual([[], ["Anchored · alarm off"]]);
  });

  it("is missed by one whose own alarm is off, when no other device that watches is heard", () => {
    ada.command("anchor.alarm", { on: false });
    clock.pass(60 * SECOND);
    // Without a network of its own it could hear nobody.
    ada.receive({ kind: "net", online: false });
    lan.isDown = true;
    clock.pass(300 * SECOND);
    expect(told(ada)).toEqual([]);
    ada.receive({ kind: "net", online: true });
    // The LAN is still down, but now ada is online and silence means something. Five minutes
    // offline did not count; four minutes online are enough for a notice.
    clock.pass(240 * SECOND);
    expect(told(ada)).toEqual(["Anchor watch not heard"]);
    lan.isDown = false;
    clock.pass(60 * SECOND);
    // Hearing the watch again takes the notice back, once.
    expect(ada.requests.filter(({ kind }) => kind === "notify-clear")).toHaveLength(1);
  });

  // The table is read before `beforeEach` has built a device, so its entries are functions that
  // look up `ben` when they run. The same holds for the tables below.
  it.each([
    ["is switched off", () => ben.command("anchor.alarm", { on: false })],
    ["leaves with its device", () => ben.command("crew.leave")],
  ])("is missed by one whose own alarm is off, when it %s", (_, go) => {
    ada.command("anchor.alarm", { on: false });
    clock.pass(60 * SECOND);
    go();
    // Ada is not told at once: nothing after 170 seconds, one notice after 190, so a short gap
    // does not wake her.
    clock.pass(170 * SECOND);
    expect(told(ada)).toEqual([]);
    clock.pass(20 * SECOND);
    expect(told(ada)).toEqual(["Anchored · alarm off"]);
  });

  it.each([
    ["without a word", "at once", 0, []],
    ["and says so", "minutes later", 120 * SECOND, ["Anchor raised"]],
  ])("ends %s when its user takes it into a crew whose anchor is raised, and gets there %s", (_, __, awayMs, news) => {
    ben.command("crew.leave");
    clock.pass(10 * SECOND);
    // Ben is in no crew here, so this anchor is his alone; joining a crew whose anchor is raised
    // has to end it.
    ben.command("anchor.drop", { ...ANCHOR, radius: 30 });
    ada.command("anchor.raise");
    ada.command("crew.invite");
    // With `awayMs` 0 the LAN stays up and the join goes through at once, without news. Otherwise
    // the user may have put the phone away in those two minutes, so the end of the watch is told.
    lan.isDown = awayMs > 0;
    ben.command("crew.join", { code: viewOf(ada).pairing.code });
    clock.pass(awayMs);
    lan.isDown = false;
    clock.pass(6 * SECOND);
    expect([viewOf(ben).members.length, drag(ben).anchor, ...each(told)]).toEqual([1, null, [], news]);
  });

  it.each([
    ["leaves", () => ben.command("crew.leave"), []],
    ["is removed", () => ada.command("crew.remove", { id: viewOf(ben).self.id }), ["ANCHOR WATCH STOPPED"]],
  ])("ends when it %s, and nobody else's does", (_, go, news) => {
    go();
    clock.pass(6 * SECOND);
    // Read as other members, crew, anchor. Ada keeps crew and anchor alone; ben has lost both. The
    // one who leaves by choice gets no news, the one who is removed does.
    expect(
      each((made) => [viewOf(made).members.length, viewOf(made).crew !== null, drag(made).anchor !== null]),
    ).toEqual([
      [0, true, true],
      [0, false, false],
    ]);
    lie(10, 60);
    expect(each(isSounding)).toEqual([true, false]);
    expect(each(told)).toEqual([[], news]);
    expect(each(errors)).toEqual([[], []]);
  });

  it("goes on at her new anchor when one who was away moves the one before", () => {
    const there = localDestination(ANCHOR.lat, ANCHOR.lon, 300, 90);
    lan.isDown = true;
    ada.command("anchor.drop", { ...there, radius: 30 });
    lie(5, 300);
    // Pressed later than ada's drop, yet it moves an anchor that is gone by then. Once they hear
    // each other, ada's new anchor must win on both, so the later time alone does not decide.
    ben.command("anchor.re-set", localDestination(ANCHOR.lat, ANCHOR.lon, 5, 0));
    lan.isDown = false;
    lie(90, 300);
    // `alarmOff` may be missing where the alarm is on, hence the `?? false`.
    expect(each((made) => [drag(made).anchor?.lon, drag(made).alarmOff ?? false])).toEqual([
      [there.lon, false],
      [there.lon, true],
    ]);
    expect(each(isSounding)).toEqual([false, false]);
    expect(each(told)).toEqual([[], ["Anchored · alarm off"]]);
  });

  it("that follows a phone left aboard, whose GPS stands still, is in peace while its own device rows ashore", () => {
    ben.command("anchor.settings", { hullM: 8 });
    ben.command("anchor.source", { source: { kind: "device", id: viewOf(ada).self.id } });
    for (let s = 0; s < 120; s += 1) {
      const at = (distanceM: number) => localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, 90);
      const fix = { kind: "fix", source: "gps", acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
      ada.receive({ ...fix, ...at(20) });
      // Ben stays at 20 m up to second 65 and then goes 1 m a second, to 74 m at the end. He
      // follows ada's position, so his own leaving the circle must not sound an alarm.
      ben.receive({ ...fix, ...at(20 + Math.max(0, s - 65)) });
      clock.pass(SECOND);
    }
    expect(ben.out.watchLine).toMatch(/has not moved|is stuck/);
    expect(ben.alarms).toEqual([]);
  });

  it("ends everywhere when the crew does", () => {
    ben.command("crew.disband");
    clock.pass(6 * SECOND);
    expect(each((made) => [viewOf(made).crew, drag(made).anchor])).toEqual([
      [null, null],
      [null, null],
    ]);
    expect(viewOf(ada).notices).toMatchObject([{ kind: "disbanded", boat: "Wild Duck", anchor: true }]);
    // Ben ended it himself and is not told; ada, who still had a watch, is.
    expect(each(told)).toEqual([["ANCHOR WATCH STOPPED"], []]);
  });
});

it("the boat's readings show on the other device within two seconds, with where they come from", () => {
  const boat = { ...ANCHOR, speedMps: 0.1, courseDeg: 90, headingDeg: 0 };
  // Hides the `told` helper within this test. The depth is 4.1 with an offset of 0.5, and the
  // depth expected below is 4.1: the offset is not added in.
  const told = sentence("SDDPT,4.1,0.5");
  for (let i = 0; i < 2; i += 1) {
    const fix = { kind: "fix", source: "gps", ...ANCHOR, acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
    for (const made of [ada, ben]) made.receive(fix);
    // The sentences go to ada alone, so the depth that ben shows has come over the LAN.
    for (const line of [gpsSentences.gga(boat, clock.now()), told]) ada.receive({ kind: "nmea", sentence: line });
    clock.pass(SECOND);
  }
  expect(ben.state?.instruments).toMatchObject({ depth: { depthBelowTransducerM: 4.1 }, position: ANCHOR });
  expect(ben.state?.instrumentSources?.depth?.name).toBe("Device");
});

describe("the boat's GPS falls silent, and a friend's boat speaks from a new address on the laptop's network", () => {
  // `boatM` is how far from the anchor that GPS says it is, a negative number being the opposite
  // side. `source` is what tells one GPS from another.
  const OWN = { boatM: 20, source: "nmea-udp://10.0.0.5:4000" };
  const FRIEND = { boatM: 10, source: "nmea-udp://10.0.0.9:4000" };
  const NO_POSITION = "anchor-stall: ANCHOR WATCH: NO POSITION";

  /** The phone, which has the boat's GPS from the laptop alone, is so far from the anchor; `laptopM`: by its own GPS. */
  function night(seconds: number, phoneM: number, { boatM, source }: typeof OWN, laptopM?: number): void {
    // Ada is the laptop: she gets the boat's GPS from `source`, and fixes of her own when
    // `laptopM` is given. Ben is the phone and gets nothing but his own fixes, so what he knows of
    // the boat's GPS comes from ada.
    for (let i = 0; i < seconds; i += 1) {
      const swing = Math.sin(clock.m) * 3;
      const at = (distanceM: number) => localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, 90 + swing);
      const heard = { ...at(boatM), speedMps: 0.1, courseDeg: 90, headingDeg: 0 };
      ada.receive({ kind: "nmea", sentence: gpsSentences.rmc(heard, clock.now()), source });
      const fix = { kind: "fix", source: "gps", acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
      ben.receive({ ...fix, ...at(phoneM) });
      if (laptopM !== undefined) ada.receive({ ...fix, ...at(laptopM) });
      clock.pass(SECOND);
    }
  }

  function watched(phoneM: number): void {
    // The boat's GPS speaks before the drop, which is to be watched by it. Ben then picks that
    // source for his device too and switches his alarm on. The last check shows that he measures
    // the boat's 20 m, even with the phone 700 m away.
    night(20, phoneM, OWN);
    ada.command("anchor.drop", { ...ANCHOR, radius: 30, source: { kind: "boat" } });
    clock.pass(100);
    ben.command("anchor.source", { source: { kind: "boat" } });
    ben.command("anchor.alarm", { on: true });
    night(40, phoneM, OWN);
    expect(drag(ben).distance).toBeCloseTo(OWN.boatM, 0);
  }

  it.each([
    ["in her circle", FRIEND.boatM, false],
    ["outside it", 90, true],
  ])("%s: a phone aboard tells by its own GPS that she drags, and only then", (_, boatM, wakesLaptop) => {
    const friend = { ...FRIEND, boatM };
    watched(20);
    night(250, 20, friend);
    expect(isSounding(ada)).toBe(wakesLaptop);
    night(150, 20, friend);
    // Up to here ben's own GPS has been at 20 m, within the 30 m, so the friend's place is no drag
    // to him. At 80 m his own GPS says that she drags, and he sounds.
    expect(ben.alarms).not.toContain("drag: DRAGGING ANCHOR");
    night(30, 80, friend);
    expect(isSounding(ben)).toBe(true);
  });

  it("outside it, that may be her, dragged: a phone ashore wakes the crew as well", () => {
    // Said before `watched`, so that the phone's 700 m is not taken for the boat's place. Without
    // a GPS aboard to contradict it, the stranger at 60 m may be the boat herself.
    ben.command("aboard.tap", { aboard: false });
    watched(700);
    night(250, 700, { ...FRIEND, boatM: 60 });
    expect(each(isSounding)).toEqual([true, true]);
  });

  it("outside it: a phone ashore is left in peace where the laptop's own GPS has her in her circle", () => {
    ben.command("aboard.tap", { aboard: false });
    watched(700);
    night(400, 700, { ...FRIEND, boatM: 90 }, 20);
    expect([ada, ben].map(({ alarms }) => alarms)).toEqual([[NO_POSITION], [NO_POSITION]]);
  });

  it("outside it, and leaves past her: a phone ashore is left in peace where the laptop's own GPS has her in her circle", () => {
    ben.command("aboard.tap", { aboard: false });
    watched(700);
    night(300, 700, { ...FRIEND, boatM: -90 }, 20);
    // Passes right through the circle in 5 m steps of two seconds each, from 85 m on one side to
    // 195 m on the other. Being in the circle for a while must not make the friend pass for the
    // boat, or leaving it would count as a drag.
    for (let boatM = -85; boatM < 200; boatM += 5) night(2, 700, { ...FRIEND, boatM }, 20);
    expect(ben.alarms).not.toContain("drag: DRAGGING ANCHOR");
  });

  it("just outside it: a phone ashore is told no more of that once the laptop's own GPS has her in her circle", () => {
    ben.command("aboard.tap", { aboard: false });
    watched(700);
    night(120, 700, { ...FRIEND, boatM: 45 });
    expect(isSounding(ben)).toBe(true);
    night(60, 700, { ...FRIEND, boatM: 45 }, 20);
    // 45 m is outside the 30 m, so the phone sounded at first; the laptop's own 20 m then
    // overrules it.
    expect(ben.out.watchLine).toMatch(/^No position from Boat GPS/);
  });

  it.each([
    ["", false],
    [", as the laptop's own GPS tells too", true],
  ])("that was she, outside for a moment: a phone ashore hears that she is back in her circle%s", (_, hasOwn) => {
    ben.command("aboard.tap", { aboard: false });
    watched(700);
    // Hides the outer `lie`. With `hasOwn` the laptop's own GPS goes along with the boat's,
    // otherwise it is silent.
    const lie = (seconds: number, boatM: number) =>
      night(seconds, 700, { ...FRIEND, boatM }, hasOwn ? boatM : undefined);
    lie(200, 20);
    lie(40, 80);
    expect(isSounding(ben)).toBe(true);
    lie(300, 20);
    expect([isSounding(ben), Math.round(drag(ben).distance)]).toEqual([false, 20]);
    lie(30, 80);
    expect(isSounding(ben)).toBe(true);
  });

  it("in the evening, and her own gateway from another one in the morning: a phone ashore hears that she drags", () => {
    const back = { ...OWN, source: "nmea-udp://10.0.0.7:4000" };
    watched(20);
    night(400, 20, { ...FRIEND, boatM: -90 });
    ada.command("anchor.silence");
    // The phone is still aboard and agrees with the new address for five minutes before it goes
    // ashore. After that it has no view of the boat itself and must believe that address when it
    // says 80 m.
    night(300, 20, back);
    ben.command("aboard.tap", { aboard: false });
    night(60, 700, back);
    night(60, 700, { ...back, boatM: 80 });
    expect(each(isSounding)).toEqual([true, true]);
  });

  it("the phone drops the anchor anew meanwhile: from then on its own GPS still tells better than the next stranger", () => {
    watched(20);
    night(100, 20, FRIEND);
    ben.command("anchor.raise");
    // A new anchor while the friend is the one speaking. What was learned of the phone being
    // aboard must outlast it: the next stranger sits at 10 m, so the phone's own 80 m is what has
    // to wake ben.
    ben.command("anchor.drop", { ...ANCHOR, radius: 30, source: { kind: "boat" } });
    night(100, 20, OWN);
    night(100, 20, { ...FRIEND, source: "nmea-udp://10.0.0.11:4000" });
    night(30, 80, { ...FRIEND, source: "nmea-udp://10.0.0.11:4000" });
    expect(isSounding(ben)).toBe(true);
  });

  it("a phone ashore says that another GPS speaks, and hears of a drag once her own one is back", () => {
    ben.command("aboard.tap", { aboard: false });
    watched(700);
    night(300, 700, FRIEND);
    // The friend lies inside the circle at 10 m, so there is no drag to tell of, but the watch no
    // longer rests on the boat's own GPS.
    expect(ben.alarms).toEqual(["anchor-stall: ANCHOR WATCH: ANOTHER GPS"]);
    night(30, 700, { ...OWN, boatM: 60 });
    expect(isSounding(ben)).toBe(true);
  });
});

it("two accounts write to each other without a server", () => {
  const vesselId = "0b0a0000-0000-7000-8000-000000000001";
  const thread = `c:${vesselId}`;
  ada.command("crew.leave");
  ben.command("crew.leave");
  clock.pass(60 * SECOND);
  // No `crew.backend` is given in this test, so the message has the LAN alone to travel by. Both
  // sign in before the new crew starts, and the thread is named after its vessel.
  signIn(ada, ACCOUNTS.ada);
  signIn(ben, ACCOUNTS.ben);
  ada.command("crew.start", { vesselId, name: "Wild Duck" });
  ada.command("crew.invite");
  ben.command("crew.join", { code: viewOf(ada).pairing.code });
  clock.pass(2 * SECOND);
  ada.command("chat.send", { thread, body: "Fish is ready" });
  clock.pass(2 * SECOND);
  expect(ben.state?.chat).toMatchObject({
    batch: [{ thread, body: "Fish is ready", mine: false }],
    unread: { [thread]: 1 },
  });
  expect(ada.state?.chat).toMatchObject({ out: [{ state: "sent" }] });
});
