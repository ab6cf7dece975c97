/*
 * Checks the way from single compass readings to the heading the boat is drawn with. It first
 * tries the parts alone: conversion to true degrees, rank, and how long a reading stands given its
 * source's rhythm. HeadingSources then combines them, and its tests depend on the order of calls,
 * because noting a reading and asking for a heading both change what it remembers.
 */
import { describe, expect, it } from "vitest";
import { magneticDeclination } from "../position/magnetic/wmm.ts";
import { HeadingCadence, HeadingSources, headingRank, trueHeading } from "./heading.ts";
import type { HeadingReading } from "./reading.ts";

const T0 = Date.UTC(2026, 5, 1);
/** The declination here is some 14 degrees west. */
const AT = { lat: 41, lon: -71 };

function reading(source: string, time: number, deg: number, talker = "HC"): HeadingReading {
  return { source, talker, time, ...(source === "HDT" ? { trueDeg: deg } : { magneticDeg: deg }) };
}

describe("trueHeading", () => {
  it("adds the declination of the place and date to a magnetic heading", () => {
    const declination = magneticDeclination(AT.lat, AT.lon, new Date(T0));
    expect(declination.ok && declination.deg).toBeLessThan(-10);
    const heading = trueHeading(reading("HDM", T0, 5), AT, new Date(T0));
    // Some 14 degrees west turns 5 into about -9, which wraps to 351, so the expected sum starts
    // from 365.
    expect(heading).toBeCloseTo(365 + (declination.ok ? declination.deg : 0), 6);
  });

  it.each([
    ["a true heading needs no place", reading("HDT", T0, 90), null, 90],
    ["a magnetic one does", reading("HDM", T0, 90), null, null],
    ["a reading may hold neither", { source: "HDG", talker: "HC", time: T0, variationDeg: 3 }, AT, null],
  ])("%s", (_, given, at, expected) => {
    expect(trueHeading(given, at, new Date(T0))).toBe(expected);
  });

  it("gives nothing once the magnetic model has run out", () => {
    expect(trueHeading(reading("HDM", T0, 90), AT, new Date(Date.UTC(2031, 0, 1)))).toBeNull();
  });
});

it("ranks true headings above magnetic ones with their own variation, and those above the rest", () => {
  // An HDG without variation ranks no higher than an HDM.
  const ranks = [reading("HDT", T0, 1), { ...reading("HDG", T0, 1), variationDeg: 2 }, reading("HDG", T0, 1)];
  expect([...ranks, reading("HDM", T0, 1)].map(headingRank)).toEqual([3, 2, 1, 1]);
});

// The limit is three times the median gap, but at least 2000 ms: gaps of 100 would give 300, so
// 2000 stands. One pause of 5000 among gaps of 1000 does not move the median. Of 0, 1500 and -200
// only 1500 is kept, as a time that does not advance is ignored.
it.each([
  { gaps: [], staleMs: 2000 },
  { gaps: [100, 100, 100], staleMs: 2000 },
  { gaps: [1000, 1000], staleMs: 3000 },
  { gaps: [1000, 1000, 5000], staleMs: 3000 },
  { gaps: [0, 1500, -200], staleMs: 4500 },
  // Only the last nine count.
  { gaps: [...Array(9).fill(9000), ...Array(9).fill(1000)], staleMs: 3000 },
])("lets readings stand for $staleMs ms after gaps of $gaps", ({ gaps, staleMs }) => {
  const cadence = new HeadingCadence();
  let at = T0;
  cadence.note(at);
  for (const gap of gaps) {
    at += gap;
    cadence.note(at);
  }
  expect(cadence.staleMs()).toBe(staleMs);
});

describe("HeadingSources", () => {
  it("takes the best fresh compass and returns to it", () => {
    const sources = new HeadingSources();
    sources.note(reading("HDT", T0, 90));
    sources.note(reading("HDM", T0 + 5000, 200));
    expect(sources.heading(AT, { time: T0 + 1000 })).toBe(90);
    const magnetic = trueHeading(reading("HDM", T0, 200), AT, new Date(T0 + 5000));
    // The true compass is now 5000 ms old and, with no gap known yet, stands for only 2000, so the
    // lower rank takes over.
    expect(sources.heading(AT, { time: T0 + 5000 })).toBeCloseTo(magnetic ?? Number.NaN, 6);
    sources.note(reading("HDT", T0 + 5500, 95));
    expect(sources.heading(AT, { time: T0 + 5500 })).toBe(95);
  });

  it("stays with one of two equal compasses until it falls silent", () => {
    const sources = new HeadingSources();
    // HE is noted first, and at equal rank the first one in the map is chosen.
    const both = (time: number) => {
      sources.note(reading("HDT", time, 10, "HE"));
      sources.note(reading("HDT", time + 10, 20, "GP"));
    };
    both(T0);
    expect(sources.heading(AT, { time: T0 + 100 })).toBe(10);
    sources.note(reading("HDT", T0 + 4000, 20, "GP"));
    expect(sources.heading(AT, { time: T0 + 4000 })).toBe(20);
    both(T0 + 5000);
    // HE is fresh again here, but GP was chosen while HE was silent, and an equal rank does not
    // displace the one in use.
    expect(sources.heading(AT, { time: T0 + 5100 })).toBe(20);
  });

  it("counts a reading that is a little newer than the fix, but not one from before the clock was set back", () => {
    const sources = new HeadingSources();
    sources.note(reading("HDT", T0 + 300, 90));
    expect(sources.heading(AT, { time: T0 })).toBe(90);
    expect(sources.heading(AT, { time: T0 - 3_600_000 })).toBeNull();
    // A jump this far back starts the source anew. Otherwise the reading would be dropped as late,
    // and the compass would stay silent until the clock caught up.
    sources.note(reading("HDT", T0 - 3_600_000, 45));
    expect(sources.heading(AT, { time: T0 - 3_600_000 })).toBe(45);
  });

  it("asks the magnetic model for the date of GPS time, not of a computer that has lost it", () => {
    const sources = new HeadingSources();
    sources.note({ ...reading("HDM", 1000, 200), observedAt: T0 });
    const magnetic = trueHeading(reading("HDM", T0, 200), AT, new Date(T0));
    // Without this check two nulls would satisfy the next expectation.
    expect(magnetic).not.toBeNull();
    expect(sources.heading(AT, { time: 1000, observedAt: T0 })).toBe(magnetic);
  });

  it("ignores a reading that comes late", () => {
    const sources = new HeadingSources();
    sources.note(reading("HDT", T0, 90));
    // Half a second back is too little to count as a clock set back, so the reading is merely
    // late.
    sources.note(reading("HDT", T0 - 500, 45));
    expect(sources.heading(AT, { time: T0 })).toBe(90);
  });

  it("does not grow with the names that it hears", () => {
    const sources = new HeadingSources();
    for (let i = 0; i < 1000; i++) sources.note(reading("HDT", T0 + i, i % 360, `X${i}`));
    // The map is private to the type checker only, so it can be read by name. The bound is looser
    // than the class's own limit of 32.
    expect(Reflect.get(sources, "sources").size).toBeLessThan(100);
    expect(sources.heading(AT, { time: T0 + 1000 })).not.toBeNull();
  });
});
