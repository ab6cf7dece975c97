/*
 * Runs real publishers against a simulated boat and server, with a clock that moves one second per
 * round. In a round the devices step in turn: a beat one sends is queued for the others, and a
 * request is served at once but its answer is handed over in that device's next step. The shared
 * waters hold the time, the boat's longitude, the lease holder and the log of saves that the tests
 * read. A page's wish has to be told to a device before it publishes.
 */
import { expect, it } from "vitest";
import { b64url, utf8 } from "../../../bytes.ts";
import type { InstrumentSnapshot } from "../../../nmea/reading.ts";
import type { CrewStepContext } from "../../context.ts";
import type { PublisherFacts } from "../../core/partContracts.ts";
import type { CoreInput } from "../../input.ts";
import type { HttpRequest } from "../../request.ts";
import { BoatPublisher } from "./boatPublisher.ts";
import type { PublishSpec } from "./publishPlan.ts";

const T0 = Date.parse("2026-05-01T12:00:00Z");
const [A, B] = ["aaaaaaaaaaaa", "bbbbbbbbbbbb"] as const;
const HOUR_MS = 3_600_000;
const SPEC: PublishSpec = { vessel: "v", account: "ann", crewId: "c", start: null, viewed: false };
/**
 * The sub is the same "ann" as in SPEC, because a wish for another account is not followed.
 */
const token = `.${b64url(utf8(JSON.stringify({ sub: "ann" })))}.`;

interface SaveArgs {
  readonly p_device: string;
  readonly p_publish: {
    readonly lon: number;
    readonly settled: boolean;
    readonly takeover: boolean;
    readonly track: unknown;
  } | null;
  readonly p_meta: { readonly crew: readonly { readonly device: string; readonly aboard: boolean }[] };
}

/** A boat's devices with their channel, and a server that gives one of them the lease. */
class MadeWaters {
  /**
   * Milliseconds since T0; wall time is T0 plus this, so both clocks move together.
   */
  m = 0;
  holder: string | null = null;
  lon = 10;
  readonly saves: { readonly at: number; readonly by: string; readonly args: SaveArgs }[] = [];
  readonly released: string[] = [];
  /** What the server answers instead. */
  answer: ((what: string) => Partial<CoreInput> | null) | null = null;
  readonly devices: MadePublisher[] = [];

  add(id: string, facts: Partial<PublisherFacts> = {}, kept = new Map<string, string>()): MadePublisher {
    const device = new MadePublisher(this, id, facts, kept);
    this.devices.push(device);
    return device;
  }

  /** A step of each device every second. */
  run(ms: number): void {
    // The clock moves before the devices step, so the first step happens at 1000 and not at 0.
    for (const endM = this.m + ms; this.m < endM; ) {
      this.m += 1000;
      for (const device of this.devices) device.step();
    }
  }

  serve(request: HttpRequest, by: string): CoreInput {
    // The last part of the address is the procedure's name, which decides the answer.
    const what = request.url.split("/").at(-1) ?? "";
    const args = JSON.parse(request.body ?? "") as SaveArgs;
    // A test's own answer returns before any bookkeeping, so a failed release neither frees the
    // lease nor appears in `released`.
    const other = this.answer?.(what);
    if (other) return { kind: "fetched", id: request.id, ...other };
    let body: unknown = null;
    if (what === "boat_live_save") {
      this.saves.push({ at: this.m, by, args });
      // As long as someone holds the lease, a save from another device moves it only with
      // `takeover`. A save without a place never does.
      if (args.p_publish && (this.holder === null || args.p_publish.takeover)) this.holder = by;
      body = { status: "ok", held: args.p_publish !== null && this.holder === by };
    } else if (what === "release_boat_lease") {
      this.released.push(by);
      if (this.holder === by) this.holder = null;
    } else {
      body = { at: T0 + this.m, requests: [], owner: null, start: null, revision: 1, viewed_until: null };
    }
    return { kind: "fetched", id: request.id, ok: true, status: 200, body: JSON.stringify(body) };
  }
}

