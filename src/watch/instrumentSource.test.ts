/*
 * Feeds an InstrumentSource sentences, NMEA 2000 frames, Signal K deltas, snapshots, AIS reports
 * and odd values, and checks what this device shows, shares, logs, saves and asks for. `Boat`
 * stands in for the core: it stamps an input, steps the clock, then lets the source ingest it and
 * step. Monotonic time is the `m` that a test passes, while the wall clock can be moved apart from
 * it through `wallMs`. Most tests use the boat made afresh before each of them, and those about
 * restarts build a second one from saved state.
 */
import { pgnToActisenseN2KAsciiFormat, pgnToPCDIN, pgnToYdgwRawFormat } from "@canboat/canboatjs";
import { beforeEach, describe, expect, it } from "vitest";
import type { MemberInstrumentsView } from "../crew/crewInstrumentStore.ts";
import type { AisObservation } from "../data/ais/aisTarget.ts";
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import { nmeaChecksum } from "../nmea/sentences/checksum.ts";
import { ObservationClock } from "../time/observationClock.ts";
import { create } from "./core/idleWatchCore.ts";
import type { CoreInput } from "./input.ts";
import { type CrewRelayView, InstrumentSource } from "./instrumentSource.ts";
import type { CoreLogRow, CoreRequest } from "./request.ts";

/**
 * Noon UTC on 1 June 2026, as months count from 0. The date 010626 in `rmc` and the dates in the
 * NMEA 2000 messages must agree with it.
 */
const T0 = Date.UTC(2026, 5, 1, 12);
const TOKEN = "s3cret-t0ken";
const LINK = { url: "ws://10.0.0.5:3000/signalk/v1/stream", token: TOKEN, selfContext: null };
/** A class B vessel, MMSI 338087471, as a receiver sent it. */
const AIVDM = "!AIVDM,1,1,,A,B52K>;h00Fc>jpUlNV@ikwpUoP06,0*4C";

/** A core that has nothing but instruments. Times are milliseconds since its start. */
class Boat {
  readonly clock = new ObservationClock();
  source: InstrumentSource;
  crew: CrewRelayView | null = null;
  requests: CoreRequest[] = [];
  readonly logs: CoreLogRow[] = [];
  /** What the wall clock was moved by. */
  wallMs = T0;
  instruments: InstrumentSnapshot = {};

  constructor(saved?: unknown) {
    this.source = new InstrumentSource(this.clock, saved);
  }

  /** One step of the core. Answers what the crew link would be given. */
  feed(m: number, input: CoreInput): CoreInput {
    // The wall time is an offset plus `m`, so changing `wallMs` makes the wall clock jump while
    // the monotonic clock runs on evenly.
    const stamped = { ...input, t: this.wallMs + m, m };
    // The order matters: the clock must know this step's times before readings are dated, and the
    // input must be ingested before the step that works out the snapshot. Requests pile up in one
    // array over all steps.
    this.clock.step(stamped);
    const shared = this.source.ingest(stamped, this.requests);
    const crew = this.crew && this.source.consumerCrew(this.crew);
    this.instruments = this.source.step(stamped, crew, this.logs).snapshot;
    return shared;
  }

  /**
   * Sends the sentences as one batch, each received at this step's wall time over the same
   * connection, "tcp".
   */
  lines(m: number, ...sentences: readonly string[]): CoreInput {
    const lines = sentences.map((sentence) => ({ sentence, time: this.wallMs + m, source: "tcp" }));
    return this.feed(m, { kind: "nmea-batch", lines });
  }

  command(m: number, type: string, fields: object): CoreInput {
    return this.feed(m, { kind: "command", cmd: { type, ...fields } });
  }

  /**
   * Wraps path and value pairs in one Signal K delta for the boat herself, dated by the boat's
   * wall clock and so wrong whenever that clock is.
   */
  delta(m: number, values: Readonly<Record<string, unknown>>): CoreInput {
    const list = Object.entries(values).map(([path, value]) => ({ path, value }));
    const timestamp = new Date(this.wallMs + m).toISOString();
    const data = JSON.stringify({ context: "vessels.self", updates: [{ $source: "n2k.1", timestamp, values: list }] });
    return this.feed(m, { kind: "socket", id: "boat-signalk", event: "message", data });
  }

