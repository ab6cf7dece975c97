/*
 * Checks the banner that `ViewTide` derives from its state: a failure gives words, while a tide
 * that is pending, absent or recent gives none.
 */
import { expect, test } from "vitest";
import { chart } from "../../../src/i18n/en/chart.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { ViewTide } from "./viewTide.ts";

useEnglish([chart]);
const NOW = Date.UTC(2026, 5, 1);
const DAY_MS = 86_400_000;
/**
 * The age is counted from the running clock, not from `NOW`, because `applyModel` leaves the
 * banner's facts to the default `Date.now()`. Three days are far below the 365 that bring a
 * warning.
 */
const harmonic = (daysOld: number): TideModel => ({
  ...{ kind: "harmonic", cons: [], z0: 2, datum: "LAT", origin: null, obtainedAt: Date.now() - daysOld * DAY_MS },
});

test.each<[string, (tide: ViewTide) => void, string | null]>([
  [
    "could not be loaded",
    (tide) => tide.failed(),
    "⚠ Tide unavailable — depths shown without it; anchoring heat map and clearance are off. Retrying…",
  ],
  ["is being loaded", () => {}, null],
  ["does not exist here", (tide) => tide.applyModel(null, NOW), null],
  ["came after a failure", (tide) => [tide.failed(), tide.applyModel(harmonic(3), NOW)], null],
])("over the chart stands what a tide that %s means for its depths", (_, happened, words) => {
  const tide = new ViewTide({ lon: 0, lat: 0 });
  happened(tide);
  expect(tide.banner?.text ?? null).toBe(words);
});
