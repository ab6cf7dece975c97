/*
 * Checks the exact English sentences that a spot's card and its one-line form give for made-up
 * probe answers and statuses. Small builders fill in a complete default, and each case states only
 * what differs from it. Verdicts go through verdictWords, depths through depthWords, chartedWords
 * and spotDepthText, and the bottom through seabedWords. The language is shared by all tests here,
 * so the one that switches to German must switch back.
 */
import { expect, test } from "vitest";
import { emptyProbeResult, type ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { OfficialSpot } from "../../../src/data/charts/officialSpot.ts";
import { deData } from "../../../src/i18n/de/data.ts";
import { chart } from "../../../src/i18n/en/chart.ts";
import { compute } from "../../../src/i18n/en/compute.ts";
import { data } from "../../../src/i18n/en/data.ts";
import { format } from "../../../src/i18n/en/format.ts";
import { map } from "../../../src/i18n/en/map.ts";
import { readout } from "../../../src/i18n/en/readout.ts";
import { setLang, useEnglish } from "../../../src/i18n/index.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import type { TideInfo } from "../../../src/tide/tideModel.ts";
import type { SpotStatus } from "../../model/spot/spotStatus.ts";
import { chartedWords } from "./chartedWords.ts";
import { seabedWords } from "./seabedWords.ts";
import { spotDepthText } from "./spotDepthText.ts";
import { depthWords, heedChart, verdictWords } from "./spotWords.ts";

// Runs before the tests, which look up their texts through t(). The compute texts matter for more
// than wording: refusedHead compares the reason with one of them to tell "too deep" from "no
// room".
useEnglish([chart, compute, data, format, map, readout]);
/**
 * Without a preview or a tide, low water has no hour, so the heads say "at low water".
 */
const NOW = { previewAt: null, tide: null };

/** Good water 8 m deep, unless it is said otherwise. */
const answer = (change: Partial<ProbeAnswer>): ProbeAnswer => ({
  ...emptyProbeResult({ id: 1, lon: 0, lat: 0 }, "Room to swing clear", "known", true),
  ...{ known: true, water: true, feasible: true, currentDepth: 8.04, lowDepth: 7, highDepth: 9, underKeel: 5.2 },
  ...{ rodeDeployed: 50, sternRadius: 60, swingRadius: 70, clearanceBuffer: 120 },
  ...change,
});
/**
 * The change is spread last, so a case can override the reason or the refusal itself.
 */
const refused = (reason: string, change: Partial<ProbeAnswer> = {}) => answer({ feasible: false, reason, ...change });

// The defaults leave 120 m of clearance, which is not under 50 m, so only the vertical figure is
// told. With 12 m the head adds the room inside the swing circle: 70 - 60 + 12 = 22 m. A refusal
// repeats its reason in the notes only if the head does not contain it, and names the chain only
// if depth is known and nothing is left unconfirmed.
test.each([
  ["room", answer({}), "good", "Let out 50 m of chain. Clears charted bottom 5.2 m vertically.", []],
  [
    "a danger not far off",
    answer({ clearanceBuffer: 12 }),
    "good",
    "Let out 50 m of chain. Clears charted bottom 5.2 m vertically, 22 m horizontally.",
    [],
  ],
  [
    "too shallow",
    refused("Dries or too shallow at low water", { shortfall: 0.4 }),
    "bad",
    "Charted bottom 0.4 m too shallow at low water",
    ["Dries or too shallow at low water", "It would take 50 m of chain."],
  ],
  [
    "a pier",
    refused("No room — too close to a pier", { clearanceBuffer: -7 }),
    "bad",
    "The circle reaches charted shallows or a hazard by 7 m",
    ["No room — too close to a pier", "It would take 50 m of chain."],
  ],
  [
    "too deep, with a danger near as well",
    refused("Too deep or too steep for your scope with the chain aboard", { clearanceBuffer: -7 }),
    "bad",
    "Too deep or too steep for your scope with the chain aboard",
    ["It would take 50 m of chain."],
  ],
  [
    "hazards on their way",
    refused("Checking charted hazards — can't confirm", { unconfirmed: "checking" }),
    "unsure",
    "Checking charted hazards…",
    [],
  ],
  [
    "an unsure depth",
    refused("Depth not known well enough", { unconfirmed: "depth" }),
    "unsure",
    "No anchoring verdict: Depth not known well enough",
    [],
  ],
  ["no depth", refused("No depth data here", { known: false, water: false }), "bad", "No depth data here", []],
  ["land", refused("Land — above high water", { water: false }), "bad", "Land — above high water", []],
  [
    "a tide that is looked up",
    refused("Loading the tide…", { known: false, water: false, tideStatus: "pending" }),
    "unsure",
    "Loading the tide…",
    [],
  ],
] as const)("a spot with %s", (_, probe, verdict, head, notes) => {
  // toMatchObject ignores fields that are not listed, such as figures and warnings, but the notes
  // must match in full: an empty list allows none.
  expect(verdictWords(probe, DEFAULT_PARAMS, NOW)).toMatchObject({ verdict, head, notes });
});

/**
 * A null d2 leaves the area without a lower limit, which is worded "2.0 m or more". The const
 * assertion keeps "area" a literal type, as the union of kinds needs.
 */
const OPEN = { kind: "area", d1: 2, d2: null } as const;
const official = (change: Partial<OfficialSpot>): OfficialSpot => ({
  region: { id: "bay", name: "Bay", soundingDatum: "LAT", archive: "bay.pmtiles", bounds: [0, 0, 1, 1] },
  ...{ cell: "A1", cellInfo: null, what: OPEN, catzoc: 2, surveyYears: null, otherDatum: null, nonTidal: null },
  ...change,
});
/**
 * levelM is the water level added to charted depths, and null means that none is known. The
 * default applies only to undefined, so a null passed in stays null. With 0.5, a channel dredged
 * to 7.5 m reads 8.0 m, while the area shows the 7.3 m of shownM.
 */
const charted = (change: Partial<OfficialSpot>, levelM: number | null = 0.5, isSurveyed = false): SpotStatus => ({
  ...{ kind: "charted", spot: official(change), levelM, shownM: 7.3, isSurveyed },
});

// The same feasible answer is judged on two charts. On the open area heedChart hands it back
// unchanged; on unsurveyed water it is replaced by an empty result, so the good depth from another
// source gives neither a verdict of "good" nor any figures.
test("there is no room for a boat where the official chart says that nobody surveyed", () => {
  const wordsOn = (what: OfficialSpot["what"]) =>
    verdictWords(heedChart(answer({}), charted({ what })), DEFAULT_PARAMS, NOW);
  expect(wordsOn(OPEN)).toMatchObject({ verdict: "good" });
  expect(wordsOn({ kind: "unsurveyed" })).toMatchObject({
    ...{ verdict: "bad", head: "No depth data here: Unsurveyed", figures: [] },
  });
});

// A status with a figure gives its value and unit, any other gives the head. The sheet of another
// datum still carries 7.3 m in shownM, and the row makes sure that this number is not shown.
test.each<[string, SpotStatus, string]>([
  ["a depth with its tide", { kind: "depth", depthM: 4.9, hasTide: true, source: "BlueTopo" }, "4.9 m"],
  ["land", { kind: "land" }, "Land"],
  ["a tide on its way", { kind: "tide-pending" }, "Loading tide…"],
  ["water of no chart", { kind: "no-chart", isCharted: true }, "No chart here"],
  ["a charted area", charted({}), "7.3 m"],
  ["a channel", charted({ what: { kind: "dredged", d1: 7.5, name: "West" } }), "8.0 m"],
  ["a sheet of another datum", charted({ otherDatum: "MLLW" }), "Charted on MLLW, not LAT: depth not shown"],
  ["water that nobody surveyed", charted({ what: { kind: "unsurveyed" } }), "Unsurveyed"],
])("in a few words: %s", (_, status, words) => {
  expect(spotDepthText(status)).toBe(words);
});

// The third argument tells whether the chart is engraved. Left out, it is false and the note about
// the coast lines is missing; the warning about the marks stays in both cases.
test("on an engraved chart, water without depths is told from the lines along its shore", () => {
  const status = { kind: "no-chart", isCharted: false } as const;
  const coast = "The lines along the coast mark the shore, not depth.";
  expect([depthWords(status, null).notes, depthWords(status, null, true).notes]).toEqual([
    ["The marks shown are not every danger."],
    [coast, "The marks shown are not every danger."],
  ]);
});

test("a depth says what it counts from, and one that may not float her how sure it is", () => {
  // Makes depthWords warn that the water may be under the draft. As the depth has no tide either,
  // both warnings are expected, this one first.
  const uncertain = { sigma: 0.6, draft: 1.8 };
  const { figures, warnings } = depthWords(
    { kind: "depth", depthM: 8, hasTide: false, source: "ENC", uncertain },
    null,
  );
  // Without a tide the label is plain "Depth" and the note names the source alone, with no "+
  // tide".
  expect(figures).toEqual([{ label: "Depth", value: "8.0", unit: "m", note: "derived from chart" }]);
  expect(warnings).toEqual([
    "± 0.6 m — may be under your 1.8 m draft at low water",
    "⚠ No tide applied — depths at chart datum",
  ]);
  // notMaintained is true in all three cases below, yet only the dredged channel is expected to
  // say so.
  const facts = { previewAt: null, notMaintained: true, isAsCharted: true };
  // charted() returns the wide SpotStatus, so the kind is checked to narrow it for chartedWords.
  const words = (status: SpotStatus) => (status.kind === "charted" ? chartedWords(status, facts) : null);
  expect(words(charted({ surveyYears: { from: 2018, to: 2019 } }))).toMatchObject({
    figures: [{ label: "Depth from chart now", note: "charted + current tide" }],
    notes: [
      "Surveyed 2018–2019 · Survey quality: A2 (accurate, full survey)",
      "Charted depth area: 2.0 m or more, at chart datum",
    ],
  });
  // Without a level the label loses its "now" and the note says that no tide was added. This poor
  // survey quality is a warning, where the better one above is only a note.
  expect(words(charted({ catzoc: 5, nonTidal: "Basin level" }, null))).toMatchObject({
    figures: [{ label: "Depth from chart", note: "below Basin level, as charted (no tide added)" }],
    warnings: ["Survey quality: D (poor) — no anchoring verdict"],
  });
  // The last argument marks the depth as surveyed, which changes both the label and the source in
  // the note.
  expect(words(charted({ what: { kind: "dredged", d1: 7.5, name: "" } }, 0.5, true))).toMatchObject({
    figures: [{ label: "Depth now", note: "survey + current tide" }],
    notes: ["not regularly maintained"],
  });
});

// Official sources count from chart datum, anything else from mean sea level. The undefined row
// stands for a depth whose source is not known.
test.each([
  ["ENC", "chart datum"],
  ["BlueTopo", "chart datum"],
  [undefined, "mean sea level"],
])("without a tide a depth of %s counts from %s, on either card", (source, level) => {
  const warnings = [`⚠ No tide applied — depths at ${level}`];
  // Spreading undefined adds no key, so in the last row the source is absent.
  const from = source && { source };
  expect(depthWords({ kind: "depth", depthM: 8, hasTide: false, ...from }, null).warnings).toEqual(warnings);
  // Here the warning hangs on tideStatus "none" together with known water, where depthWords goes
  // by hasTide.
  const probe = answer({ tideStatus: "none", ...(source && { depthSource: source }) });
  expect(verdictWords(probe, DEFAULT_PARAMS, NOW).warnings).toEqual(warnings);
});

test("the verdict tells when the water of the stay is lowest, and what the tide does", () => {
  // Months count from 0, so 5 is June, and the hours are local time.
  const at = (hours: number) => new Date(2026, 5, 1, hours).getTime();
  // The distance of 3704 m is two nautical miles of 1852 m, which the line gives as 2.0 NM. Only a
  // "harmonic" source puts the hour of low water into the figures and the head.
  const tide: TideInfo = {
    source: "harmonic",
    ...{ z0: 2, datum: "LAT", now: 1, low: 0.4, high: 3.6, rate: 0, staleDays: 0 },
    ...{ lowAt: at(3), highAt: at(9), origin: { station: "Port", distanceM: 3704 } },
  };
  // 0.49 m under the keel lies just below the limit of 0.5 m, so the figure is bad; 0.5 m itself
  // would not be. Shallowest is always the second of the three figures.
  const words = verdictWords(answer({ underKeel: 0.49 }), DEFAULT_PARAMS, { previewAt: null, tide });
  expect(words.figures[1]).toMatchObject({ label: "Shallowest in your stay", note: "at 03:00 low", isBad: true });
  expect(words.tideLine).toBe("Tide now 1.0 m · over 24 h: low 0.4 m (03:00) · high 3.6 m (09:00) · Port · 2.0 NM");
  setLang("de", deData);
  // Without a station the line names the worldwide tide model instead, in the language that is
  // set.
  const worldwide = { previewAt: null, tide: { ...tide, origin: { station: null, distanceM: 0 } } };
  expect(verdictWords(answer({}), DEFAULT_PARAMS, worldwide).tideLine).toContain("weltweites Gezeitenmodell");
  // The head expected below is English, and so are the texts of the tests that follow.
  setLang("en");
  // The shortfall is the one from the table above, but with a tide known the head gives the hour
  // in place of "low water".
  const shallow = verdictWords(refused("Dries", { shortfall: 0.4 }), DEFAULT_PARAMS, { previewAt: null, tide });
  expect(shallow.head).toBe("Charted bottom 0.4 m too shallow at 03:00 low");
});

// The qualifier is told in brackets after the first nature. A distance of 0 is not mentioned,
// while 130 m is. A code without words gives null, and the card then leaves out the line.
test.each([
  [{ natures: [4, 17], qualifier: 1, distanceM: 0 }, "Charted bottom: sand (fine), shells"],
  [{ natures: [1], qualifier: null, distanceM: 130 }, "Charted bottom 130 m away: mud"],
  [{ natures: [99], qualifier: null, distanceM: 0 }, null],
])("the bottom: %j", (nature, words) => {
  expect(seabedWords(nature)).toBe(words);
});