  due(m: number): number | null {
    return this.source.due({ t: this.wallMs + m, m });
  }
}

/**
 * The time of day as sentences write it: `utc(0)` is "120000". It counts from T0 and not from
 * `wallMs`, so receivers tell the right time even where a test puts the computer's clock wrong.
 */
const utc = (m: number) => new Date(T0 + m).toISOString().slice(11, 19).replaceAll(":", "");
/**
 * Completes a sentence with its `$` and checksum. The checksum is padded to two hex digits, so 5
 * is written as "05".
 */
const $ = (body: string) => `$${body}*${nmeaChecksum(body).toString(16).padStart(2, "0")}`;
/**
 * A fix at 50° N, 1° W with a course of 90° true; the default speed is 3 knots.
 */
const rmc = (m: number, speedKt = 3) => $(`GPRMC,${utc(m)},A,5000.0000,N,00100.0000,W,${speedKt},90.0,010626,,,A`);

let boat: Boat;
beforeEach(() => {
  boat = new Boat();
});

describe("readings reach every consumer", () => {
  it("out of sentences", () => {
    boat.lines(
      0,
      rmc(0),
      $("HEHDT,85.0,T"),
      $("SDDPT,4.2,0.5"),
      $("WIMWV,45.0,R,10.0,N,A"),
      $("YXMTW,17.5,C"),
      "nonsense",
    );
    expect(boat.instruments).toMatchObject({
      position: { lat: 50, lon: -1, deviceId: "@local" },
      motion: { cogTrueDeg: 90 },
      heading: { trueDeg: 85 },
      depth: { depthBelowTransducerM: 4.2 },
      apparentWind: { angleDeg: 45 },
      waterTemperature: { celsius: 17.5 },
    });
  });

  const depth = { pgn: 128267, prio: 3, src: 5, dst: 255, fields: { SID: 1, Depth: 12.34, Offset: 0 } };
  const fix = {
    ...{ pgn: 129029, prio: 3, src: 5, dst: 255 },
    fields: {
      ...{ SID: 1, Date: "2026.06.01", Time: "12:00:00", Latitude: 50.5, Longitude: -1.25, Altitude: 0 },
      ...{ "GNSS type": "GPS", Method: "GNSS fix", Integrity: "No integrity checking", "Number of SVs": 9 },
      ...{ HDOP: 0.9, PDOP: 1.2, "Geoidal Separation": 0, "Reference Stations": 0 },
    },
  };
  // The encoder may answer one frame or a list of them, and wrapping and flattening makes both a
  // list. Each frame then gets a receive time and the `R` direction mark in front.
  const raw = (message: object) =>
    [pgnToYdgwRawFormat(message as never)].flat().map((line) => `12:00:00.000 R ${line}`);
  it.each([
    ["a gateway's raw frames", [...raw(depth), ...raw(fix)]],
    ["a gateway's ASCII lines", [depth, fix].map((message) => `A120000.000 ${ascii(message)}`)],
    ["frames wrapped in sentences", [depth, fix].map((message) => String(pgnToPCDIN(message as never)))],
  ])("out of %s", (_, lines) => {
    boat.lines(0, ...lines);
    expect(boat.instruments.depth?.depthBelowTransducerM).toBeCloseTo(12.34, 6);
    expect(boat.instruments.position).toMatchObject({ talker: "N2" });
    expect(boat.instruments.position?.lat).toBeCloseTo(50.5, 6);
  });

  // The system time says 06:00 while the wall clock says 12:00, which makes -6 hours. It counts
  // only from address 5, which also sends the positions; the same message from address 6 teaches
  // the clock nothing.
  it.each([
    ["the GPS", 5, -6],
    ["a device without a fix", 6, null],
  ])("the hour out of the system time of %s, where no position tells it", (_, src, aheadH) => {
    const time = { SID: 1, Source: "GPS", Date: "2026.06.01", Time: "06:00:00" };
    const place = { Latitude: 50.5, Longitude: -1.25 };
    const say = (pgn: number, from: number, fields: object) => raw({ pgn, prio: 3, src: from, dst: 255, fields });
    for (let m = 0; m < 5000; m += 1000) boat.lines(m, ...say(129025, 5, place), ...say(126992, src, time));
    const { aheadMs } = boat.clock.receivers;
    // The `&&` lets null through, so that "not known" is not rounded to 0 hours.
    expect(aheadMs && Math.round(aheadMs / 3_600_000)).toBe(aheadH);
  });

  it("out of binary chunks, a packet never joining two streams", () => {
    // The depth is in centimetres, low byte first: 210 + 4 * 256 = 1234, or 12.34 m.
    const packet = ngtPacket(128267, [1, 210, 4, 0, 0, 0, 0, 255]);
    const bytes = (m: number, stream: number, data: readonly number[]) =>
      boat.feed(m, { kind: "n2k-bytes", source: "usb", stream, data, time: T0 + m });
    // The two halves would make a whole packet, but they come in different streams, so no depth
    // may appear.
    bytes(0, 1, packet.slice(0, 9));
    bytes(10, 2, packet.slice(9));
    expect(boat.instruments.depth).toBeUndefined();
    // The tail left over in stream 2 must not spoil the complete packet that follows it there.
    bytes(20, 2, packet.slice(0, 9));
    bytes(30, 2, packet.slice(9));
    expect(boat.instruments.depth?.depthBelowTransducerM).toBeCloseTo(12.34, 6);
  });

  it("out of the boat's Signal K server", () => {
    boat.command(0, "instruments.link", { link: LINK });
    expect(boat.requests).toMatchObject([{ kind: "socket", op: "open" }]);
    boat.feed(10, { kind: "socket", id: "boat-signalk", event: "open" });
    // Signal K gives angles in radians, so π/2 has to come out as a heading of 90°.
    const shared = boat.delta(20, { "navigation.headingTrue": Math.PI / 2, "environment.depth.belowTransducer": 6 });
    expect(shared).toMatchObject({ kind: "instruments", snapshot: { depth: { depthBelowTransducerM: 6 } } });
    expect(boat.instruments.heading?.trueDeg).toBeCloseTo(90, 6);
    expect(boat.source.heard(T0 + 4000)).toBe(true);
  });

  it("out of a snapshot that a page puts together, and goes on from there", () => {
    const depth = { source: "DPT", talker: "SD", time: T0, depthBelowTransducerM: 5 };
    // The position has text for its latitude and no longitude, and the attitude history is no
    // list. Both must be dropped without costing the good depth beside them.
    const snapshot = { depth, _depthSources: {}, position: { source: "RMC", lat: "50" }, _attitudeHistory: 7 };
    boat.feed(0, { kind: "instruments", snapshot });
    expect(boat.instruments.depth?.depthBelowTransducerM).toBe(5);
    expect(boat.instruments.position).toBeUndefined();
    boat.lines(100, $("SDDPT,6.0,0.5"));
    expect(boat.instruments.depth?.depthBelowTransducerM).toBe(6);
    // The crew link reads what it is given as it stands.
    const shared = boat.feed(200, { kind: "instruments" });
    // The input brought no snapshot of its own; what is shared is filled with the boat's current
    // readings and an empty AIS list.
    expect(shared).toMatchObject({ snapshot: { depth: { depthBelowTransducerM: 6 } }, ais: [] });
  });
});

