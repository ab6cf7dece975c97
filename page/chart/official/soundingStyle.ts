// How soundings are written: in metres with tenths, in feet, or in fathoms and feet, with the water that stands over them
// now.
import type { ExpressionSpecification } from "maplibre-gl";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { FM_WHOLE_FT, FT_PER_FM, type LengthUnit, M_PER_FT } from "../../../src/units.ts";

type Expression = ExpressionSpecification | number | string;

/** 14 ft come in as 13.999… ft. */
const EPS = 1e-6;
/** From here on no chart tells tenths. */
const WHOLE_TENTHS = 210;

/** The level of the water above each chart's datum, metres; charts of another datum have none. */
export type ChartLevels = ReadonlyMap<string, number>;

/** Metres of water now; what dries is below 0. */
export function soundingValue(levels: ChartLevels): ExpressionSpecification {
  const depth: ExpressionSpecification = ["to-number", ["get", "d"]];
  if (levels.size === 0) return depth;
  const level = ["match", ["get", "r"], ...[...levels].flat(), 0] as unknown as ExpressionSpecification;
  return ["+", depth, level];
}

interface SoundingText {
  readonly whole: ExpressionSpecification;
  /** Tenths of a metre, or feet behind fathoms; empty where there are none. */
  readonly small: ExpressionSpecification;
}

/** Cut to the shoal side: depths down, heights that dry up. */
export function soundingText(value: ExpressionSpecification, unit: LengthUnit): SoundingText {
  const steps = unit === "m" ? 0.1 : M_PER_FT;
  const count: ExpressionSpecification = ["abs", ["floor", ["+", ["/", value, steps], EPS]]];
  const sign: Expression = ["case", ["<", value, -EPS], "-", ""];
  const parts = unit === "ft" ? 1 : unit === "m" ? 10 : FT_PER_FM;
  const whole: ExpressionSpecification = ["concat", sign, ["to-string", ["floor", ["/", count, parts]]]];
  if (unit === "ft") return { whole, small: ["literal", ""] as unknown as ExpressionSpecification };
  const isWhole: ExpressionSpecification = [
    "any",
    [">=", count, unit === "m" ? WHOLE_TENTHS : FM_WHOLE_FT],
    ["==", ["%", count, parts], 0],
  ];
  return { whole, small: ["case", isWhole, "", ["to-string", ["%", count, parts]]] };
}

/** Feet behind fathoms are no tenths of them: they are written small, as in soundings, and never behind a point. */
export function contourText({ whole, small }: SoundingText, unit: LengthUnit): unknown {
  return unit === "fm"
    ? ["format", whole, {}, small, { "font-scale": 0.7 }]
    : ["concat", whole, ["case", ["==", small, ""], "", ["concat", ".", small]]];
}

/** The picture of an engraved figure, by the name that its painter reads. */
export function soundingPicture({ whole, small }: SoundingText, theme: Theme): ExpressionSpecification {
  return ["concat", `snd-${theme}-`, whole, ["case", ["==", small, ""], "", ["concat", ".", small]]];
}

/** Behind the last character of the whole figure, in the small one's own size. */
export function smallOffset(whole: ExpressionSpecification, ratio: number): ExpressionSpecification {
  const half = (characters: number, dries: boolean) => (0.29 * characters + (dries ? -0.08 : 0)) * ratio;
  const behind = (ems: number) => ["literal", [ems + 0.04, 0.28]];
  return [
    "match",
    ["length", whole],
    1,
    behind(half(1, false)),
    2,
    ["case", ["==", ["slice", whole, 0, 1], "-"], behind(half(2, true)), behind(half(2, false))],
    behind(half(3, true)),
  ] as unknown as ExpressionSpecification;
}
