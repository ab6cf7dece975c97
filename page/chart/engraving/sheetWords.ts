// What stands on the chart's sheet beside its title: the unit of its depths, and the magnetic variation.
import { t } from "../../../src/i18n/index.ts";
import { magneticDeclination } from "../../../src/position/magnetic/wmm.ts";
import { units } from "../../../src/units.ts";

const YEAR_MS = 365.25 * 86_400_000;

export interface Variation {
  /** To a quarter degree; null where the model tells none. */
  readonly deg: number | null;
  /** Under the title. */
  readonly line: string;
  /** On the rose, with how it changes in a year. */
  readonly arc: string;
}

export const depthUnitWords = (): string => t(`map.soundings.${units().length}`);

export function variationAt(lat: number, lon: number, when: Date): Variation {
  const now = declinationDeg(lat, lon, when);
  if (now === null) return { deg: null, line: "", arc: "" };
  const deg = Math.round(4 * now) / 4;
  const year = String(when.getUTCFullYear());
  const words = angleWords(deg);
  const next = declinationDeg(lat, lon, new Date(when.getTime() + YEAR_MS));
  const minutes = next === null ? 0 : Math.round(60 * (next - now));
  const roseVar = t("map.engraved.roseVar", { var: words.replace(" ", ""), year });
  const annual =
    minutes === 0 ? "" : ` ${t("map.engraved.roseAnnual", { min: Math.abs(minutes), dir: side(minutes) })}`;
  return { deg, line: t("map.engraved.magVar", { var: words, year }), arc: roseVar + annual };
}

const side = (eastwards: number): string => (eastwards >= 0 ? "E" : "W");

/** "7° 15′W" */
function angleWords(deg: number): string {
  const whole = Math.floor(Math.abs(deg));
  const minutes = Math.round(60 * (Math.abs(deg) - whole));
  return `${whole}° ${String(minutes).padStart(2, "0")}′${deg === 0 ? "" : side(deg)}`;
}

function declinationDeg(lat: number, lon: number, when: Date): number | null {
  const found = magneticDeclination(lat, lon, when);
  return found.ok ? found.deg : null;
}