it.each([
  ["right", 0],
  ["4 s fast", 4000],
  ["a day and 4 minutes fast", 86_640_000],
  ["4 minutes slow", -240_000],
])("finds the boat, her motion and the true wind on a computer whose clock is %s", (_, clockOffMs) => {
  // Only the computer's clock is shifted. The sentences keep the true UTC, and each arrives 300 ms
  // after the second it names.
  boat.wallMs += clockOffMs;
  boat.command(0, "instruments.wind", { from: "gps" });
  for (let m = 0; m < 20_000; m += 1000) {
    boat.lines(m + 300, rmc(m, 5), $("HEHDT,90.0,T"), $("WIMWV,0.0,R,15.0,N,A"));
  }
  expect(boat.instruments).toMatchObject({ position: { lat: 50 }, motion: { cogTrueDeg: 90 } });
  // She heads and moves east at 5 knots with 15 knots of apparent wind from right ahead, which
  // leaves 10 knots of true wind.
  expect(boat.instruments.trueWindDirection?.speedKt).toBeCloseTo(10, 1);
});

it.each(["a sentence", "the server"])("shows no old depth of %s again when the clock, set back, gets there", (from) => {
  const depth = { "environment.depth.belowTransducer": 4 };
  boat.command(0, "instruments.link", { link: LINK });
  boat.feed(0, { kind: "socket", id: "boat-signalk", event: "open" });
  if (from === "a sentence") boat.lines(1000, $("SDDPT,4.0,0"));
  else boat.delta(1000, depth);
  expect(boat.instruments.depth).toBeDefined();
  // The depth was dated T0 + 1000. At m = 61,500 the wall clock, now a minute behind, reads T0 +
  // 1500, so judged by wall time alone the depth would seem half a second old again.
  boat.wallMs -= 60_000;
  boat.delta(2000, { "navigation.headingTrue": 1 });
  expect(boat.instruments.depth).toBeUndefined();
  boat.delta(61_500, { "navigation.headingTrue": 1 });
  expect(Object.keys(boat.instruments)).toEqual(["heading"]);
});

