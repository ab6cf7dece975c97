/*
 * Checks how wind readings turn into a true wind, a waiting text and a remembered source. The
 * cases share a few fixed readings, taken one second before NOW, and spread them into new objects
 * instead of changing them. Wall time and monotonic time are passed in as plain numbers, so ages
 * come out exact and no case has to wait. Where a case calls one object several times, the order
 * matters, because a call starts from what the earlier ones left.
 */
import { describe, expect, it } from "vitest";
import { instruments } from "../i18n/en/instruments.ts";
import { useEnglish } from "../i18n/index.ts";
import type { HeadingReading, WindAngleReading, WindDirectionReading } from "../nmea/reading.ts";
import { TrueWindHeadingPairing, trueWindNow, windWaitingText } from "./trueWindNow.ts";
import { ChosenInstrumentSource } from "./windSource.ts";

// The words expected below are English, so the texts are registered before a case runs.
useEnglish([instruments]);

const NOW = 1_800_000_000_000;
const stamp = { talker: "WI", time: NOW - 1000 };
const wind = { speedKt: 12, speedMps: 6.2 };
const angle: WindAngleReading = { ...stamp, ...wind, source: "MWV", angleDeg: 300 };
const direction: WindDirectionReading = { ...stamp, ...wind, source: "MWD" };
const unknown = { declinationDeg: null, twaHeadingDeg: null };

describe("the true wind", () => {
  it.each([
    ["a true direction", { trueWindDirection: { ...direction, directionTrueDeg: 210 } }, unknown, { fromDeg: 210 }],
    [
      "a magnetic direction with the declination",
      { trueWindDirection: { ...direction, directionMagneticDeg: 358 } },
      { ...unknown, declinationDeg: 5 },
      { fromDeg: 3, source: "MWD" },
    ],
    [
      "a magnetic direction without one gives way to the angle",
      { trueWindDirection: { ...direction, directionMagneticDeg: 10 }, trueWindAngle: angle },
      { ...unknown, twaHeadingDeg: 90 },
      { fromDeg: 30, source: "TWA", sentence: "MWV" },
    ],
    ["an angle without a heading", { trueWindAngle: angle }, unknown, { angleDeg: 300, speedKt: 12 }],
  ])("%s", (_, snapshot, bearings, expected) => {
    // Bearings wrap at 360: 358 + 5 = 363 gives 3, and 300 + 90 = 390 gives 30. Only the fields
    // named in a row are compared.
    expect(trueWindNow(snapshot, NOW, 5000, bearings)).toMatchObject(expected);
  });

  it("is none once its reading is old", () => {
    // The reading is from NOW - 1000, so its age here is exactly 5000 ms: reaching the limit
    // already counts as old.
    expect(trueWindNow({ trueWindAngle: angle }, NOW + 4000, 5000, unknown)).toBeNull();
  });

  it("keeps the heading found for an angle, and looks again where there was none", () => {
    const pairing = new TrueWindHeadingPairing();
    const heading: HeadingReading = { ...stamp, source: "HDT", trueDeg: 77 };
    const asked: number[] = [];
    const at = (answer: number | null) => (time: number) => {
      asked.push(time);
      return answer;
    };
    expect(pairing.heading(angle, at(null), heading)).toBeNull();
    expect(pairing.heading(angle, at(77), heading)).toBe(77);
    // A copy with the same time still gets 77 and not 80, so the match does not hang on object
    // identity.
    expect(pairing.heading({ ...angle }, at(80), heading)).toBe(77);
    // Three calls asked only twice: the null was not kept, the 77 was.
    expect(asked).toEqual([angle.time, angle.time]);
    // A heading 1001 ms older than its angle gives none, though the lookup would answer 80.
    expect(pairing.heading({ ...angle, time: NOW }, at(80), { ...heading, time: NOW - 1001 })).toBeNull();
  });

  it.each([
    [{}, null, "waiting for wind"],
    [{ trueWindWhy: "needs GPS motion" }, null, "needs GPS motion"],
    [{ apparentWind: { ...stamp, ...wind, source: "MWV" } }, null, "needs apparent angle"],
    [{ apparentWind: angle }, null, "waiting for true wind"],
    [{ apparentWind: angle }, { fromDeg: 3 }, ""],
    [{ apparentWind: angle }, {}, "needs true wind angle"],
    [{}, { fromDeg: 3 }, "waiting for apparent wind"],
  ])("%o with %o shows %s", (snapshot, trueWind, words) => {
    // A null stays null, while {} becomes a wind with speed but neither direction nor angle.
    const common = { ...wind, time: NOW, source: "MWD", sentence: "MWD", talker: "WI" };
    expect(windWaitingText(snapshot, NOW, trueWind && { ...common, ...trueWind })).toBe(words);
  });
});

describe("the source of the wind", () => {
  const sources = { apparentWind: { deviceId: "b", name: "Bert" } };
  const relayed = { apparentWind: { ...angle, deviceId: "b" } };

  it("is named while it is silent, and forgotten after ten minutes", () => {
    const source = new ChosenInstrumentSource();
    expect(source.update({}, {}, NOW, 0)).toEqual({ visible: false, why: "" });
    expect(source.update(relayed, sources, NOW, 10_000)).toEqual({ visible: true, why: "" });
    // Heard at 10 000 from a reading one second old, the wind counts from 9 000, and 30 000 - 9
    // 000 makes 21 s. The name is a remembered one, as the sources are empty by now.
    expect(source.update(relayed, {}, NOW + 20_000, 30_000).why).toBe("no wind from Bert for 21 s");
    // This is 599 999 ms of silence; the next millisecond completes the 600 000 that end the
    // memory.
    expect(source.update({}, {}, NOW, 608_999).visible).toBe(true);
    expect(source.update({}, {}, NOW, 609_000)).toEqual({ visible: false, why: "" });
  });

  it("does not count while it is left out", () => {
    const source = new ChosenInstrumentSource();
    const own = { apparentWind: angle };
    source.update(own, {}, NOW, 0);
    // The angle carries no device id and so counts under this one. Forgetting clears the memory
    // and also bars new readings until the id is included again.
    source.forget("@local");
    expect(source.update(own, {}, NOW, 0).visible).toBe(false);
    source.include("@local");
    expect(source.update(own, {}, NOW, 0).visible).toBe(true);
  });
});
