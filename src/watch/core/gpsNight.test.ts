/*
 * Takes a boat through nights at anchor on a made clock and checks what the device tells of them.
 * Timers or loops of one second feed it sentences, bus frames, server messages and its own fixes,
 * while a test moves the clock on and reads alarms, spoken words, the watch line and the moment of
 * the siren. `Night` holds the truth and works out the boat's place from the clock; the sources
 * tell it rightly, frozen, displaced or with a wrong time. A restart puts another device into the
 * night while its timers go on, so they look the device up each time they speak.
 */
import { pgnToYdgwRawFormat } from "@canboat/canboatjs";
import { describe, expect, it } from "vitest";
import type { BoatState } from "../../../standin/boat/sentences.ts";
import { busSentences, gpsSentences } from "../../../test/made/madeBoat.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import { type LatLon, localDestination, wrapLon } from "../../geo.ts";
import { nmeaChecksum } from "../../nmea/sentences/checksum.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };
const RADIUS_M = 35;
const DRAG_MPS = 2;
/**
 * Ten in the evening of 1 July 2026, as months count from 0.
 */
const START = Date.UTC(2026, 6, 1, 22);

/** A boat that swings for a minute, and then drags until the siren sounds. */
class Night {
  readonly clock = new MadeClock(5000, START + 5000);
  device = new MadeDevice(this.clock);
  readonly anchor: LatLon;
  /**
   * Infinity means that she does not drag yet: the time since then is below zero, and `boat` cuts
   * it to 0 m.
   */
  private dragsSinceM = Number.POSITIVE_INFINITY;

  constructor(anchor: LatLon = ANCHOR) {
    this.anchor = anchor;
  }

  get gpsTime(): number {
    return START + this.clock.m;
  }

  /** The truth, `agoMs` ago. */
  boat(agoMs = 0): BoatState {
    const m = this.clock.m - agoMs;
    const draggedM = (Math.max(0, m - this.dragsSinceM) / 1000) * DRAG_MPS;
    // Five seconds after `drag()` she has gone 10 m and lies 30 m from the anchor. The bearing
    // wavers by up to 2° with the sine of the milliseconds, so that places in a row differ and do
    // not look frozen.
    const { lat, lon } = localDestination(this.anchor.lat, this.anchor.lon, 20 + draggedM, 90 + Math.sin(m) * 2);
    return { lat, lon: wrapLon(lon), speedMps: draggedM > 0 ? DRAG_MPS : 0.1, courseDeg: 90, headingDeg: 0 };
  }

  hear(sentence: string, source = "tcp"): void {
    this.device.receive({ kind: "nmea", sentence, source });
  }

  everySecond(speak: () => void, delayMs = 0): void {
    // Each turn sets the next, so a source speaks on until the test is over, also while the device
    // is down. `delayMs` shifts all its words, which settles the order of two sources within a
    // second.
    const second = () => {
      speak();
      this.clock.set(second, 1000);
    };
    this.clock.set(second, delayMs);
  }

  drag(): void {
    this.dragsSinceM = this.clock.m;
  }

  /** The program ends, and is started again after a while. */
  restart(downMs: number): void {
    // The old device ends before the time passes, and the new one is made from it afterwards. What
    // is heard in between goes to the ended one, so she can drag unseen.
    this.device.end();
    this.clock.pass(downMs);
    this.device = this.device.restart();
  }