it("shows no old depth again when GPS time, told by a wrong clock, is set right", () => {
  // GPS time is first told a minute ahead, and the second call puts it right: T0 + 58,000 at m =
  // 58,000. A depth dated T0 + 61,000 by the wrong time would look fresh at m = 61,500, which is
  // why that moment is checked.
  boat.clock.discipline(T0 + 60_000, 0, 1000);
  boat.lines(1000, $("SDDPT,4.0,0"));
  expect(boat.instruments.depth).toBeDefined();
  boat.clock.discipline(T0 + 58_000, 58_000, 100);
  for (const m of [58_000, 61_500]) {
    boat.lines(m, $("HEHDT,85.0,T"));
    expect(Object.keys(boat.instruments), `at ${m}`).not.toContain("depth");
  }
});

it("answers an instruments input only when there is something to share", () => {
  const wake = { kind: "wake", t: T0, m: 0 };
  // An input that is not about instruments comes back as the very same object.
  expect(boat.source.ingest(wake, [])).toBe(wake);
  const sample = { kind: "depth-sample", depthBelowTransducerM: 3, time: T0 };
  // The same sample sent twice is shared both times, and each answer carries the `m` of its own
  // step.
  for (const m of [0, 10]) expect(boat.feed(m, sample)).toMatchObject({ kind: "instruments", ais: [], m });
  expect(boat.feed(20, { kind: "barometer", hpa: 849.9 })).toMatchObject({ kind: "barometer" });
});

// The 40 winds lie 100 ms apart but arrive in one step, so smoothing has to go by each line's own
// time and not by the receipt of the batch. The last raw angle is 117°; staying below 100° shows
// that smoothing took place.
it("smooths each wind of a batch, as if they had come one by one", () => {
  const winds = Array.from({ length: 40 }, (_, i) => ({
    time: T0 + i * 100,
    sentence: $(`WIMWV,${i * 3}.0,R,9.0,N,A`),
  }));
  boat.feed(4000, { kind: "nmea-batch", lines: winds });
  const single = new Boat();
  for (const wind of winds) single.feed(wind.time - T0, { kind: "nmea", ...wind });
  expect(boat.instruments.apparentWind?.angleDeg).toBeCloseTo(single.instruments.apparentWind?.angleDeg ?? 0, 6);
  expect(boat.instruments.apparentWind?.angleDeg).toBeLessThan(100);
});

// The boat's own sensor says 1.0010 bar at m = 0. After 30 s it still wins over the device, after
// 61 s it no longer does, yet an implausible device value does not replace even the old one.
it.each([
  { what: "a fresh pressure of the boat", ageMs: 30_000, hpa: 1013.2, taken: false },
  { what: "an old one", ageMs: 61_000, hpa: 1013.2, taken: true },
  { what: "no plausible value", ageMs: 61_000, hpa: 1100.1, taken: false },
])("takes the device's own barometer beside $what: $taken", ({ ageMs, hpa, taken }) => {
  boat.lines(0, $("IIMDA,30.0,I,1.0010,B,,C,,C,,,,C,,T,,M,,N,,M"));
  boat.feed(ageMs, { kind: "barometer", hpa });
  expect(boat.source.consumed().pressure?.source).toBe(taken ? "BARO" : "MDA");
});

