/*
 * Simulates receivers that speak once a second and checks whose position the snapshot shows.
 * Sentences are parsed, given a sender and applied one after another to a snapshot that is carried
 * along, since the choice depends on what was heard before. The result is one name a second,
 * shortened to runs such as "GP 12, GN 28", so an expected text shows at which second the position
 * changes hands.
 */
import { describe, expect, test } from "vitest";
import { applyNmeaReading, onlyReceivers } from "./applyReading.ts";
import type { InstrumentSnapshot } from "./reading.ts";
import { expectedReceiver } from "./receivers.ts";
import { saidBy } from "./senders.ts";
import { parseNmeaSentence } from "./sentences/parseSentence.ts";

const T = Date.UTC(2026, 5, 1, 12);
const SPOT = { lat: 10, lon: -60, radiusM: 40 };
const OWN = "nmea-udp://10.0.0.5";
const OTHER = "nmea-udp://10.0.0.9";

/**
 * `rmc` and `gga` tell the spot itself, `far` a place 0.1 minutes of latitude north of it: about
 * 185 m, well outside the circle of 40 m. `gga` has no speed.
 */
const SENTENCES = {
  rmc: "RMC,,A,1000.000,N,06000.000,W,5,90,,,,A",
  gga: "GGA,,1000.000,N,06000.000,W,1,09,0.9",
  far: "RMC,,A,1000.100,N,06000.000,W,5,90,,,,A",
};

/** A receiver that speaks once a second from one second to another. */
interface Talk {
  /**
   * Put before the sentence, it comes back as the talker of the reading, and so names the receiver
   * in the results.
   */
  readonly by: string;
  readonly sender?: string;
  readonly says?: keyof typeof SENTENCES;
  readonly from?: number;
  /**
   * The first second that is silent again: from 0 to 10 the last sentence comes in second 9.
   */
  readonly to?: number;
}

/**
 * No second reaches it, so the anchor spot stays null for the whole run.
 */
const NEVER = Number.POSITIVE_INFINITY;

/** Who gives the boat's position in each second. An anchor is set from the second `anchoredS` on. */
function followed(
  seconds: number,
  talks: readonly Talk[],
  anchoredS = NEVER,
  start: InstrumentSnapshot = {},
): string[] {
  let snapshot = start;
  return Array.from({ length: seconds }, (_, s) => {
    for (const [i, { by, sender, says = "rmc", from = 0, to = seconds }] of talks.entries()) {
      if (s < from || s >= to) continue;
      // Each talk has its own offset by its place in the list, 400 ms after the one before. The
      // order of the list thus decides who is heard first in a second.
      const result = parseNmeaSentence(`$${by}${SENTENCES[says]}`, T + s * 1000 + i * 400);
      if (result.ok)
        snapshot = applyNmeaReading(snapshot, saidBy(result.reading, sender), s >= anchoredS ? SPOT : null);
    }
    const { position, motion } = snapshot;
    // Position and speed must come from one receiver at every moment, also while they change
    // hands.
    if (position && motion) expect(motion.talker).toBe(position.talker);
    return position ? position.talker : "nobody";
  });
}

/** Who, and for how many seconds on end: "GP 3, GN 2". */
function runs(who: readonly string[]): string {
  // A run starts where the name differs from the one before: GP, GP, GN gives the starts 0 and 2,
  // and so "GP 2, GN 1".
  const starts = who.flatMap((one, i) => (one === who[i - 1] ? [] : [i]));
  return starts.map((at, i) => `${who[at]} ${(starts[i + 1] ?? who.length) - at}`).join(", ");
}