class MadePublisher {
  readonly publisher = new BoatPublisher();
  readonly heard: unknown[] = [];
  /**
   * When requests were made, to count how often a device tries.
   */
  readonly asked: number[] = [];
  private readonly waters: MadeWaters;
  readonly id: string;
  facts: Partial<PublisherFacts>;
  private readonly kept: Map<string, string>;
  /**
   * One slot is enough, because the publisher keeps to one call at a time.
   */
  private answer: CoreInput | null = null;

  constructor(waters: MadeWaters, id: string, facts: Partial<PublisherFacts>, kept: Map<string, string>) {
    this.waters = waters;
    this.id = id;
    this.facts = facts;
    this.kept = kept;
  }

  tell(spec: PublishSpec | null, track?: unknown): void {
    this.publisher.command(this.context(), { type: "boat.publish", spec, ...(track !== undefined && { track }) });
  }

  step(): void {
    const { waters, id, answer } = this;
    // Emptied before the step, since a request made during the step puts the next answer here.
    this.answer = null;
    const time = T0 + waters.m;
    const instruments = { position: { lat: 50, lon: waters.lon, time } } as InstrumentSnapshot;
    const facts: PublisherFacts = {
      ...{ tracking: true, ashore: false, tagged: true, alone: false, aboard: [id], device: id },
      control: { vessel: "v", crewId: "c", consent: true, optedOut: [], devices: [{ id, name: "Ann", kind: "iPad" }] },
      session: { accessToken: token, refreshToken: "", expiresAt: T0 + 1000 * HOUR_MS },
      backend: { url: "https://backend.example", anonKey: "k" },
      ...{ online: true, joined: true, beats: this.heard.splice(0), own: null, instruments },
      ...this.facts,
    };
    const channels = {
      ...{ boatWant: () => {}, boatPresence: () => {}, liveWant: () => {}, liveSend: () => {} },
      boatSend: (_: CrewStepContext, beat: object) => {
        // Devices later in the list hear the beat in the same second, earlier ones in the next.
        // The clone keeps them from sharing an object.
        for (const other of waters.devices) if (other !== this) other.heard.push(structuredClone(beat));
        return true;
      },
    };
    this.publisher.step(this.context(), channels, facts, answer);
  }

  private context(): CrewStepContext {
    const { waters, kept } = this;
    return {
      ...{ t: T0 + waters.m, m: waters.m, now: () => T0 + waters.m, log: () => {}, rand: () => new Uint8Array() },
      ...{ crewFact: () => {}, crewNews: () => {} },
      kvGet: (key) => kept.get(key),
      // Null deletes the key, and the result is true either way, as for a store that never fails.
      kvPut: (key, value) => Boolean(value == null ? kept.delete(key) || true : kept.set(key, value)),
      request: (request) => {
        this.asked.push(waters.m);
        this.answer = waters.serve(request as HttpRequest, this.id);
      },
    };
  }
}

/**
 * Saves without a place are left out: a device that does not publish still reports its consent.
 */
const placed = ({ saves }: MadeWaters) => saves.filter(({ args }) => args.p_publish !== null);

it("saves a boat under way as she moves, and one at rest after three minutes and then every two hours", () => {
  const waters = new MadeWaters();
  waters.add(A).tell(SPEC, [[10, 50, T0]]);
  waters.run(60_000);
  expect(placed(waters)).toMatchObject([
    { by: A, args: { p_publish: { settled: false, takeover: false, track: [[10, 50, T0]] } } },
  ]);
  // 0.0015° are 107 m here.
  waters.lon = 10.0015;
  // The move is saved at 61 s, minute 1. She then lies still, so minute 4 brings the settled save,
  // and 124 and 244 follow two hours apart.
  waters.run(5 * HOUR_MS);
  const times = placed(waters).map(({ at, args }) => [Math.round(at / 60_000), args.p_publish?.settled]);
  expect(times).toEqual([
    [0, false],
    [1, false],
    [4, true],
    [124, true],
    [244, true],
  ]);
});