describe("AIS", () => {
  // A missing view and a view without targets both give an empty list.
  const targets = (m: number) => boat.source.aisView(T0 + m)?.targets.map(({ mmsi }) => mmsi) ?? [];

  it("is shared as heard, and dated anew once GPS time is known", () => {
    // Both receptions are shared, though they make only one target in the view.
    const shared = boat.lines(0, AIVDM, AIVDM);
    expect((shared.ais as AisObservation[]).map(({ message }) => message.mmsi)).toEqual([338087471, 338087471]);
    expect(targets(100)).toEqual([338087471]);
    // Once GPS time is known, the vessel heard before it leaves the view, and only a new report
    // brings her back.
    boat.clock.discipline(T0 + 500, 500, 100);
    boat.feed(500, { kind: "wake" });
    expect(targets(600)).toEqual([]);
    boat.lines(1000, AIVDM);
    boat.feed(1100, { kind: "wake" });
    expect(targets(1200)).toEqual([338087471]);
  });

  it("goes to the page as a new picture at most once a second, and the first one at once", () => {
    const shown = (m: number) => boat.source.aisShown(T0 + m);
    expect(shown(0)).toBeNull();
    boat.lines(100, AIVDM);
    const first = shown(100);
    expect(first?.targets).toHaveLength(1);
    boat.lines(600, AIVDM);
    // Identity is compared, not content. The report at 600 ms waits until a full second after the
    // first picture at 100 ms, so 1099 still answers the old object and 1100 a new one.
    expect([shown(600) === first, shown(1099) === first, shown(1100) === first]).toEqual([true, true, false]);
  });

  it("takes reports of the page only as far as they make sense", () => {
    const observation = (mmsi: unknown, lat: unknown) => ({
      time: T0,
      message: { mmsi, position: { lat, lon: 5, sog: "fast" }, static: { name: "ANNA", dim: [1, 2] } },
    });
    boat.feed(0, { kind: "ais", observation: observation(211000001, 50) });
    // None of these four may add a target: a bad MMSI, a latitude of 95°, null and a plain number.
    boat.feed(0, { kind: "instruments", ais: [observation("x", 50), observation(211000002, 95), null, 7] });
    // The first report loses only its bad parts: the two-number dimensions become null and the
    // text speed is missing, while position and name stay.
    expect(boat.source.aisView(T0)?.targets).toMatchObject([{ mmsi: 211000001, lat: 50, name: "ANNA", dim: null }]);
    expect(boat.source.aisView(T0)?.targets[0]).not.toHaveProperty("sog");
  });
});

describe("a restart", () => {
  it("goes on with the settings and what vessels said of themselves", () => {
    boat.command(0, "instruments.wind", { from: "gps" });
    boat.command(0, "instruments.link", { link: LINK, transport: "signalk" });
    expect(boat.source.takePersist()).toBe("durable");
    const message = { mmsi: 211000001, static: { name: "ANNA" } };
    boat.feed(0, { kind: "ais", observation: { time: T0, message } });
    // The round trip through JSON is what storage does to the state, so anything that JSON cannot
    // hold would show up here.
    const saved = JSON.parse(JSON.stringify(boat.source.snapshot()));
    expect(saved).toMatchObject({ link: { url: LINK.url, token: TOKEN }, windFrom: "gps", ais: [{ name: "ANNA" }] });
    const next = new Boat(saved);
    expect(next.source.snapshot()).toEqual(saved);
    // The constructor has no list to put requests in, so the restored link asks for its socket in
    // the first step.
    next.feed(0, { kind: "wake" });
    expect(next.requests).toMatchObject([{ op: "open" }]);
    // Stepping with restored state must not alter what would be saved next.
    expect(next.source.snapshot()).toEqual(saved);
  });

  // Settings are judged one by one, and each unusable one falls back to its default instead of
  // stopping the start.
  it.each([[undefined], [null], [7], [{ link: 3, ais: "x", windFrom: {} }]])("starts afresh from %j", (saved) => {
    const next = new Boat(saved);
    next.feed(0, { kind: "wake" });
    expect(next.source.snapshot()).toEqual({ link: null, windFrom: "instruments", ais: [] });
  });
});