describe("of two receivers aboard the position and speed stay with one", () => {
  // GP is last heard at 9.0 s. When GN speaks at 11.4 s that is 2.4 s ago, at 12.4 s it is 3.4 s,
  // so GP keeps 12 seconds. Back at 15, it counts again from 25, after ten steady seconds;
  // stretches of five and seven seconds do not suffice. One that lost only its speed returns at
  // once, as its positions never stopped.
  test.each<[string, readonly Talk[], string]>([
    ["that was heard first", [{ by: "GP" }, { by: "GN" }], "GP 40"],
    ["that tells a speed", [{ by: "GN", says: "gga" }, { by: "GP" }], "GP 40"],
    ["until it was silent for three seconds", [{ by: "GP", to: 10 }, { by: "GN" }], "GP 12, GN 28"],
    [
      "and go back to it once it speaks steadily",
      [{ by: "GP", to: 10 }, { by: "GN" }, { by: "GP", from: 15 }],
      "GP 12, GN 13, GP 15",
    ],
    [
      "and come back to one whose speed was lost for some seconds",
      [{ by: "GP", to: 10 }, { by: "GN" }, { by: "GP", says: "gga", from: 10, to: 20 }, { by: "GP", from: 20 }],
      "GP 15, GN 5, GP 20",
    ],
    [
      "and not before",
      [{ by: "GP", to: 10 }, { by: "GN" }, { by: "GP", from: 15, to: 20 }, { by: "GP", from: 25, to: 32 }],
      "GP 12, GN 28",
    ],
  ])("%s", (_, talks, expected) => expect(runs(followed(40, talks))).toBe(expected));

  test("also after this device slept for minutes, and hears of a position first and of a speed later", () => {
    const awake = { from: 120, to: 140 };
    const talks: Talk[] = [
      { by: "GP", to: 10 },
      { by: "GN", to: 10 },
    ];
    // In second 120 GP tells a position only, while GN already has a speed; GP's speed follows
    // from 121. `to` and `from` must stand after the spread to override its values.
    talks.push({ by: "GP", says: "gga", ...awake, to: 121 }, { by: "GN", ...awake }, { by: "GP", ...awake, from: 121 });
    // Only the last second is checked: who counts just after waking is left open.
    expect(followed(140, talks).at(-1)).toBe("GP");
  });
});

// The position lapses five seconds after GP's last sentence at 9.0 s, hence "GP 14". GN may stand
// in from 54.4 s, 45.4 s after it. A lost speed alone does not move the position at anchor, though
// it does when no anchor is set.
test.each<[string, readonly Talk[], string]>([
  [
    "a short silence",
    [
      { by: "GP", to: 10 },
      { by: "GN", says: "far" },
      { by: "GP", from: 30 },
    ],
    "GP 14, nobody 16, GP 40",
  ],
  [
    "a lost speed",
    [
      { by: "GP", to: 10 },
      { by: "GN", says: "far" },
      { by: "GP", says: "gga", from: 10 },
    ],
    "GP 70",
  ],
  [
    "45 seconds of silence",
    [
      { by: "GP", to: 10 },
      { by: "GN", says: "far" },
    ],
    "GP 14, nobody 40, GN 16",
  ],
])("at anchor one aboard that tells another place stands in only after 45 seconds: %s", (_, talks, expected) => {
  expect(runs(followed(70, talks, 0))).toBe(expected);
});

test("how far another receiver errs says nothing of the position that counts", () => {
  let snapshot: InstrumentSnapshot = {};
  const says = (text: string, sender: string) => {
    const result = parseNmeaSentence(text, T);
    if (result.ok) snapshot = applyNmeaReading(snapshot, saidBy(result.reading, sender));
  };
  // Both senders use the talker GP, so only the sender tells them apart. The worse one speaks last
  // and must not overwrite the values of the first.
  for (const [sender, hdop, errorM] of [
    [OWN, 0.9, 3],
    [OTHER, 40, 300],
  ] as const) {
    says(`$GPGGA,,1000.000,N,06000.000,W,1,09,${hdop}`, sender);
    says(`$GPGST,,,,,,${errorM},0,9`, sender);
  }
  expect(snapshot).toMatchObject({ hdop: { hdop: 0.9 }, gpsError: { horizontalErrorM: 3 } });
});

test("after a restart the position stays with the receiver that gave it", () => {
  const talks = [{ by: "GN" }, { by: "GP", from: 2 }];
  // GN tells the right place for two seconds and still gives no position, because GP is expected.
  expect(runs(followed(20, talks, 0, { _receivers: expectedReceiver("GP", T) }))).toBe("nobody 2, GP 18");
});

test("a speed that was stamped just before this device's clock was set on is no old one", () => {
  let snapshot: InstrumentSnapshot = {};
  const hear = (sentence: string, time: number) => {
    const result = parseNmeaSentence(sentence, time);
    if (result.ok) snapshot = applyNmeaReading(snapshot, result.reading, SPOT);
  };
  // Position and speed come in separate sentences here, so the stamp of one can lag behind the
  // other.
  const second = (at: number) => {
    hear(`$GP${SENTENCES.gga}`, at);
    hear("$GPVTG,90,T,,M,5,N,9.3,K,A", at);
  };
  for (let s = 0; s < 70; s += 1) second(T + s * 1000);
  const hourMs = 3_600_000;
  snapshot = onlyReceivers(snapshot, hourMs);
  hear(`$GP${SENTENCES.gga}`, T + hourMs + 70_000);
  // This speed still bears the time before the clock went on by an hour, and looks an hour old
  // beside the position just heard. GN then offers both at once, and must not take over.
  hear("$GPVTG,90,T,,M,5,N,9.3,K,A", T + 70_000);
  hear(`$GN${SENTENCES.rmc}`, T + hourMs + 70_400);
  second(T + hourMs + 71_000);
  expect(snapshot.position?.talker).toBe("GP");
});

