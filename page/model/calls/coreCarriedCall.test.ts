/*
 * Plays a crew of three devices against each other, each with a real `CallController` on top of
 * the call operations of a real link. A step ticks a device's link and hands its view to the
 * controller when it changed, and what the controller asks of the core comes back to that link.
 * What a link sends goes through `say`, which loses some of it and delivers the rest late to the
 * other device's link. Random acts of the users come from a seeded generator and time from a faked
 * clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { callFolder } from "../../../src/watch/crew/link/calls/callFolder.ts";
import type { Link } from "../../../src/watch/crew/link/linkState.ts";
import { MadeConnection, madeVoice } from "../../../test/made/madeConnection.ts";
import { madeCrewDoc, wrote } from "../../../test/made/madeCrewDoc.ts";
import { MadeStep, madeLink } from "../../../test/made/madeLink.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { CallController } from "./callController.ts";

const CREW: [string, ...string[]] = ["aaaaaaaaaaaa", "bbbbbbbbbbbb", "eeeeeeeeeeee"];
const DOC = CREW.reduce((doc, id, i) => wrote(doc, id, { caps: ["call-core"] }, 9 + i), madeCrewDoc(...CREW));
const STEP_MS = 200;

/** A page with the watch core that carries its calls. */
class Device {
  readonly calls: CallController;
  readonly link: Link;
  readonly c = new MadeStep();
  openMicrophones = 0;
  hasMicrophone = true;
  private told: unknown = null;

  constructor(id: string, say: (to: string, from: string, envelope: object) => void) {
    // Field initializers have run by now, so `coreOf` can already read `this.c`.
    const { link, c } = this.coreOf(id, say);
    this.link = link;
    // The link runs only after the controller's present synchronous code is through, so its state
    // never changes under a controller method that is halfway. `start` below cannot wait like
    // this, because its answer is needed at once.
    const command = (run: (id: string) => void) => (call: string) => queueMicrotask(() => run(call));
    this.calls = new CallController({
      ...{ selfId: () => id, selfName: () => "", nameOf: () => "", iceServers: async () => [], send: async () => {} },
      microphone: async () => {
        if (!this.hasMicrophone) throw new Error("NotFoundError");
        // Up for each voice handed out, down in the callback given to `madeVoice`: the count is
        // back at 0 only when each one was given back.
        this.openMicrophones += 1;
        return madeVoice(() => {
          this.openMicrophones -= 1;
        });
      },
      connect: () => new MadeConnection() as unknown as RTCPeerConnection,
      core: {
        start(members) {
          // The same rule as in `coreCalls`: a call that has ended does not stand in the way of a
          // new one.
          if (link.callView() && link.callView()?.phase !== "ended") return false;
          link.callStart(c, members);
          return true;
        },
        answer: command((call) => link.callAnswer(c, call)),
        decline: command((call) => link.callDecline(c, call)),
        hangup: command((call) => link.callHangup(c, call)),
        media: (call, to, media) => queueMicrotask(() => link.callMedia(c, call, to, media)),
        mediaSeen: (ids) => queueMicrotask(() => link.callMediaSeen(ids)),
      },
      audio: {
        ...{ speaker: null, held: false, start: () => {}, setSpeaker: () => {}, hold: () => {}, play: () => {} },
        ...{ drop: () => {}, stop: () => {} },
      },
    });
  }

  private coreOf(id: string, say: (to: string, from: string, envelope: object) => void) {
    const { c } = this;
    c.rand(CREW.indexOf(id));
    const { link } = madeLink({
      ...{ vault: { selfId: id, self: { name: "" } } as never, replica: { doc: DOC } as never, onGrid: () => false },
      transport: { reached: () => {}, link: () => ({ path: null, quietMs: 0, live: true }) } as never,
      send: (_, __, body, how) => {
        // Copied at sending, because it arrives later: neither side may see what the other changes
        // in the object meanwhile. Without `only` the receiver is an empty id, which no device
        // has, so nothing arrives.
        say(how?.only ?? "", id, structuredClone((body as { c: object }).c));
        // Also for what `say` then loses, so the link gets no hint of the loss.
        return true;
      },
    });
    // `Object.assign` changes `link` itself, so whoever holds it already gets the call operations
    // too.
    return { link: Object.assign(link, callFolder(link).ops), c };
  }

  step(): void {
    this.link.callTick(this.c.pass(STEP_MS));
    const view = this.link.callView();
    // Compared by identity, after the tick that may have changed it: a view that stays the same
    // object is told once, and a first view of null is not told.
    if (view !== this.told) this.calls.syncCoreCall(view);
    this.told = view;
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("in a crew that loses messages nobody waits for ever, and no microphone stays open after an end", async () => {
  for (let seed = 1; seed <= 15; seed += 1) {
    const random = new SeededRandom(seed);
    const devices = new Map<string, Device>();
    const say = (to: string, from: string, envelope: object) => {
      const device = devices.get(to);
      const arrive = () => device?.link.callFrame(device.c, from, envelope);
      // About one in ten is lost. The delays also change the order: what was sent at 0 ms with a
      // delay of 300 arrives after what was sent at 200 ms with a delay of 20.
      if (!random.chance(0.1)) setTimeout(arrive, random.between(20, 300));
    };
    for (const id of CREW) devices.set(id, new Device(id, say));
    const all = [...devices.values()] as [Device, ...Device[]];
    const since = new Map<Device, { readonly state: string; readonly atMs: number }>();
    for (let round = 0; round < 60; round += 1) {
      const device = random.pick(all);
      // The repeats are weights: of seven draws two call, three answer, one declines and one hangs
      // up, so that enough calls get through to be answered.
      const act = random.pick<"call" | "answer" | "decline" | "hangup">([
        ...(["call", "call", "answer", "answer", "answer", "decline", "hangup"] as const),
      ]);
      device.hasMicrophone = random.chance(0.9);
      // Not awaited: the clock moves only in the loop below, so waiting here for something that
      // needs a timer would never end. The ids may include the device's own.
      if (act === "call") void device.calls.startCall(random.chance(0.5) ? CREW : [random.pick(CREW)]);
      else void device.calls[act]();
      // From one step to a hundred, thus 0.2 to 20 seconds until the next act.
      for (let left = random.pick([1, 5, 15, 100]); left > 0; left -= 1) {
        for (const one of all) one.step();
        await vi.advanceTimersByTimeAsync(STEP_MS);
      }
      for (const one of all) {
        const { phase, callId } = one.calls.current;
        const where = `seed ${seed}, round ${round}: ${phase}`;
        if (!one.calls.isActive) expect(one.openMicrophones, where).toBe(0);
        // With the call's id in it, a new call in the same phase starts its time anew.
        const state = `${phase} ${callId}`;
        const before = since.get(one);
        if (before?.state !== state) since.set(one, { state, atMs: Date.now() });
        else if (one.calls.isActive && phase !== "in-call")
          expect(Date.now() - before.atMs, where).toBeLessThan(95_000);
      }
    }
  }
});
