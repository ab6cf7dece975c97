/*
 * Lets three real controllers call each other over made connections, with fake timers moving
 * everything on. A call takes one of two paths here. Past the core, `send` hands each signal to
 * `deliver`, which passes it to the other controller; in a crew, the test itself plays the core by
 * giving views to `syncCoreCall` and reading from `told` what the page says back. The devices are
 * made anew before each test, and some tests replace one midway to stand for a page that was
 * opened again.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CallView } from "../../../src/watch/crew/crewView.ts";
import { MadeConnection, madeVoice } from "../../../test/made/madeConnection.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { CallController } from "./callController.ts";
import type { CallSignal } from "./callSignal.ts";
import type { CallNews } from "./callSnapshot.ts";

const [ADA, BEN, EVE] = ["aaaaaaaaaaaa", "bbbbbbbbbbbb", "eeeeeeeeeeee"] as const;
const CALL = `${ADA}-abcd1234-random12`;
const TOKEN = "boat-call-token-123456";

/** Devices that hear each other past the core; a boat's token reaches ben. */
class Device {
  readonly connections: MadeConnection[] = [];
  readonly news: CallNews[] = [];
  /**
   * Each entry is the name of what the core was told, followed by its arguments, such as
   * `["answer", CALL]`. The order is kept, and some tests depend on it.
   */
  readonly told: unknown[][] = [];
  readonly stop = vi.fn();
  /**
   * What `core.start` answers. While false, `startCall` goes on to a call that the page carries;
   * when true, it stops there and the call comes only with a view.
   */
  coreTakes = false;
  /**
   * This and `microphone` are looked up on the device at each use, so a test can replace them
   * after the controller was built.
   */
  iceServers = async (): Promise<RTCIceServer[]> => [];
  microphone: () => Promise<MediaStream> = async () => madeVoice(this.stop);
  readonly calls: CallController;

  readonly id: string;

  constructor(id: string) {
    this.id = id;
    const tell =
      (name: string) =>
      (...facts: unknown[]) =>
        void this.told.push([name, ...facts]);
    this.calls = new CallController({
      selfId: () => id,
      selfName: () => `skipper ${id[0]}`,
      nameOf: () => "",
      iceServers: () => this.iceServers(),
      microphone: () => this.microphone(),
      connect: () => {
        const made = new MadeConnection();
        this.connections.push(made);
        return made as unknown as RTCPeerConnection;
      },
      core: {
        ...{ answer: tell("answer"), decline: tell("decline"), hangup: tell("hangup"), media: tell("media") },
        mediaSeen: tell("seen"),
        // Not written to `told`, so a test that places a crew's call finds only what follows the
        // start.
        start: () => this.coreTakes,
      },
      audio: {
        ...{ speaker: null, held: false, start: () => {}, setSpeaker: () => {}, hold: () => {}, play: () => {} },
        ...{ drop: () => {}, stop: () => {} },
      },
      send: async (to, signal) => deliver(id, to, signal),
    });
    this.calls.onNews((news) => this.news.push(news));
  }

  get phase(): string {
    return this.calls.current.phase;
  }

  /** The others, by their state. */
  get others(): string[] {
    return this.calls.current.participants.filter(({ local }) => !local).map(({ state }) => state);
  }
}

let ada: Device;
let ben: Device;
let eve: Device;
let sent: CallSignal[];
/** How often a signal arrives. */
let copies: () => number;

/**
 * `sent` gets one entry for each sending, however many copies arrive. The receiver is looked up by
 * id among the present devices, so a page that replaced another under the same id gets what is
 * sent from then on.
 */
function deliver(from: string, to: string, signal: CallSignal): void {
  sent.push(signal);
  const device = [ada, ben, eve].find(({ id }) => id === (to === TOKEN ? BEN : to));
  for (let left = copies(); left > 0; left -= 1) {
    // Put off to a microtask, so that no signal is heard while its sender is still in the middle
    // of the step that sent it.
    queueMicrotask(() => device?.calls.handleMessage(from, { ...signal, from }));
  }
}