test("a link that stalls for three seconds changes nothing", () => {
  // Speech and silence take turns: 0 to 13, 16 to 26 and 29 to 40 are spoken, the gaps between are
  // silent for everyone. GN is the first to be heard after a gap, when GP has been silent for more
  // than three seconds, but so was the whole link.
  const stalls = [0, 13, 16, 26, 29];
  const talks = stalls.flatMap((from, i) => {
    const to = stalls[i + 1] ?? 40;
    // Of what waited, the other one's comes first.
    return i % 2 === 0
      ? [
          { by: "GN", from, to },
          { by: "GN", says: "gga" as const, from, to },
          { by: "GP", from, to },
        ]
      : [];
  });
  // GN also speaks first at the start, so GP has to be named as the expected receiver.
  expect(runs(followed(40, talks, NEVER, { _receivers: expectedReceiver("GP", T) }))).toBe("GP 40");
});

describe("another address of the network may be another boat", () => {
  const own: Talk = { by: "GP", sender: OWN, to: 10 };
  const later = { by: "GN", sender: OTHER, from: 12 };
  const third = { by: "GL", sender: "nmea-udp://10.0.0.7", from: 15 };
  // The own receiver is last heard at 9.0 s. From the spot another address may follow at 54.4 s,
  // after 45 seconds; from beyond the circle at 189.4 s, after three minutes. Having been heard
  // beside the own one at anchor, or at another place before it was set, rules an address out.
  test.each<[string, number, readonly Talk[], string]>([
    ["while no anchor is set it stands in at once", NEVER, [own, { ...later, from: 0 }], "GP 12, GN 238"],
    ["at anchor it may be the own gateway's new one after 45 seconds", 0, [own, later], "GP 14, nobody 40, GN 196"],
    ["never one that was heard beside it", 0, [own, { ...later, from: 0 }], "GP 14, nobody 236"],
    [
      "nor one that was heard beside it before the anchor was set",
      30,
      [own, { ...later, says: "far", from: 0 }],
      "GP 12, GN 18, nobody 220",
    ],
    ["but one that told the same place then", 30, [own, { ...later, from: 0 }], "GP 12, GN 238"],
    [
      "also when that one is heard beside the new one",
      0,
      [own, later, { ...third, from: 0 }],
      "GP 14, nobody 40, GN 196",
    ],
    ["and none of two", 0, [own, later, third], "GP 14, nobody 236"],
    [
      "but the one of two that speaks from where she lay",
      0,
      [own, { ...third, says: "far", from: 12 }, { ...later, from: 15 }],
      "GP 14, nobody 40, GN 196",
    ],
    ["from beyond the circle after three minutes", 0, [own, { ...later, says: "far" }], "GP 14, nobody 175, GN 61"],
  ])("%s", (_, anchoredS, talks, expected) => {
    // 250 seconds outlast the three minutes as well, so "nobody 236" shows that the longer wait
    // does not help either.
    expect(runs(followed(250, talks, anchoredS))).toBe(expected);
  });

  // With no own receiver to wait for, an address at the spot counts from the first second, and one
  // beyond the circle after 180 seconds.
  test.each([
    ["far", "nobody 180, GN 20"],
    ["rmc", "GN 200"],
  ] as const)("also where the own one never spoke: %s", (says, expected) => {
    expect(runs(followed(200, [{ by: "GN", sender: OTHER, says }], 0))).toBe(expected);
  });

  test("after a restart, too", () => {
    const talks = [
      { by: "GN", sender: OTHER },
      { by: "GP", sender: OWN, from: 5 },
    ];
    expect(runs(followed(20, talks, 0, { _receivers: expectedReceiver(`${OWN} GP`, T) }))).toBe("nobody 5, GP 15");
    // Here the other address is named as one heard beside the own. It stays out even after 60
    // seconds, past the 45 that would otherwise let it in.
    const silent = { _receivers: expectedReceiver(`${OWN} GP`, T, [OTHER]) };
    expect(runs(followed(60, talks.slice(0, 1), 0, silent))).toBe("nobody 60");
  });
});
