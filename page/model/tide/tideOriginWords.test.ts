/*
 * Checks that a curve's `source` puts its words together when it is called, not when the curve is
 * made. One curve is asked twice, with language and distance unit changed in between.
 */
import { afterEach, expect, test } from "vitest";
import { deCards } from "../../../src/i18n/de/cards.ts";
import { deData } from "../../../src/i18n/de/data.ts";
import { setLang } from "../../../src/i18n/index.ts";
import type { TideOrigin } from "../../../src/tide/tideModel.ts";
import { DEFAULT_UNITS, setUnits } from "../../../src/units.ts";
import { tideCurveAt } from "./tideCurve.ts";

afterEach(() => {
  // Language and units are shared by the whole module graph, so without this the next case would
  // begin in German and kilometres.
  setLang("en");
  setUnits(DEFAULT_UNITS);
});

// 6900 m is 3.7 NM and within the 30 km limit, so name and distance suffice; 46 300 m is 25 NM and
// beyond it, which adds the warning.
test.each<[TideOrigin | null, string, string]>([
  [{ station: "Hollin", distanceM: 6900 }, "Hollin · 3.7 NM", "Hollin · 6,9 km"],
  [
    { station: "Hollin", distanceM: 46_300 },
    "nearest tide station Hollin, 25 NM away; times here may be off",
    "nächste Gezeitenstation Hollin, 46 km entfernt; die Zeiten hier können abweichen",
  ],
  [
    { station: null, distanceM: 0 },
    "Global tide model: may be inaccurate here; check official local tide tables.",
    deCards["cards.tide.globalModel"],
  ],
  [
    { station: null, distanceM: 46_300 },
    "global tide model from 25 NM away; the tide here may be another",
    "weltweites Gezeitenmodell aus 46 km Entfernung; die Gezeit hier kann anders sein",
  ],
  [null, "", ""],
])(
  "a curve on the card says where it comes from in the language and unit chosen since: %j",
  (origin, before, after) => {
    const model = { kind: "harmonic", cons: [], z0: 2, datum: "LAT", origin, obtainedAt: null } as const;
    const curve = tideCurveAt(model, { lat: 50, lon: -5 }, 0);
    const words = () => (curve.kind === "curve" ? curve.source() : curve.kind);
    expect(words()).toBe(before);
    setLang("de", { ...deCards, ...deData });
    setUnits({ distance: "km" });
    expect(words()).toBe(after);
  },
);