it("shows the server's access token to nobody who logs or looks", () => {
  // A whole core is used here, since the token could also leak through its state and its logs, not
  // only through the instrument source.
  const core = create({}, null, { kvGet: () => null, kvPut: () => true, random: (count) => new Uint8Array(count) });
  const socket = { kind: "socket", id: "boat-signalk" };
  const timestamp = new Date(T0).toISOString();
  const delta = { updates: [{ timestamp, values: [{ path: "navigation.headingTrue", value: 1 }] }] };
  const inputs: CoreInput[] = [
    { kind: "command", cmd: { type: "instruments.link", link: LINK, transport: "signalk" } },
    { ...socket, event: "open" },
    { ...socket, event: "message", data: JSON.stringify(delta) },
    { ...socket, event: "closed", error: `Unexpected answer 401 from ${LINK.url}?token=${TOKEN}` },
  ];
  const outputs = inputs.map((input, m) => core.step({ ...input, t: T0 + m, m }));
  // Proves that the link delivered readings, as the check below would pass trivially on a core
  // that had ignored the link.
  expect(outputs[2]?.state.instruments).toMatchObject({ heading: { talker: "SK" } });
  // The socket request is the one output that must carry the token, because the host needs it to
  // connect. Everything else is searched below, including what follows from an error text that
  // quotes the token.
  expect(JSON.stringify(outputs[0]?.requests)).toContain(TOKEN);
  expect(JSON.stringify(outputs.map(({ requests: _, ...shown }) => shown))).not.toContain(TOKEN);
});

describe("pretending to have no instruments", () => {
  // A crew view with one member's depth and one AIS entry. The entry may be empty, because the
  // test only looks at whether the list is emptied.
  const relayed = (m: number): CrewRelayView => {
    const depth = { source: "DPT", talker: "SD", depthBelowTransducerM: 7, ageMs: 0 };
    const member: MemberInstrumentsView = { from: "aaaaaaaaaaaa", name: "Anne", readings: { depth }, use: [] };
    return { at: T0 + m, instruments: [member], ais: [{}] };
  };

  it("hides the boat's own and the crew's from this device, but shares them on", () => {
    boat.lines(0, rmc(0), $("SDDPT,4.0,0"));
    boat.feed(0, { kind: "barometer", hpa: 1010 });
    boat.crew = relayed(0);
    boat.command(100, "instruments.pretend-none", { on: true });
    // The pressure from the device's own barometer stays, as it does not come from the boat's
    // instruments.
    expect(Object.keys(boat.instruments)).toEqual(["pressure"]);
    expect(Object.keys(boat.source.view)).toEqual(["pressure"]);
    const { source } = boat;
    expect([source.aisView(T0), source.heard(T0 + 100)]).toEqual([null, false]);
    expect(source.consumerCrew(boat.crew)).toMatchObject({ instruments: [], ais: [] });
    // Asking twice about the same crew view must answer the same object, so a caller that compares
    // by identity sees no change.
    expect(source.consumerCrew(boat.crew)).toBe(source.consumerCrew(boat.crew));
    const unknown = { acc: null, sog: null, cog: null, hdg: null, observedAt: null };
    const fix = { kind: "crew-fix", from: "m2", lat: 43, lon: 16, ...unknown, ageMs: 0 } as const;
    // A crew member's position is refused when it came from the boat's instruments and taken when
    // it came from the member's device.
    expect(source.takesFact({ ...fix, source: "boat" })).toBe(false);
    expect(source.takesFact({ ...fix, source: "device" })).toBe(true);
    // Pretending only affects what this device shows: the new depth still goes out to the others.
    expect(boat.lines(200, $("SDDPT,5.0,0"))).toMatchObject({ snapshot: { depth: { depthBelowTransducerM: 5 } } });
    expect(source.snapshot()).toMatchObject({ pretendNone: true });

    boat.command(300, "instruments.pretend-none", { on: false });
    // The 5 m came in while readings were hidden, so they are kept up to date meanwhile and show
    // at once when pretending ends.
    expect(boat.instruments.depth?.depthBelowTransducerM).toBe(5);
    expect(source.consumerCrew(boat.crew)).toBe(boat.crew);
  });
});