/**
 * One millisecond is enough for signals and promises that are under way, and too short for the
 * waits of a ring or a connection to run out.
 */
const settle = () => vi.advanceTimersByTimeAsync(1);

beforeEach(() => {
  // The clock is faked together with the timers, so `Date.now()` moves only as far as a test
  // advances it.
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  sent = [];
  copies = () => 1;
  [ada, ben, eve] = [new Device(ADA), new Device(BEN), new Device(EVE)];
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

async function talk(to: string = BEN): Promise<void> {
  await ada.calls.startCall([to]);
  await settle();
  await ben.calls.answer();
  await settle();
}

// While it rings, the one who is called has made no connection yet. After the end both sides must
// have closed theirs and stopped the microphone, not only the one who hung up.
test.each([
  ["a member", BEN],
  ["a boat's token", TOKEN],
])("a call to %s is rung, answered and ended past the core", async (_, to) => {
  await ada.calls.startCall([to]);
  await settle();
  expect([ada.phase, ben.phase, ben.connections.length]).toEqual(["calling", "ringing", 0]);
  expect(ben.news[0]).toMatchObject({ type: "ringing", fromId: ADA, fromName: "skipper a" });
  await ben.calls.answer();
  await settle();
  expect([ada.phase, ben.phase, ada.others, ben.others]).toEqual(["in-call", "in-call", ["connected"], ["connected"]]);
  ben.calls.hangup();
  await settle();
  for (const device of [ada, ben]) {
    expect(device.calls.current).toMatchObject({ phase: "ended", endedReason: "hangup" });
    expect(device.connections.map(({ connectionState }) => connectionState)).toEqual(["closed"]);
    expect(device.stop).toHaveBeenCalled();
  }
});

test("a boat whose page opens while it rings is rung, and a page that goes leaves nobody waiting", async () => {
  await ada.calls.startCall([TOKEN]);
  await settle();
  ben.calls.leavePage();
  expect(ben.phase).toBe("ringing");
  // The new page knows nothing of the call. It can ring only because the caller sends its offer
  // again within the next five seconds.
  ben = new Device(BEN);
  await vi.advanceTimersByTimeAsync(5000);
  expect(ben.phase).toBe("ringing");
  await ben.calls.answer();
  await settle();
  expect(ada.phase).toBe("in-call");
  // Once somebody has answered, the offers must stop: twenty seconds later the count is still the
  // same.
  const offers = sent.length;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(sent).toHaveLength(offers);
  ben.calls.leavePage();
  await settle();
  expect(ada.calls.current).toMatchObject({ phase: "ended", endedReason: "hangup" });
});

test("nobody gets into a call unasked, whoever they say they are", async () => {
  await talk();
  const offer = sent.find(({ t }) => t === "call-offer") as CallSignal;
  // The same call and the same sender, but another `pcid`. It must not open a second connection:
  // it only shows up in `asking`, and refusing it leaves the running call as it was.
  const forged = { ...offer, pcid: `${(offer as { pcid: string }).pcid}x` } as CallSignal;
  ben.calls.handleMessage(ADA, forged);
  await settle();
  expect(ben.connections).toHaveLength(1);
  expect(ben.calls.current.asking).toMatchObject({ name: "skipper a" });
  ben.calls.notNow();
  await settle();
  expect(ben.calls.current.asking).toBeNull();
  expect(sent.at(-1)).toMatchObject({ t: "call-hangup", reason: "decline" });
  expect([ada.phase, ben.phase]).toEqual(["in-call", "in-call"]);
});

test("whoever calls a device that talks hears that it is busy", async () => {
  await talk();
  await eve.calls.startCall([BEN]);
  await settle();
  expect(eve.calls.current).toMatchObject({ phase: "ended", endedReason: "busy" });
  expect([ada.phase, ben.phase]).toEqual(["in-call", "in-call"]);
});

// The ends are functions because `ben` is not made until `beforeEach` has run. The 48 seconds go
// past the 45 that a ring may last in the last test below.
test.each([
  ["nobody answers", () => vi.advanceTimersByTimeAsync(48_000), "no-answer"],
  ["it is declined", async () => ben.calls.decline(), "decline"],
])("the caller learns that %s", async (_, end, reason) => {
  await ada.calls.startCall([BEN]);
  await settle();
  await end();
  await settle();
  expect(ada.calls.current).toMatchObject({ phase: "ended", endedReason: reason });
  expect(ben.phase).toBe("ended");
});

test.each([
  ["past the core", () => ben.calls.presentIncoming({ callId: CALL, fromDevice: ADA, name: "Ada" })],
  ["in the crew", () => ben.calls.syncCoreCall(view({}))],
])("an answered call %s whose caller is gone ends by itself, and frees the microphone", async (_, ring) => {
  ring();
  await ben.calls.answer();
  // Only in the crew has the answer told the core anything, and only there does an answered view
  // have to follow. Past the core `told` is still empty.
  if (ben.told.length > 0) ben.calls.syncCoreCall(view({ phase: "answered", startedAt: 5 }));
  await vi.advanceTimersByTimeAsync(48_000);
  expect(ben.calls.current).toMatchObject({ phase: "ended", endedReason: "failed" });
});

test("who answered and is given up before a voice came has not missed the call: it did not go through", async () => {
  ben.calls.presentIncoming({ callId: CALL, fromDevice: ADA, name: "Ada" });
  await ben.calls.answer();
  // The reason passed by default is "hangup", but since `ben` had answered and no voice had come,
  // the call ends as "failed".
  ben.calls.endQuietly(CALL);
  expect(ben.calls.current.endedReason).toBe("failed");
});

test("without a microphone the call ends, and says so", async () => {
  ada.microphone = () => Promise.reject(new Error("NotAllowedError"));
  expect(await ada.calls.startCall([BEN])).toBe(false);
  expect(ada.calls.current).toMatchObject({ phase: "ended", endedReason: "no-microphone" });
});

test("the caller is not told to mend a microphone that the other one lacks, but that the call failed", async () => {
  ben.microphone = () => Promise.reject(new Error("NotFoundError"));
  await talk();
  expect([ada, ben].map(({ calls }) => calls.current.endedReason)).toEqual(["failed", "no-microphone"]);
  // In a crew the page says why before its core hangs up, and the caller's core may tell both together.
  const sdp = { type: "offer", sdp: "v=0" };
  const offer = { t: "call-offer", v: 1, pcid: `${CALL}.${ADA}.12345678`, members: [ADA, BEN], sdp };
  // A second page with the id of `ben`, whose call goes through the core. What it says lands in
  // `told` and does not pass through `deliver`.
  const crewmate = new Device(BEN);
  crewmate.microphone = ben.microphone;
  crewmate.calls.syncCoreCall(view({}));
  await crewmate.calls.answer();
  crewmate.calls.syncCoreCall(view({ phase: "answered", startedAt: 5, media: [{ id: "1", from: ADA, media: offer }] }));
  await settle();
  const media = { t: "call-hangup", v: 1, reason: "failed" };
  // The reason has to go out before the hangup.
  expect(crewmate.told.slice(-2)).toMatchObject([
    ["media", CALL, ADA, media],
    ["hangup", CALL],
  ]);
  eve.calls.syncCoreCall(view({}));
  // The core says "hangup" and the signal in the same view says "failed". The signal's reason must
  // win, or the caller would see an ordinary end.
  eve.calls.syncCoreCall(view({ phase: "ended", endedReason: "hangup", media: [{ id: "1", from: ADA, media }] }));
  expect(eve.calls.current.endedReason).toBe("failed");
});

test("a microphone that opens after the end is closed at once", async () => {
  // Opened beforehand, so that the stream given later reports its closing to `ada.stop`. The call
  // ends while the microphone is still being asked for, and only then does the stream arrive.
  const opened = await ada.microphone();
  let open = (_: MediaStream) => {};
  ada.microphone = () =>
    new Promise((resolve) => {
      open = resolve;
    });
  const started = ada.calls.startCall([BEN]);
  await settle();
  ada.calls.hangup();
  open(opened);
  expect(await started).toBe(false);
  expect(ada.stop).toHaveBeenCalled();
});

test("seven are too many, and a call to oneself is none", async () => {
  expect(await ada.calls.startCall([ADA])).toBe(false);
  expect(ada.phase).toBe("idle");
  // Six others and the caller make seven. The call ends with its reason before any signal is sent,
  // whereas a call to oneself leaves no target and makes no call at all.
  const others = ["1", "2", "3", "4", "5", "6"].map((digit) => digit.repeat(12));
  expect(await ada.calls.startCall(others)).toBe(false);
  expect([ada.calls.current.endedReason, sent]).toEqual(["too-many-participants", []]);
});

/**
 * A crew's call from `ADA` that rings at `BEN`, unless `changes` says otherwise. They replace
 * whole fields, so a test that wants one more peer has to repeat the first. The tables further up
 * use it only inside functions, which run after it is defined.
 */
const view = (changes: Partial<CallView>): CallView => ({
  ...{ id: CALL, phase: "ringing", role: "callee", from: ADA, fromName: "Ada", members: [ADA, BEN] },
  ...{ peers: [{ id: ADA, name: "Ada", state: "ringing" }], startedAt: null, endedReason: null, updateRequired: null },
  ...{ media: [], makeOffer: false },
  ...changes,
});

test("the crew's call follows the core: it rings, is answered there, and each signal is taken once", async () => {
  ben.calls.syncCoreCall(view({}));
  expect(ben.news).toMatchObject([{ type: "ringing", fromName: "Ada" }]);
  await ben.calls.answer();
  expect(ben.told).toEqual([["answer", CALL]]);
  const sdp = { type: "offer", sdp: "v=0" };
  const media = { t: "call-offer", v: 1, pcid: `${CALL}.${ADA}.12345678`, members: [ADA, BEN], sdp };
  const answered = view({ phase: "answered", startedAt: 5, media: [{ id: "1", from: ADA, media }] });
  ben.calls.syncCoreCall(answered);
  // The same state in a new object, as after another change in the crew. Signal "1" is in it
  // again, but must be neither taken nor reported as seen a second time.
  ben.calls.syncCoreCall({ ...answered });
  await settle();
  expect(ben.phase).toBe("in-call");
  expect(ben.told.filter(([name]) => name === "seen")).toEqual([["seen", ["1"]]]);
  // An offer for the same call that comes past the core, with another `pcid`. It gets no answer:
  // the only one told is that to the core's own signal.
  ben.calls.handleMessage(ADA, { ...media, cid: CALL, pcid: `${CALL}.${ADA}.87654321` } as CallSignal);
  await settle();
  expect(ben.told.filter(([name]) => name === "media")).toMatchObject([["media", CALL, ADA, { t: "call-answer" }]]);
  const closed = new Device(BEN);
  closed.calls.syncCoreCall(view({}));
  // Leaving while it still rings tells the core nothing, so the ring goes on elsewhere. Once the
  // call is answered, leaving hangs it up.
  closed.calls.leavePage();
  expect([closed.phase, closed.told]).toEqual(["ringing", []]);
  closed.calls.syncCoreCall(view({ phase: "answered", startedAt: 5 }));
  closed.calls.leavePage();
  expect(closed.told.at(-1)).toEqual(["hangup", CALL]);
  ben.calls.syncCoreCall(view({ phase: "ended", endedReason: "unreachable" }));
  // It stays in sight until the user has seen why.
  ben.calls.syncCoreCall(null);
  expect(ben.calls.current).toMatchObject({ phase: "ended", endedReason: "unreachable" });
});

test("a call that was answered on the person's other device was not declined", () => {
  ben.calls.syncCoreCall(view({}));
  // This page did not decline, so a "decline" from the core means that the ring was dealt with
  // elsewhere, and it is shown as "taken".
  ben.calls.syncCoreCall(view({ phase: "ended", endedReason: "decline" }));
  expect(ben.calls.current).toMatchObject({ phase: "ended", endedReason: "taken" });
});

test("aboard without internet the voices are there at once: the ring has waited for the servers' answer", async () => {
  // The servers never answer. The three seconds of ringing count towards the wait for them, so one
  // millisecond after the offer the call is on; a wait that began with the answer would still be
  // running.
  ben.iceServers = () => new Promise(() => {});
  ben.calls.syncCoreCall(view({}));
  await vi.advanceTimersByTimeAsync(3000);
  await ben.calls.answer();
  const offer = { t: "call-offer", v: 1, pcid: `${CALL}.${ADA}.12345678`, members: [ADA, BEN] };
  const media = { ...offer, sdp: { type: "offer", sdp: "v=0" } };
  ben.calls.syncCoreCall(view({ phase: "answered", startedAt: 5, media: [{ id: "1", from: ADA, media }] }));
  await settle();
  expect(ben.phase).toBe("in-call");
});

test("who talks past the core takes no call of the crew, and the caller need not wait", async () => {
  await talk();
  ben.calls.syncCoreCall(view({}));
  // The second view of the same call must not decline again. The first one has put its id among
  // the calls that are over.
  ben.calls.syncCoreCall(view({ fromName: "Ada once more" }));
  expect([ben.phase, ben.told]).toEqual(["in-call", [["decline", CALL]]]);
});

test("who declined the crew's call is listed as gone, also once their device is not heard any more", () => {
  const members = [ADA, BEN, EVE];
  // A call of three, seen by one of the two who are called: the caller comes first in `peers`,
  // then the `other` with the given state.
  const rings = (other: string, state: "invited" | "failed" = "invited") =>
    view({ members, peers: [...view({}).peers, { id: other, name: "", state }] });
  ben.calls.syncCoreCall(rings(EVE));
  ben.calls.decline();
  const media = { t: "call-hangup", reason: "decline" };
  // The other one who is called learns of it by a signal, which is told before the decline itself.
  expect(ben.told).toMatchObject([
    ["media", CALL, EVE, media],
    ["decline", CALL],
  ]);
  eve.calls.syncCoreCall(rings(BEN));
  eve.calls.syncCoreCall({ ...rings(BEN), media: [{ id: "1", from: BEN, media: ben.told[0]?.[3] as typeof media }] });
  // The core's later "failed" must not overwrite "left", which `eve` knows from the signal that
  // `ben` sent.
  eve.calls.syncCoreCall(rings(BEN, "failed"));
  expect([eve.phase, eve.others]).toEqual(["ringing", ["ringing", "left"]]);
});

test("in a crew's call nobody stays listed as being called who never comes", async () => {
  const members = [ADA, BEN, EVE];
  const peers = [
    { id: ADA, name: "Ada", state: "answered" },
    { id: BEN, name: "Ben", state: "invited" },
  ] as const;
  const answered = view({ members, peers, phase: "answered", startedAt: 5 });
  const offer = { t: "call-offer", v: 1, pcid: `${CALL}.${ADA}.12345678`, members, sdp: { type: "offer", sdp: "v=0" } };
  const hangup = { t: "call-hangup", v: 1, reason: "failed", pcid: `${CALL}.${BEN}.12345678` };
  const offered = { id: "1", from: ADA, media: offer };
  // In the first turn nothing is heard of `ben`, who is given up within 70 seconds. In the second
  // his hangup comes along with the offer and counts at once. Either way the talk with `ada` goes
  // on.
  for (const [state, waitMs, media] of [
    ["no-answer", 70_000, [offered]],
    ["failed", 1, [offered, { id: "2", from: BEN, media: hangup }]],
  ] as const) {
    eve = new Device(EVE);
    eve.calls.syncCoreCall(view({ members }));
    await eve.calls.answer();
    eve.calls.syncCoreCall({ ...answered, media });
    await vi.advanceTimersByTimeAsync(waitMs);
    expect([eve.phase, eve.others]).toEqual(["in-call", ["connected", state]]);
  }
});

test("an offer that comes together with the end of the crew's call opens no microphone", async () => {
  const members = [ADA, BEN, EVE];
  const sdp = { type: "offer", sdp: "v=0" };
  const media = [
    { id: "1", from: ADA, media: { t: "call-hangup", v: 1, reason: "failed" } },
    { id: "2", from: BEN, media: { t: "call-offer", v: 1, pcid: `${CALL}.${BEN}.12345678`, members, sdp } },
  ];
  // The spy works after the controller was built, because the device looks up `microphone` at each
  // use. That it is never called also shows that answering a crew's call does not open the
  // microphone by itself.
  const microphone = vi.spyOn(eve, "microphone");
  eve.calls.syncCoreCall(view({ members }));
  await eve.calls.answer();
  eve.calls.syncCoreCall(view({ members, phase: "answered", startedAt: 5, media }));
  await settle();
  expect(eve.calls.current.endedReason).toBe("failed");
  expect(microphone).not.toHaveBeenCalled();
});

test("who placed the crew's call offers once somebody answered", async () => {
  ada.coreTakes = true;
  expect(await ada.calls.startCall([BEN])).toBe(true);
  const peers = [{ id: BEN, name: "Ben", state: "answered" }] as const;
  const answered = view({ role: "caller", phase: "answered", makeOffer: true, peers });
  ada.calls.syncCoreCall(answered);
  // The second view still asks for an offer, but only one may go out.
  ada.calls.syncCoreCall({ ...answered });
  await settle();
  expect(ada.told).toMatchObject([["media", CALL, BEN, { t: "call-offer", members: [ADA, BEN] }]]);
});

test("through lost and doubled signals no ring outlives its time, and no microphone stays open after an end", async () => {
  for (let seed = 1; seed <= 20; seed += 1) {
    const random = new SeededRandom(seed);
    const pick = <T>(list: readonly T[]) => list[Math.floor(random.next() * list.length)] as T;
    // One signal in eight is lost, one in eight comes twice, and the other six arrive once.
    copies = () => pick([0, 1, 1, 1, 1, 1, 1, 2]);
    const devices = [new Device(ADA), new Device(BEN), new Device(EVE)] as const;
    // `deliver` finds receivers through these three variables, so they must point to the devices
    // of this seed.
    [ada, ben, eve] = devices;
    const opened = new Map(devices.map(({ id }) => [id, 0]));
    const rangSince = new Map<string, number>();
    for (const device of devices) {
      device.microphone = async () => {
        opened.set(device.id, (opened.get(device.id) ?? 0) + 1);
        return madeVoice(device.stop);
      };
    }
    for (let round = 0; round < 80; round += 1) {
      const { calls } = pick(devices);
      const act = pick(["call", "call", "answer", "answer", "decline", "hangup", "letIn", "notNow"] as const);
      // The one called may be the caller too, or a call may be on already. Both are meant to
      // happen among the random steps.
      if (act === "call") void calls.startCall([pick([ADA, BEN, EVE])]);
      else void calls[act]();
      await vi.advanceTimersByTimeAsync(1 + random.next() * 20_000);
      for (const { id, phase, stop, calls: own } of devices) {
        // Names the seed and round in a failure, so that the same run can be repeated.
        const where = `seed ${seed}, round ${round}, ${id}`;
        // With no call active, as many microphones must have been closed as were opened.
        if (!own.isActive) expect(stop.mock.calls.length, where).toBe(opened.get(id));
        const ring = phase === "ringing" ? own.current.callId : null;
        if (ring === null) continue;
        // Kept for each device and call from the first round that finds it ringing. Seen at 10 s
        // and still there at 50 s makes 40 s, which is allowed; at 56 s it is not.
        const since = rangSince.get(`${id} ${ring}`) ?? Date.now();
        rangSince.set(`${id} ${ring}`, since);
        expect(Date.now() - since, where).toBeLessThanOrEqual(45_000);
      }
    }
  }
});