  /** How far outside her circle she is when the siren sounds, metres. */
  toldAtM(): number {
    this.device.command("anchor.drop", { ...this.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    this.clock.pass(60_000);
    // A siren while she merely swings would be a false one, and the distance worked out below
    // would mean nothing.
    expect(this.device.sirenM).toBeUndefined();
    this.drag();
    // She starts at 20 m and leaves the circle of 35 m after 7.5 s. A siren 12 s after `drag()`
    // gives 20 + 24 - 35 = 9 m. If none comes, the loop ends after 120 s with 225 m, which is far
    // over the limit.
    while (this.device.sirenM === undefined && this.clock.m < this.dragsSinceM + 120_000) this.clock.pass(100);
    return 20 + ((this.clock.m - this.dragsSinceM) / 1000) * DRAG_MPS - RADIUS_M;
  }
}

/** Confirm time, a second between two positions, and what a position takes. */
const TOLD_M = 12;

/** A receiver that stands still at the anchor, and says so. */
const stuck = (night: Night): BoatState => ({ ...night.boat(), ...night.anchor, speedMps: 0 });

/** One that tells a place 5 km away. */
const leapt = (night: Night): BoatState => {
  const { lat, lon } = night.anchor;
  // The sine moves the far place by up to a metre, so that this GPS has leapt but does not stand
  // still as well.
  return { ...night.boat(), ...localDestination(lat, lon, 5000 + Math.sin(night.clock.m), 90) };
};

function bus(night: Night, src: number, pgn: number, fields: object): void {
  // Whether the encoder answers with one frame or with a list of them, `flat` makes one list, and
  // each frame is heard as a line of its own.
  for (const frame of [pgnToYdgwRawFormat({ pgn, prio: 2, src, dst: 255, fields } as never)].flat()) {
    night.hear(`12:00:00.000 R ${frame}`);
  }
}

function busGps(night: Night, src: number, { lat, lon, speedMps, courseDeg }: BoatState): void {
  // NMEA 2000 tells place and motion in two messages, the course in radians. `src` is the sender's
  // address on the bus, and it differs between two receivers there.
  bus(night, src, 129025, { Latitude: lat, Longitude: lon });
  bus(night, src, 129026, { "COG Reference": "True", COG: (courseDeg * Math.PI) / 180, SOG: speedMps });
}

/** A server whose own clock is off. It stamps what a receiver tells with its time by that, and everything else itself. */
class Server {
  private readonly night: Night;
  private readonly fastMs: number;

  constructor(night: Night, fastMs = 0) {
    this.night = night;
    this.fastMs = fastMs;
    const url = "ws://10.0.0.5:3000/signalk/v1/stream";
    night.device.command("instruments.link", { link: { url, selfContext: null } });
    night.device.receive({ kind: "socket", id: "boat-signalk", event: "open" });
    // The greeting follows the open socket and carries the server's own time, so its error shows
    // from the first message on.
    this.say({ name: "server", self: "vessels.self", timestamp: this.stamp(fastMs) });
  }

  private stamp(aheadMs: number): string {
    return new Date(this.night.gpsTime + aheadMs).toISOString();
  }

  private say(message: object): void {
    const data = JSON.stringify(message);
    this.night.device.receive({ kind: "socket", id: "boat-signalk", event: "message", data });
  }

  private sentence(talker: string, type: string, values: Readonly<Record<string, unknown>>): void {
    const source = { label: "nmea0183", type: "NMEA0183", talker, sentence: type };
    // The sentences with a time of their own keep GPS time, here 200 ms old, whatever the server's
    // clock says. Speed, course and depth get the server's: with 5000 they are stamped 5.2 s later
    // than the place they belong to.
    const timestamp = this.stamp(["RMC", "GGA", "GLL"].includes(type) ? -200 : this.fastMs);
    const list = Object.entries(values).map(([path, value]) => ({ path, value }));
    const update = { source, $source: `nmea0183.${talker}`, timestamp, values: list };
    this.say({ context: "vessels.self", updates: [update] });
  }

  gps(talker: string, { lat, lon, speedMps, courseDeg }: BoatState): void {
    this.sentence(talker, "GGA", { "navigation.position": { latitude: lat, longitude: lon } });
    const course = (courseDeg * Math.PI) / 180;
    this.sentence(talker, "VTG", {
      "navigation.speedOverGround": speedMps,
      "navigation.courseOverGroundTrue": course,
    });
  }

  noFix(talker: string): void {
    this.sentence(talker, "GNS", { "navigation.gnss.methodQuality": "no GNSS" });
  }

  depth(talker: string, belowTransducer: number): void {
    this.sentence(talker, "DBT", { "environment.depth.belowTransducer": belowTransducer });
  }
}

const server =
  (fastMs: number): Weather =>
  (night) => {
    const boat = new Server(night, fastMs);
    night.everySecond(() => {
      boat.gps("GP", night.boat());
      boat.depth("SD", 9);
      const { motion, depth } = night.device.state?.instruments ?? {};
      // A wrong stamp must not cost a value. Five seconds are given for the start, and from then
      // on speed and depth have to be there every second.
      if (night.clock.m > 10_000) expect([motion, depth]).not.toContain(undefined);
    });
  };

const rmc = (night: Night, aheadMs = 0) => gpsSentences.rmc(night.boat(), night.gpsTime + aheadMs);

/** The same sentence from another talker, or changed otherwise. */
function changed(sentence: string, change: (body: string) => string): string {
  // The checksum covers what stands between $ and *, so a changed body needs a new one, in two hex
  // digits.
  const body = change(sentence.slice(1, sentence.indexOf("*")));
  return `$${body}*${nmeaChecksum(body).toString(16).padStart(2, "0")}`;
}

/**
 * The night begins on 1 July and would reach the 2nd after midnight; both dates become 30 June.
 * The time of day stays.
 */
const yesterday = (sentence: string) => changed(sentence, (body) => body.replace(/,0[12]0726,/, ",300626,"));

/** Something knows GPS time exactly: a phone whose own position is not judged. */
const knowsGpsTime = ({ device, clock, anchor, gpsTime }: Night) => {
  const fix = { ...anchor, fixTime: clock.now(), gpsTime, clockUncertaintyMs: 100, acc: 5 };
  device.receive({ kind: "fix", source: "gps", ...fix });
};

type Weather = (night: Night) => void;

const NIGHTS: Readonly<Record<string, Weather>> = {
  "one GPS that is right": (night) => night.everySecond(() => night.hear(rmc(night))),
  "another boat's GPS on the network": (night) => {
    night.everySecond(() => night.hear(rmc(night), "nmea-udp://10.0.0.5:4000"));
    const other = () => night.hear(gpsSentences.rmc(stuck(night), night.gpsTime), "nmea-udp://10.0.0.9:4000");
    // The other boat begins 5.5 s later, when the own gateway has already been heard, and differs
    // from it by its address.
    night.everySecond(other, 5500);
  },
  "a second GPS with the same name behind one connection, which stands still": (night) => {
    night.everySecond(() => night.hear(rmc(night)));
    // Connection and talker are the same for both, so nothing but what they tell of place and
    // motion sets the two apart.
    night.everySecond(() => night.hear(gpsSentences.rmc(stuck(night), night.gpsTime)), 400);
  },
  "a second GPS on the bus that stands still": (night) => {
    night.everySecond(() => busGps(night, 3, night.boat()));
    night.everySecond(() => busGps(night, 7, stuck(night)), 500);
  },
  "a second GPS on the server that stands still": (night) => {
    const boat = new Server(night);
    night.everySecond(() => boat.gps("GP", night.boat()));
    night.everySecond(() => boat.gps("GN", stuck(night)), 500);
  },
  "a second GPS on the server that has no fix": (night) => {
    const boat = new Server(night);
    night.everySecond(() => boat.gps("GP", night.boat()));
    // GN tells nothing but that it has no fix, and that must not count against the positions of
    // GP.
    night.everySecond(() => boat.noFix("GN"), 500);
  },
  "a server whose clock is 2 s fast": server(2000),
  "a server whose clock is 5 s fast": server(5000),
  "a server whose clock is 7 s slow": server(-7000),
  "a server whose clock is 56 hours slow": server(-56 * 3_600_000),
  "a receiver whose date is a day behind": (night) => {
    night.everySecond(() => knowsGpsTime(night));
    // The fix above brings GPS time that is good to 100 ms, and against it the receiver's date is
    // a day off.
    night.everySecond(() => night.hear(yesterday(rmc(night))));
  },
  "a receiver that is 2 s ahead of exact GPS time": (night) => {
    night.everySecond(() => knowsGpsTime(night));
    night.everySecond(() => night.hear(rmc(night, 2000)));
  },
  "an AIS receiver that sends checksums, and a GPS that sends none": (night) => {
    night.everySecond(() => night.hear("!AIVDM,1,1,,A,B52K>;h00Fc>jpUlNV@ikwpUoP06,0*4C", "multiplexer"));
    // The star and its two digits are cut off. The AIS sentences on the same connection have
    // theirs, so a demand for checksums from the whole connection would lose this GPS.
    night.everySecond(() => night.hear(rmc(night).replace(/\*..$/, ""), "multiplexer"), 100);
  },
};

describe("a boat that drags is told in time with", () => {
  it.each(Object.entries(NIGHTS))("%s", (_, weather) => {
    const night = new Night();
    weather(night);
    expect(night.toldAtM()).toBeLessThan(TOLD_M);
  });
});

it.each([
  ["first", 0],
  ["last", 700],
])(
  "of two GPS with one name that repeat their places in a calm the one that moves with her counts, heard %s",
  (_, delayMs) => {
    const night = new Night();
    const calm = { ...night.boat(), speedMps: 0 };
    // One GPS is 20 m east of the anchor and the other 15 m west, both in the circle. Until she
    // drags both repeat their places to the digit, so neither stands out as the frozen one.
    const still = { ...calm, ...localDestination(night.anchor.lat, night.anchor.lon, 15, 270) };
    const hear = (boat: BoatState) => night.hear(gpsSentences.rmc(boat, night.gpsTime));
    // `boat()` tells 2 m/s once she drags, and that is what takes this GPS from its fixed place to
    // the moving one.
    night.everySecond(() => hear(night.boat().speedMps < DRAG_MPS ? calm : night.boat()), delayMs);
    night.everySecond(() => hear(still), 300);
    expect(night.toldAtM()).toBeLessThan(TOLD_M);
  },
);

it.each([
  ["a second GPS on the bus that stands still", /^Two GPS aboard/, 1],
  ["a second GPS with the same name behind one connection, which stands still", /^Two GPS aboard/, 1],
  ["another boat's GPS on the network", /^Another GPS on the network/, 0],
] as const)("%s is told by a line, and by one chime where it is surely aboard", (name, line, chimes) => {
  const night = new Night();
  NIGHTS[name]?.(night);
  // Called for the night it plays, not for its answer: the anchor is dropped, she swings for a
  // minute and then drags until the siren.
  night.toldAtM();
  night.device.command("anchor.silence");
  night.clock.pass(120_000);
  expect(night.device.out.watchLine).toMatch(line);
  // With 0 chimes `Array(chimes)` is empty, so for the GPS on the network there may be neither a
  // stall alarm nor a spoken word about it.
  const told = night.device.alarms.filter((alarm) => alarm.startsWith("anchor-stall"));
  expect(told).toEqual(Array(chimes).fill("anchor-stall: ANCHOR WATCH: TWO GPS DIFFER"));
  expect(night.device.said.filter((words) => words !== "Anchor.")).toEqual(Array(chimes).fill("Two GPS differ."));
});

describe("the own gateway falls silent", () => {
  /** Her own gateway is heard for a minute at anchor, and from then on only the other address. */
  function silentGateway(other: (night: Night) => BoatState, isHeardBefore: boolean): Night {
    const night = new Night();
    const say = (boat: BoatState, source: string) => night.hear(gpsSentences.rmc(boat, night.gpsTime), source);
    night.everySecond(() => {
      // The clock starts at 5 s, and the own gateway speaks for the last time at 65 s, just where
      // the minute after the drop ends. The caller gets the night with the silence still ahead.
      const isSilent = night.clock.m > 65_000;
      if (!isSilent) say(night.boat(), "nmea-udp://10.0.0.5:4000");
      // An address that was heard beside the own one cannot be the own gateway under a new number.
      // One that begins in its silence may be, and the tests below turn on that.
      if (isSilent || isHeardBefore) say(other(night), "nmea-udp://10.0.0.9:4000");
    });
    night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    night.clock.pass(60_000);
    return night;
  }

  it("a friend's boat that was heard beside it is not watched in its place, also after a restart", () => {
    const night = silentGateway(stuck, true);
    night.clock.pass(30_000);
    night.device = night.device.restart();
    night.clock.pass(200_000);
    expect(night.device.out.watchLine).toMatch(/^No position from Boat GPS/);
    expect(night.device.alarms).toEqual(["anchor-stall: ANCHOR WATCH: NO POSITION"]);
  });

  it.each(["dropped", "dropped anew"])("nor where the anchor is %s after that", (how) => {
    const night = new Night();
    // Her own place is 90 m from where the anchor goes down in the end, while the friend's is
    // right there. By distance alone the friend would be chosen.
    const own = { ...night.boat(), ...localDestination(night.anchor.lat, night.anchor.lon, 90, 90) };
    night.everySecond(() => {
      if (night.clock.m < 65_000) night.hear(gpsSentences.rmc(own, night.gpsTime), "nmea-udp://10.0.0.5:4000");
      night.hear(gpsSentences.rmc(stuck(night), night.gpsTime), "nmea-udp://10.0.0.9:4000");
    });
    const { lat, lon } = own;
    if (how === "dropped anew")
      night.device.command("anchor.drop", { lat, lon, radius: RADIUS_M, source: { kind: "boat" } });
    // The own gateway has been silent for 16 s here, and for 21 s at the drop that follows.
    night.clock.runTo(80_000);
    night.device.command("anchor.raise");
    night.clock.pass(5000);
    night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    night.clock.pass(250_000);
    expect(night.device.alarms).toEqual(["anchor-stall: ANCHOR WATCH: NO POSITION"]);
  });

  /** It lies that far from the anchor, and swings. */
  const friend = (farM: number) => (night: Night) => {
    // North of the anchor, while she lies and drags to the east, so the friend's place is not hers
    // even where the distances are alike.
    const { lat, lon } = localDestination(night.anchor.lat, night.anchor.lon, farM + Math.sin(night.clock.m), 0);
    return { ...night.boat(), lat, lon, speedMps: 0.1 };
  };
  const NEW_ADDRESS = ["anchor-stall: ANCHOR WATCH: ANOTHER GPS"];

  it.each([
    ["in her circle", 10, 0, /^The boat’s own GPS is silent/],
    ["outside it", 90, 0, /^No position from Boat GPS/],
    ["outside it, after a restart", 90, 1000, /^No position from Boat GPS/],
  ])("a friend's boat that begins to speak then, %s: this device's own GPS tells when she drags", (...friends) => {
    const [, farM, downMs, line] = friends;
    const night = silentGateway(friend(farM), false);
    // From here on this device's own fixes tell the truth beside the friend's boat, with five
    // minutes before she drags.
    night.everySecond(() => {
      const { lat, lon } = night.boat();
      night.device.receive({ kind: "fix", source: "gps", lat, lon, fixTime: night.clock.now(), acc: 5 });
    });
    night.clock.pass(240_000);
    if (downMs > 0) night.restart(downMs);
    night.clock.pass(60_000);
    expect(night.device.alarms).not.toContain("drag: DRAGGING ANCHOR");
    expect(night.device.out.watchLine).toMatch(line);
    night.drag();
    // A minute of dragging takes her to 140 m. The friend stays where it is, so the siren has to
    // come from this device's own fixes.
    night.clock.pass(60_000);
    expect(night.device.sirenM).toBeDefined();
  });

  it.each<[string, (second: number) => boolean]>([
    ["speaks once a minute", (second) => second % 60 === 0],
    ["is away for minutes", (second) => second % 400 < 200],
  ])("a friend's boat outside wakes nobody where this device's own GPS %s, also after a restart", (_, hasOwn) => {
    const night = silentGateway(friend(90), false);
    let told: readonly string[] = [];
    for (let second = 0; second < 1200; second += 1) {
      const fix = { ...night.boat(), fixTime: night.clock.now(), acc: 5 };
      if (hasOwn(second)) night.device.receive({ kind: "fix", source: "gps", ...fix });
      // Both patterns are without a fix at this second: 650 % 60 is 50, and 650 % 400 is 250. The
      // alarms are taken before the restart because that puts another device into the night.
      if (second === 650) {
        told = night.device.alarms;
        night.restart(1000);
      }
      night.clock.pass(1000);
    }
    // A set, since the same stall may be told again after the restart.
    expect(new Set([...told, ...night.device.alarms])).toEqual(new Set(["anchor-stall: ANCHOR WATCH: NO POSITION"]));
    expect(night.device.out.watchLine).toMatch(/^No position from Boat GPS/);
  });

  it.each<[string, (night: Night) => void]>([
    ["the two agree", (night) => tellOwn(night, 90)],
    ["the anchor is dropped anew", (night) => dropAnew(night)],
  ])("what was taken for another boat's is hers, perhaps, once %s", (_, act) => {
    const night = silentGateway(friend(90), false);
    night.clock.pass(30_000);
    // Her own place at 20 m contradicts the 90 m of the new address. This one fix has to keep the
    // friend's boat from raising a drag alarm in the 250 s that follow.
    tellOwn(night, 20);
    night.clock.pass(250_000);
    expect(night.device.alarms).toEqual(["anchor-stall: ANCHOR WATCH: NO POSITION"]);
    // Either a fix at 90 m agrees with the new address, or a new drop begins the judgement afresh.
    // Both ways the 90 m count as hers, and they are outside the circle of 35 m.
    act(night);
    night.clock.pass(60_000);
    expect(night.device.sirenM).toBeDefined();
  });

  /** This device's own GPS has her so far north of her anchor. */
  function tellOwn({ device, clock, anchor }: Night, farM: number): void {
    const place = localDestination(anchor.lat, anchor.lon, farM, 0);
    device.receive({ kind: "fix", source: "gps", ...place, fixTime: clock.now(), acc: 5 });
  }

  function dropAnew({ device, clock, anchor }: Night): void {
    device.command("anchor.raise");
    clock.pass(5000);
    device.command("anchor.drop", { ...anchor, radius: RADIUS_M, source: { kind: "boat" } });
  }

  it("without a GPS of this device's own the new address is told, until the own one is back", () => {
    const night = silentGateway(friend(10), false);
    night.clock.pass(120_000);
    expect(night.device.alarms).toEqual(NEW_ADDRESS);
    // The friend at the other address goes on speaking, so the own gateway has to win by being
    // back and not by being alone.
    night.everySecond(() => night.hear(rmc(night), "nmea-udp://10.0.0.5:4000"));
    night.clock.pass(20_000);
    expect(night.device.out.watchLine).toBe("");
    night.drag();
    night.clock.pass(20_000);
    expect(night.device.sirenM).toBeDefined();
  });

  it("that is told anew when it falls silent once more", () => {
    const night = new Night();
    // Of each ten minutes the first five come from one address and the rest from the other. Up to
    // 1200 s that makes two silences, after 300 s and after 900 s, and each is told once.
    const isSilent = () => night.clock.m % 600_000 > 300_000;
    night.everySecond(() => night.hear(rmc(night), `nmea-udp://10.0.0.${isSilent() ? 9 : 5}:4000`));
    night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    night.clock.runTo(1_200_000);
    expect(night.device.alarms).toEqual([...NEW_ADDRESS, ...NEW_ADDRESS]);
  });

  interface Guess {
    /** The new address is a friend's boat, so far from the anchor; else it is hers. */
    readonly friendM?: number;
    /** She has dragged by 50 m before that. */
    readonly hasDragged?: true;
    readonly ownAccM?: number;
    readonly hasOwn?: (second: number) => boolean;
    /**
     * Keyed by the second of the loop. The command is given after the sentence and the fix of that
     * second.
     */
    readonly presses?: Readonly<Record<number, readonly [type: string, fields?: object]>>;
  }
  const source = (kind: "self" | "boat") => ["anchor.source", { source: { kind } }] as const;
  const alarm = (on: boolean) => ["anchor.alarm", { on }] as const;

  it.each<[string, Guess]>([
    [
      "this device's own GPS, which saw her drag before, has ended",
      { hasDragged: true, hasOwn: (second) => second < 600, presses: { 320: ["anchor.silence"] } },
    ],
    ["the alarm was off for a moment", { friendM: 10, presses: { 400: alarm(false), 405: alarm(true) } }],
    ["another GPS was watched for a moment", { friendM: 10, presses: { 400: source("self"), 405: source("boat") } }],
    ["this device's own GPS is good to 15 m", { friendM: 90, ownAccM: 15 }],
    [
      "a friend's boat was silenced while this device's own GPS was away",
      { friendM: 130, hasOwn: (second) => second < 250 || second > 500, presses: { 400: ["anchor.silence"] } },
    ],
  ])("and she drags after a while in which %s: the siren sounds in time", (_, guess) => {
    const { friendM, hasDragged, ownAccM = 5, hasOwn = () => true, presses = {} } = guess;
    const night = new Night();
    const { clock, device, anchor } = night;
    device.command("anchor.settings", { hullM: 12 });
    device.command("anchor.drop", { ...anchor, radius: RADIUS_M, source: { kind: "boat" } });
    const place = (farM: number) => localDestination(anchor.lat, anchor.lon, farM + Math.sin(clock.m), 90);
    /** By half a metre each second. */
    const draggedM = (fromS: number, second: number) => Math.max(0, second - fromS) / 2;
    let farM = 0;
    // The first 900 s are played in any case. After them the loop ends with the siren, or at 200 m
    // when none comes, and then the check below fails.
    for (let second = 0; second < 900 || (device.sirenM === undefined && farM < 200); second += 1) {
      // From 22 m she passes the edge of 35 m 26 s after second 900. With `hasDragged` she first
      // goes 50 m between 200 and 300, where `Math.min` stops her, and then lies at 72 m until
      // 900.
      farM = 22 + (hasDragged ? draggedM(200, Math.min(second, 300)) : 0) + draggedM(900, second);
      const say = (atM: number, address: number) => {
        const boat = { ...night.boat(), ...place(atM), speedMps: 0.1 };
        night.hear(gpsSentences.rmc(boat, night.gpsTime), `nmea-udp://10.0.0.${address}:4000`);
      };
      // The own address ends at 100. The new one begins 20 s later, or after 350 where she has
      // dragged, so that only this device's own GPS has seen her move.
      if (second < 100) say(farM, 5);
      else if (second > (hasDragged ? 350 : 120)) say(friendM ?? farM, 9);
      const fix = { ...place(farM), fixTime: clock.now(), acc: ownAccM };
      if (hasOwn(second)) device.receive({ kind: "fix", source: "gps", ...fix });
      const press = presses[second];
      if (press) device.command(...press);
      clock.pass(1000);
    }
    expect(farM).toBeLessThan(90);
  });

  it("one that spoke from a new address when the anchor was set is hers, also after a restart", () => {
    const night = silentGateway(friend(10), false);
    night.device.command("anchor.raise");
    night.clock.pass(60_000);
    // Unlike the friend's boat that was heard beside the own gateway, this address began in the
    // silence and has been the one that speaks for a minute. A drop now takes it for the boat's.
    night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    night.clock.pass(60_000);
    night.restart(1000);
    night.clock.pass(60_000);
    expect(night.device.out.watchLine).toBe("");
  });

  it("it comes back with another address after she has dragged out of her circle: the siren sounds", () => {
    // This device has no fix of its own to speak against the new address. The 90 m have to count
    // as hers, since a drag would otherwise go untold.
    const far = (night: Night) => ({
      ...night.boat(),
      ...localDestination(night.anchor.lat, night.anchor.lon, 90, 90),
    });
    const night = silentGateway(far, false);
    night.clock.pass(200_000);
    expect(night.device.alarms).toContain("drag: DRAGGING ANCHOR");
  });
});

it("a gateway that has a new address is known by it after a restart, while which she has dragged", () => {
  const night = new Night();
  const address = () => (night.clock.m < 65_000 ? 5 : 9);
  night.everySecond(() => night.hear(rmc(night), `nmea-udp://10.0.0.${address()}:4000`));
  night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
  night.clock.runTo(150_000);
  night.drag();
  // After a minute down she lies at 140 m. A device that had forgotten the new address would wait
  // for the old one, which does not speak again.
  night.restart(60_000);
  night.clock.pass(10_000);
  expect(night.device.sirenM).toBeDefined();
});

describe("while the boat's GPS tells no place that can be judged", () => {
  // Null is a second without a sentence. The last GPS comes back at 510 s, which is 385 s into the
  // loss and 65 s after she began to drag.
  const LOST: Readonly<Record<string, (night: Night) => BoatState | null>> = {
    "is silent": () => null,
    "stands still": stuck,
    "has leapt": leapt,
    "is silent, and back standing still": (night) => (night.clock.m < 510_000 ? null : stuck(night)),
  };
  interface OwnFix {
    readonly farM: number;
    readonly acc?: number;
    /** It repeats its place to the last digit. */
    readonly isStill?: boolean;
  }

  /** After two minutes at anchor; this device's own GPS goes on. */
  function ownGps(lost: string, own: (lostMs: number) => OwnFix, forMs = 435_000): Night {
    const night = new Night();
    const { clock, device, anchor } = night;
    night.everySecond(() => {
      // Counts from 125 s on the clock, two minutes after its start. Below zero the boat's GPS
      // still tells the truth.
      const lostMs = clock.m - 125_000;
      const boat = lostMs < 0 ? night.boat() : LOST[lost]?.(night);
      if (boat) night.hear(gpsSentences.rmc(boat, night.gpsTime));
      const { farM, acc = 5, isStill = false } = own(lostMs);
      const place = localDestination(anchor.lat, anchor.lon, farM + (isStill ? 0 : Math.sin(clock.m)), 90);
      night.device.receive({ kind: "fix", source: "gps", ...place, fixTime: clock.now(), acc });
    });
    device.command("anchor.settings", { hullM: 12 });
    device.command("anchor.drop", { ...anchor, radius: RADIUS_M, source: { kind: "boat" } });
    // The night ends 5 s further into the loss than `forMs` says: 435 s make 440 s, and by then
    // `dragged` has her at 15 + 120 = 135 m.
    clock.runTo(130_000 + forMs);
    return night;
  }

  /** From then on she drags by a metre each second. */
  const DRAGS_MS = 320_000;
  const dragged = (lostMs: number): OwnFix => ({ farM: 15 + Math.max(0, lostMs - DRAGS_MS) / 1000 });

  it.each([
    ["is silent", "NO POSITION", "No position.", /^No position from Boat GPS/],
    ["stands still", "GPS STANDS STILL", "GPS stands still.", /^Boat GPS has not moved/],
    ["has leapt", "GPS HAS JUMPED", "GPS has jumped.", /^Boat GPS has jumped/],
  ])(
    "because it %s, this device's own wakes the crew when she drags, and what is wrong is still told, also aloud",
    (lost, title, words, line) => {
      const { device } = ownGps(lost, dragged);
      // Sorted, because both alarms have to be there and their order does not matter here.
      expect(device.alarms.toSorted()).toEqual([`anchor-stall: ANCHOR WATCH: ${title}`, "drag: DRAGGING ANCHOR"]);
      expect(device.said).toContain(words);
      // The watch still rests on the boat's GPS. This device's own stands in for the judgement and
      // does not become the source.
      expect(device.state?.drag?.source).toEqual({ kind: "boat" });
      expect(device.out.watchLine).toMatch(line);
    },
  );

  it.each([
    ["is silent", "is just outside her circle", 25, 1],
    ["is silent", "has not yet dragged, and is down for a minute", -10, 60],
    ["stands still", "is just outside her circle", 25, 1],
    ["stands still", "has the siren on", 90, 10],
    ["has leapt", "is just outside her circle", 25, 1],
    ["has leapt", "has the siren on", 90, 10],
    ["is silent, and back standing still", "has the siren on", 90, 10],
  ])("because it %s, the siren also sounds after a restart while she %s", (lost, _, draggedS, downS) => {
    // 25 s and the 5 s that `ownGps` adds make 30 s of dragging, so she is at 45 m, 10 m outside.
    // With -10 she has not begun when the device ends, and lies at 70 m when it is back.
    const night = ownGps(lost, dragged, DRAGS_MS + draggedS * 1000);
    night.restart(downS * 1000);
    night.clock.pass(65_000);
    expect(night.device.sirenM).toBeDefined();
    // In the rows with 90 s this device's own GPS has her at about 185 m at the end. A distance
    // taken from the GPS that has leapt would be near 5000 m.
    expect(night.device.state?.drag?.distance).toBeLessThan(200);
  });

  const isLate = (lostMs: number) => lostMs > DRAGS_MS;
  it("this device's own stood still in the circle, tells her next place when she is far outside, and wakes the crew", () => {
    // A place that repeats to the digit could make this GPS look frozen too. Its first new place,
    // 150 m off, has to count all the same.
    const { device } = ownGps("is silent", (lostMs) => (isLate(lostMs) ? { farM: 150 } : { farM: 15, isStill: true }));
    expect(device.alarms).toContain("drag: DRAGGING ANCHOR");
  });

  it.each<[string, (lostMs: number) => OwnFix]>([
    ["lies in the circle as well", () => ({ farM: 15 })],
    ["was ashore before", () => ({ farM: 300 })],
    ["swings a little further", (lostMs) => ({ farM: isLate(lostMs) ? 44 : 15 })],
    ["leaps by miles", (lostMs) => ({ farM: isLate(lostMs) ? 5000 : 15 })],
    ["lies below deck, good to 60 m", (lostMs) => ({ farM: isLate(lostMs) ? 150 : 15, acc: 60 })],
    ["errs for some seconds now and then", (lostMs) => ({ farM: isLate(lostMs) && lostMs % 30_000 < 8000 ? 150 : 15 })],
  ])("one that %s wakes nobody", (_, own) => {
    // Late begins at 320 s, which leaves two minutes for a false alarm. None may come from 44 m, 9
    // m outside the circle, nor from 150 m that is good to 60 m, nor from errors that last 8 s in
    // every 30.
    expect(ownGps("stands still", own).device.alarms).toEqual(["anchor-stall: ANCHOR WATCH: GPS STANDS STILL"]);
  });
});

describe("a GPS that leaps 5 km within a second", () => {
  it.each<[string, number, readonly string[]]>([
    ["and back is told by a line", 5000, []],
    ["and stays there is told by a chime", 600_000, ["anchor-stall: ANCHOR WATCH: GPS HAS JUMPED"]],
  ])("%s", (_, leapsMs, alarms) => {
    const night = new Night();
    const sinceM = 125_000;
    const isAway = () => night.clock.m >= sinceM && night.clock.m < sinceM + leapsMs;
    night.everySecond(() => night.hear(gpsSentences.rmc(isAway() ? leapt(night) : night.boat(), night.gpsTime)));
    night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    night.clock.runTo(sinceM + 4500);
    // Also the short leap is still away at this moment. From about 20 m to about 5000 m on the
    // same side makes some 4980 m, hence a 4 and three digits.
    expect(night.device.out.watchLine).toMatch(/^Boat GPS has jumped by 4\d{3} m/);
    night.clock.pass(300_000);
    expect(night.device.alarms).toEqual(alarms);
  });

  it.each([
    ["while it is away", 30_000],
    ["as it leaps", -5000],
  ])("and is not believed after a restart %s", (_, awayMs) => {
    const night = new Night();
    const sinceM = 125_000;
    night.everySecond(() =>
      night.hear(gpsSentences.rmc(night.clock.m < sinceM ? night.boat() : leapt(night), night.gpsTime)),
    );
    night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    night.clock.runTo(sinceM + awayMs);
    // With -5000 the device goes down 5 s before the leap and is back 15 s after it. It can know
    // of the leap only by the last place from before, which therefore has to outlive the restart.
    night.restart(20_000);
    night.clock.pass(300_000);
    expect(night.device.alarms).not.toContain("drag: DRAGGING ANCHOR");
    expect(night.device.out.watchLine).toMatch(/^Boat GPS has jumped by 4\d{3} m/);
  });

  it("and began there, as after a cold start, is believed once it tells where she lies", () => {
    const night = new Night();
    // Here the far place comes first, so it is the step to the true one that looks like a leap.
    // That she lies near the anchor has to speak for it.
    const isAway = () => night.clock.m < 20_000;
    night.everySecond(() => night.hear(gpsSentences.rmc(isAway() ? leapt(night) : night.boat(), night.gpsTime)));
    night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
    night.clock.runTo(60_000);
    expect(night.device.out.watchLine).toBe("");
    night.drag();
    // Alarms told up to here are left out, and the drag has to add exactly one.
    const { length } = night.device.alarms;
    night.clock.pass(60_000);
    expect(night.device.alarms.slice(length)).toEqual(["drag: DRAGGING ANCHOR"]);
  });
});

it("a GPS that stands still in a calm has its chime, and the second GPS that sees her drag has another", () => {
  const night = new Night();
  night.everySecond(() => night.hear(gpsSentences.rmc(stuck(night), night.gpsTime)));
  // `replace` changes the first GP alone, which is the talker at the start of the body.
  night.everySecond(() => night.hear(changed(rmc(night), (body) => body.replace("GP", "GN"))), 400);
  const chimes = () => night.device.alarms.filter((alarm) => alarm.startsWith("anchor-stall")).length;
  night.device.command("anchor.drop", { ...night.anchor, radius: RADIUS_M, source: { kind: "boat" } });
  night.clock.pass(400_000);
  expect(chimes()).toBe(1);
  night.drag();
  night.clock.pass(60_000);
  // The first chime was for the GPS that stands still. Now the other one moves away from it, which
  // is news and has its own chime; ten more minutes must not bring a third.
  expect(chimes()).toBe(2);
  night.clock.pass(600_000);
  expect(chimes()).toBe(2);
});

describe("the sounder alarm", () => {
  /** The water falls by a metre in ten seconds, from 9 m on. */
  const fallingM = ({ clock }: Night, msPerM = 10_000) => Math.max(0.6, 9 - Math.max(0, clock.m - 90_000) / msPerM);
  const dpt = (night: Night, talker: string, depthM: number, source?: string) =>
    night.hear(
      changed(busSentences.dpt(depthM), (body) => body.replace(/^SDDPT,(.*),0.5/, `${talker}DPT,$1,`)),
      source,
    );
  const still = (night: Night) => ({ ...night.boat(), speedMps: 0 });
  const gps = (talker: string, source?: string) => (night: Night) => {
    night.hear(
      changed(gpsSentences.rmc(still(night), night.gpsTime), (body) => body.replace("GP", talker)),
      source,
    );
  };

  it.each<[string, Weather]>([
    [
      "sounds with two GPS that take turns",
      (night) => {
        // Moves the wall clock 4 s ahead. GPS time follows `m` and stays, so the sentences seem 4
        // s old to the device.
        night.clock.wallAheadMs += 4000;
        night.everySecond(() => gps("GP")(night));
        night.everySecond(() => gps("GN")(night), 400);
        night.everySecond(() => dpt(night, "SD", fallingM(night)));
      },
    ],
    ...[100, 900].map((delayMs): [string, Weather] => [
      `sounds with a second sounder that is stuck and speaks ${delayMs} ms later`,
      (night) => {
        night.everySecond(() => gps("GP")(night));
        night.everySecond(() => dpt(night, "SD", fallingM(night)));
        // At 100 ms the stuck 9 m is the latest word for nine tenths of each second, at 900 ms for
        // one tenth. The falling depth has to get through in both.
        night.everySecond(() => dpt(night, "II", 9), delayMs);
      },
    ]),
    [
      "sounds with another boat's sounder on the network",
      (night) => {
        night.everySecond(() => gps("GP", "nmea-udp://10.0.0.5:4000")(night));
        night.everySecond(() => dpt(night, "SD", fallingM(night), "nmea-udp://10.0.0.5:4000"));
        night.everySecond(() => dpt(night, "SD", 9, "nmea-udp://10.0.0.9:4000"), 900);
      },
    ],
    [
      "sounds with a second sounder of the server that is stuck",
      (night) => {
        const boat = new Server(night);
        night.everySecond(() => {
          boat.gps("GP", still(night));
          boat.depth("SD", fallingM(night));
          boat.depth("II", 9);
        });
      },
    ],
  ])("%s", (_, weather) => {
    const night = new Night();
    night.device.command("anchor.settings", { hullM: 12, draft: 2, alarmUkc: 1, groundAlarmMode: "sounder" });
    weather(night);
    // The falling sounder is at 8.5 m after this, and the alarm has to be armed already. After
    // another 65 s it is at 2 m, no more than the draft.
    night.clock.pass(90_000);
    expect(night.device.state?.depth?.sounder.arm).toBe("armed");
    night.clock.pass(65_000);
    expect(night.device.out.alarm).toMatchObject({ kind: "sounder" });
    // It sounds on, and does not begin anew with each sounder's word.
    night.clock.pass(20_000);
    // A few are allowed as the water goes on falling. One for each word of a sounder would make
    // about twenty in these 20 s.
    expect(night.device.alarms.filter((alarm) => alarm.startsWith("sounder")).length).toBeLessThan(4);
  });

  it("does not begin anew between the words of a good sounder that is heard seldom, beside one that is stuck", () => {
    const night = new Night();
    night.device.command("anchor.settings", { hullM: 12, draft: 2, alarmUkc: 1, groundAlarmMode: "sounder" });
    night.everySecond(() => gps("GP")(night));
    night.everySecond(() => dpt(night, "II", 9));
    night.everySecond(() => {
      // Heard every eighth second, so the stuck sounder says 9 m eight times between two of these
      // words, and the alarm has to outlast them. The water falls half as fast here: 3 m at 210 s,
      // 0.6 m at 258 s.
      if (Math.round(night.clock.m / 1000) % 8 === 0) dpt(night, "SD", fallingM(night, 20_000));
    }, 200);
    night.clock.pass(400_000);
    expect(night.device.alarms).toEqual(["sounder: SHALLOW — sounder", "sounder: AGROUND — sounder"]);
  });

  it("that one stuck sounder keeps from arming says so", () => {
    const night = new Night();
    night.device.command("anchor.settings", { hullM: 12, draft: 2, alarmUkc: 1, groundAlarmMode: "sounder" });
    night.everySecond(() => gps("GP")(night));
    night.everySecond(() => dpt(night, "SD", 9));
    // 0.4 m is less than the draft and 9 m far more, so the two cannot both be right. The line has
    // to name that as the reason.
    night.everySecond(() => dpt(night, "II", 0.4), 200);
    night.clock.pass(140_000);
    expect(night.device.out.watchLine).toContain("The depth sounders differ");
  });
});

it("an NMEA 2000 GPS that says that it has no fix is not believed", () => {
  const night = new Night();
  let method = "GNSS fix";
  const { lat, lon } = night.anchor;
  const place = { Latitude: lat, Longitude: lon };
  night.everySecond(() => {
    const quality = {
      Method: method,
      "GNSS type": "GPS",
      "Number of SVs": 9,
      HDOP: 0.9,
      PDOP: 1,
      "Reference Stations": 0,
    };
    // This message tells whether there is a fix. The one after it goes on with a place and has no
    // field to call it worthless, so the word given here has to hold for both.
    bus(night, 3, 129029, { ...quality, ...(method === "no GNSS" ? {} : place) });
    bus(night, 3, 129025, place);
  });
  night.clock.pass(10_000);
  expect(night.device.state?.instruments?.position).toMatchObject({ talker: "N2" });
  method = "no GNSS";
  night.clock.pass(2000);
  // The place has to be gone within 2 s, and below it has to be back as quickly once there is a
  // fix again.
  expect(night.device.state?.instruments?.position).toBeUndefined();
  method = "GNSS fix";
  night.clock.pass(2000);
  expect(night.device.state?.instruments?.position).toMatchObject({ talker: "N2" });
});

it.each([
  [80, 40, 1],
  [80, 100, 0],
  [49, 40, 0],
])("positions that may be off by %d m in a circle of %d m: %d chimes", (acc, radius, chimes) => {
  const { clock, device, anchor } = new Night();
  device.command("anchor.drop", { ...anchor, radius, source: { kind: "self" } });
  // Below deck each GPS is as coarse for a moment.
  const speak = (accuracyM: number) => {
    const { lat, lon } = localDestination(anchor.lat, anchor.lon, 5 + Math.sin(clock.m) * 3, 90);
    device.receive({ kind: "fix", source: "gps", lat, lon, fixTime: clock.now(), acc: accuracyM });
    clock.pass(1000);
  };
  // Ten fixes good to 5 m among 290 coarse ones: one in each half minute is enough to keep the
  // watch quiet.
  for (let second = 0; second < 300; second += 1) speak(second % 30 === 0 ? 5 : 500);
  expect(device.alarms).toEqual([]);
  // Now no good fix comes between. 80 m is twice the circle of 40 m and has its chime, but has
  // none in a circle of 100 m. 49 m in 40 m has none either, so a little more than the radius is
  // not enough.
  for (let second = 0; second < 300; second += 1) speak(acc);
  expect(device.out.watchLine.includes(`only good to ${acc} m`)).toBe(chimes > 0);
  expect(device.alarms).toEqual(Array(chimes).fill("anchor-stall: ANCHOR WATCH: POSITION IMPRECISE"));
  expect(device.said).toEqual(Array(chimes).fill("Position imprecise."));
});