it("shows the page one object while nothing changed, without the tables of sources", () => {
  boat.lines(0, rmc(0), $("SDDPT,4.0,0"), $("WIMWV,45.0,R,10.0,N,A"));
  const { view } = boat.source;
  // Only readings are listed; fields such as `_depthSources` must not reach the page.
  expect(Object.keys(view).sort()).toEqual(["apparentWind", "depth", "motion", "position"]);
  boat.feed(100, { kind: "wake" });
  expect(boat.source.view).toBe(view);
  // The depth is the same 4 m but was measured later, so the view has to be a new object.
  boat.lines(200, $("SDDPT,4.0,0"));
  expect(boat.source.view).not.toBe(view);
});

it("tells the log when the speed log fails, and when a receiver's timing is learned", () => {
  // Two positions under one second: the label is no time of a fix.
  const gga = (m: number) => $(`GPGGA,${utc(m)},5000.0010,N,00100.0000,W,1,09,0.9,5,M,46,M,,`);
  // For 32 rounds GPS says 5 knots while the speed log says 0. The GGA position lies 0.001
  // minutes, about 2 m, north of the RMC one, so the two differ within each second.
  for (let m = 0; m <= 31_000; m += 1000) boat.lines(m, rmc(m, 5), gga(m), $("VWVHW,,T,,M,0.0,N,0.0,K"));
  expect(boat.logs).toMatchObject([
    { kind: "sentence-timing", source: "tcp", sentence: "GPRMC", rule: "send" },
    { kind: "sentence-timing", source: "tcp", sentence: "GPGGA", rule: "send" },
    { kind: "instrument-speed-log", state: "not-reading" },
  ]);
});

describe("the next wake", () => {
  // A heading is good for 3 s. At 1 s old it has 2000 ms left, and the wake comes 1 ms later, when
  // the heading is certainly stale.
  it.each([
    { what: "a heading 1 s old", lines: [$("HEHDT,85.0,T")], ageMs: 1000, due: 2001 },
    { what: "nothing", lines: [], ageMs: 0, due: null },
  ])("comes just after $what goes stale", ({ lines, ageMs, due }) => {
    boat.lines(0, ...lines);
    boat.feed(ageMs, { kind: "wake" });
    expect(boat.due(ageMs)).toBe(due === null ? null : ageMs + due);
  });

  it("waits 30 s for a computed true wind", () => {
    boat.command(0, "instruments.wind", { from: "gps" });
    boat.lines(0, rmc(0), $("HEHDT,85.0,T"), $("WIMWV,45.0,R,10.0,N,A"));
    expect(boat.instruments.trueWindDirection?.source).toBe("GPS");
    boat.feed(29_000, { kind: "wake" });
    // At 29 s the heading and the apparent wind that the true wind was computed from are long
    // gone, yet the result itself is still shown.
    expect(Object.keys(boat.instruments)).toEqual(["trueWindDirection"]);
    expect(boat.due(29_000)).toBe(30_001);
  });

  it.each([
    { when: "without GPS time", gpsAheadMs: null, setBackMs: 0 },
    { when: "on GPS time", gpsAheadMs: -700, setBackMs: 0 },
    { when: "after the clock was set back a little", gpsAheadMs: null, setBackMs: 1500 },
    { when: "after the clock was set back a lot", gpsAheadMs: 0, setBackMs: 3_600_000 },
  ])("never comes again and again $when", ({ gpsAheadMs, setBackMs }) => {
    if (gpsAheadMs !== null) boat.clock.discipline(T0 + gpsAheadMs, 0, 1000);
    boat.command(0, "instruments.wind", { from: "gps" });
    // The broken age is deliberate input for the wake time: if rounding put a wake just before the
    // reading goes stale, the core would be woken for the same reading again.
    const heading = { source: "HDT", talker: "HE", trueDeg: 5, ageMs: 1234.5 };
    const depth = { source: "DPT", talker: "SD", depthBelowTransducerM: 7, observedAt: T0 - 900, uncertaintyMs: 40 };
    const readings = { heading, depth: { ...depth, ageMs: 700 } };
    boat.crew = { at: T0, ais: [], instruments: [{ from: "aaaaaaaaaaaa", name: "", readings, use: ["depth"] }] };
    const others = ["WIMWV,45.0,R,10.0,N,A", "YXMTW,17.5,C", "IIMDA,30.0,I,1.0010,B,,C,,C,,,,C,,T,,M,,N,,M"];
    boat.lines(0, rmc(0), ...others.map($));
    expect(Object.keys(boat.instruments).length).toBeGreaterThan(6);
    const wakes: number[] = [];
    // Follows the wakes exactly as the source asks for them until it wants none. The cap of 100
    // ends the loop if wakes kept repeating, and the count below then fails.
    for (let m = boat.due(0); m !== null && wakes.length < 100; m = boat.due(m)) {
      // The clock is set back only after two wakes, when some readings have a wake pending that
      // was worked out under the old wall time.
      if (wakes.length === 2) boat.wallMs -= setBackMs;
      boat.feed(m, { kind: "wake" });
      wakes.push(m);
    }
    expect(Object.keys(boat.instruments)).toEqual(["trueWindWhy"]);
    // One for each reading, and one more where a clock is not sure of the moment.
    expect(wakes.length).toBeLessThan(10);
  });
});

