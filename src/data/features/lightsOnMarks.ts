// Folds lights and fog signals into the mark that carries them: one symbol for one object.
import { isFiniteNumber } from "../../numbers.ts";
import type { ChartFeature, Properties } from "./feature.ts";

/** The classes that carry lights, the first that stands at a place before the others. */
const MARK_CLASSES = ["buoy", "beacon", "pile", "mooring", "structure", "light"] as const;
const FOLDED_CLASSES: ReadonlySet<string> = new Set(["light", "fog_signal"]);
/** Taken over where the mark has none. */
const TAKEN = ["lch", "lp", "lh", "range", "persta", "perend", "seasonal", "dst", "den"] as const;
const JOINED = [
  ["lcol", ","],
  ["sec", ";"],
  ["fog", "; "],
  ["inf", "; "],
  ["st", ","],
] as const;

/** Its source family and exact position; nothing for lines and areas. */
function placeOf({ geometry, properties }: ChartFeature): string | undefined {
  if (geometry.type !== "Point") return undefined;
  const family = properties.src.replace(/^noaa-enc-(?:piles|structures)$/, "noaa-enc");
  return `${geometry.coordinates[0]},${geometry.coordinates[1]},${family}`;
}

function marksByPlace(features: readonly ChartFeature[]): Map<string, ChartFeature> {
  const marks = new Map<string, ChartFeature>();
  for (const cls of MARK_CLASSES) {
    for (const feature of features) {
      const place = feature.properties.cls === cls && !feature.properties.vais ? placeOf(feature) : undefined;
      if (place !== undefined && !marks.has(place)) marks.set(place, feature);
    }
  }
  return marks;
}

/** The items of both texts, each once. */
function union(a: unknown, b: unknown, separator: string): string | undefined {
  // A single code may be a number.
  const items = [a, b].flatMap((text) =>
    typeof text === "string" || typeof text === "number" ? `${text}`.split(separator) : [],
  );
  return [...new Set(items)].filter((item) => item !== "").join(separator) || undefined;
}

function put(mark: Properties, name: string, value: unknown): void {
  if (value === undefined) delete mark[name];
  else mark[name] = value;
}

/** The mark shows the longest range, and in `lrm` the shortest. */
function joinRanges(mark: Properties, light: Properties): void {
  if (!isFiniteNumber(light.lr)) return;
  const own = isFiniteNumber(mark.lr) ? mark.lr : light.lr;
  const least = isFiniteNumber(mark.lrm) ? mark.lrm : own;
  mark.lrm = Math.min(least, isFiniteNumber(light.lrm) ? light.lrm : light.lr);
  mark.lr = Math.max(own, light.lr);
}

function fold(mark: Properties, light: Properties): void {
  for (const name of TAKEN) put(mark, name, mark[name] ?? light[name] ?? undefined);
  for (const [name, separator] of JOINED) put(mark, name, union(mark[name], light[name], separator));
  joinRanges(mark, light);
  const described = mark.ldesc ?? (mark.cls === "light" ? mark.desc : undefined);
  put(mark, "ldesc", union(described, light.ldesc ?? light.desc, "; "));
  if (!mark.name && light.name) mark.name = light.name;
}

/** The features of one tile without those folded into a mark. The marks' properties are changed in place. */
export function withLightsOnMarks(features: readonly ChartFeature[]): readonly ChartFeature[] {
  if (!features.some(({ properties }) => FOLDED_CLASSES.has(properties.cls))) return features;
  const marks = marksByPlace(features);
  const left = features.filter((feature) => {
    const place = FOLDED_CLASSES.has(feature.properties.cls) ? placeOf(feature) : undefined;
    const mark = place === undefined ? undefined : marks.get(place);
    if (!mark || mark === feature) return true;
    fold(mark.properties, feature.properties);
    return false;
  });
  return left.length === features.length ? features : left;
}