it("has one device of the boat publish, and another one within 90 seconds after it fell silent", () => {
  const waters = new MadeWaters();
  const [ann, ben] = [waters.add(A), waters.add(B)];
  for (const device of [ben, ann]) device.tell(SPEC);
  waters.run(60_000);
  waters.lon += 0.01;
  waters.run(60_000);
  // Saves of the first 30 seconds count as false, since the devices may not have heard each other
  // yet. After that a single name may remain, the holder's.
  expect(new Set(placed(waters).map(({ at, by }) => at > 30_000 && by))).toEqual(new Set([false, waters.holder]));
  const holder = waters.devices.find(({ id }) => id === waters.holder);
  if (!holder) throw new Error("nobody publishes");
  // Their pages learn for whom the boat's calls are.
  const publishing = () => waters.devices.filter(({ publisher }) => publisher.control.view(waters.m).publishes);
  expect(publishing()).toEqual([holder]);
  // The removed device neither steps nor sends any more, but the server still has it as holder, so
  // the other one must take over.
  waters.devices.splice(waters.devices.indexOf(holder), 1);
  waters.run(120_000);
  expect(waters.holder).toBe(waters.devices[0]?.id);
  expect(publishing()).toEqual(waters.devices);
});

it("stays with one device while dark screens hear the boat's GPS only now and then, each at another time", () => {
  const waters = new MadeWaters();
  const devices = [A, B].map((id) => waters.add(id, { instruments: {} }));
  for (const device of devices) device.tell(SPEC);
  for (let second = 0; second < 300; second += 1) {
    const position = { lat: 50, lon: 10, time: T0 + waters.m };
    // In a cycle of 25 seconds A hears the GPS at second 0 and B at 5; otherwise indexOf gives -1
    // and nobody does. An old fix stays in the facts and ages.
    const heard = devices[[0, 5].indexOf(second % 25)];
    if (heard) heard.facts = { instruments: { position } as InstrumentSnapshot };
    waters.run(1000);
  }
  // Two saves in five minutes, the first place and the one at rest, both from A: the lease did not
  // wander.
  expect(placed(waters).map(({ by }) => by)).toEqual([A, A]);
});

it("tells of a device without a GPS what that one says itself: that it is aboard", () => {
  const waters = new MadeWaters();
  const devices = [A, B].map((id) => ({ id, name: "", kind: "" }));
  const control = { vessel: "v", crewId: "c", consent: true, optedOut: [], devices };
  waters.add(A, { control }).tell(SPEC);
  waters.add(B, { control, instruments: {} }).tell(SPEC);
  waters.run(60_000);
  // A's own facts list just A as aboard, so the second true can come only from B's beat.
  const { crew } = placed(waters).at(-1)?.args.p_meta ?? {};
  expect(crew?.map(({ aboard }) => aboard)).toEqual([true, true]);
});

it("gives the lease back when the track ends, also one from before a restart, and waits where that fails at once", () => {
  const waters = new MadeWaters();
  const kept = new Map<string, string>();
  const before = waters.add(A, {}, kept);
  before.tell(SPEC);
  waters.run(10_000);
  expect(waters.holder).toBe(A);
  // The old publisher is gone and its successor shares nothing with it but the kept store.
  waters.devices.length = 0;
  const after = waters.add(A, { tracking: false }, kept);
  waters.answer = (what) => (what === "release_boat_lease" ? { ok: false, status: 0 } : null);
  waters.run(100_000);
  // A failed answer arrives one second after its call, so without a growing wait there could be
  // nearly 100 calls here.
  expect([waters.holder, after.asked.length < 10]).toEqual([A, true]);
  waters.answer = null;
  waters.run(60_000);
  expect([waters.holder, waters.released]).toEqual([null, [A]]);
});