it("takes no GPS time from the view of its own link: worked out from wall times, it may lie ahead", () => {
  boat.crew = { at: T0, ais: [], instruments: [], clock: { gpsTime: T0, uncertaintyMs: 100 } };
  boat.feed(0, { kind: "wake" });
  boat.feed(1000, { kind: "wake" });
  // The crew view offers a GPS time, but the clock must stay without one after two steps.
  expect(boat.clock.now(1000)).toBeUndefined();
});

it("takes any nonsense without a word", () => {
  const odd = [
    undefined,
    null,
    Number.NaN,
    -1,
    "",
    "x",
    [],
    [null],
    {},
    { type: "instruments.link" },
    "$GPRMC,,,,,,,,,,,",
  ];
  const kinds = ["nmea", "nmea-batch", "n2k-bytes", "instruments", "ais", "depth-sample", "barometer", "socket", "fix"];
  const fields = [
    "sentence",
    "lines",
    "data",
    "source",
    "stream",
    "snapshot",
    "ais",
    "observation",
    "hpa",
    "time",
    "cmd",
  ];
  const pick = <T>(list: readonly T[], i: number) => list[i % list.length];
  for (let i = 0; i < 20_000; i++) {
    // Each field moves through the odd values at its own pace: the first changes on every step,
    // the eleventh on every eleventh. At i = 25 `sentence` is -1, `lines` is NaN and the kind is
    // "socket", so many combinations meet each kind.
    const values = fields.map((field, j) => [field, pick(odd, Math.floor(i / (j + 1)) + j)]);
    boat.feed(i, { ...Object.fromEntries(values), kind: pick(kinds, i) ?? "", id: "boat-signalk" });
  }
  // Beyond not throwing, no odd value may have left a reading behind.
  expect(boat.instruments).toEqual({});
});

function ascii(message: object): string {
  // Cuts off the time that the encoder writes in front, so that the caller can put a fixed one
  // there.
  return String(pgnToActisenseN2KAsciiFormat(message as never)).replace(/^A[\d.]+ /, "");
}

/** A message in the binary framing of an NGT gateway. */
function ngtPacket(pgn: number, payload: readonly number[]): number[] {
  // The PGN goes in low byte first: 128267 becomes 11, 245, 1. The payload's length stands right
  // before the payload.
  const body = [3, pgn & 255, (pgn >> 8) & 255, pgn >> 16, 255, 5, 0, 0, 0, 0, payload.length, ...payload];
  const packet = [0x93, body.length, ...body];
  // The sum is taken before any byte is doubled. The byte added next brings the total to a
  // multiple of 256, and its outer `% 256` turns 256 into 0 when the sum already is one.
  const sum = packet.reduce((total, byte) => total + byte, 0);
  // A 0x10 inside the data is doubled so that it cannot pass for the start or end mark. The
  // checksum is appended first because it may be 0x10 itself.
  const escaped = [...packet, (256 - (sum % 256)) % 256].flatMap((byte) => (byte === 0x10 ? [0x10, 0x10] : [byte]));
  return [0x10, 0x02, ...escaped, 0x10, 0x03];
}
