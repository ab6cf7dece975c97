// Works out once what drawing a mark needs: its icon, its labels, its light and the zoom that it shows from.
import { structureWidthM } from "../../compute/anchoring/structureKinds.ts";
import { HAZARD_CLASSES } from "../../data/features/chartedHazards.ts";
import { type ChartFeature, isMeasured, type Properties } from "../../data/features/feature.ts";
import type { Geometry, Position } from "../../data/geojson.ts";
import { DEG } from "../../geo.ts";
import { isFiniteNumber, isPositiveNumber, round } from "../../numbers.ts";
import { M_PER_NM } from "../../units.ts";
import { buoyBeaconId, withVirtualAid } from "./buoyBeaconId.ts";
import { sectorImageName } from "./lightSectors.ts";
import { type FlareColour, flareColour, lightColoursOf, lightText } from "./lightText.ts";
import type { MarkAnnotations, MarkFeature } from "./markFeature.ts";
import { hazardIconId, markIconId, regionBAt } from "./markIconId.ts";
import { markLook } from "./markLook.ts";
import { s57IconId } from "./s57Objects.ts";
import { METRES_PER_PX0, symbolZoom } from "./symbolZoom.ts";

/** Their names stand in their labels; others carry theirs on the chart itself or in the card. */
const NAMED_CLASSES: ReadonlySet<string> = new Set(["buoy", "beacon", "light", "mooring", "platform", "anchor_berth"]);
/**
 * Only these classes get `_brg`, and only where `ori` passes as measured.
 */
const LINES_WITH_BEARING: ReadonlySet<string> = new Set(["nav_line", "rec_track"]);

/** As bearings are written everywhere: 005.5°. */
const threeFigures = (deg: number): string =>
  `${`${round(deg, 1)}`.replace(/^\d+/, (whole) => whole.padStart(3, "0"))}°`;

/**
 * Anything but a string counts as empty, so callers need only one test for "not given".
 */
const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** The point that stands for the whole: the first of several, and the middle of a line or of an area's outline. */
export function representativePoint(geometry: Geometry): Position {
  switch (geometry.type) {
    case "Point":
      return geometry.coordinates;
    case "MultiPoint":
      return geometry.coordinates[0] ?? [0, 0];
    case "LineString":
      // The middle vertex by count, not by length: of five points the third, of two the last.
      return geometry.coordinates[geometry.coordinates.length >> 1] ?? [0, 0];
    case "MultiLineString":
      return representativePoint({ type: "LineString", coordinates: geometry.coordinates[0] ?? [] });
    case "Polygon":
      return middleOf(geometry.coordinates[0] ?? []);
    case "MultiPolygon":
      return middleOf(geometry.coordinates[0]?.[0] ?? []);
    case "GeometryCollection": {
      const [first] = geometry.geometries;
      return first ? representativePoint(first) : [0, 0];
    }
  }
}

/**
 * A GeoJSON ring repeats its first point at the end, so the last one is left out: a square has
 * five positions, and four are averaged. The minimum of 1 keeps an empty ring from dividing by
 * zero; it yields [0, 0]. This is the mean of the corners, which a crowd of vertices on one side
 * pulls towards it.
 */
function middleOf(ring: readonly Position[]): Position {
  const count = Math.max(1, ring.length - 1);
  const [lon, lat] = ring.slice(0, count).reduce(([x, y], at) => [x + at[0], y + at[1]] as const, [0, 0] as const);
  return [lon / count, lat / count];
}

/**
 * Keyed by the feature object itself, so an equal copy is worked out again, and an entry goes when
 * its feature does. Changes made to a feature after its first call do not show in its annotations.
 */
const annotated = new WeakMap<ChartFeature, MarkFeature>();

/** The same copy for the same feature: what was read stays as it is. */
export function annotateMark(feature: ChartFeature): MarkFeature {
  let mark = annotated.get(feature);
  if (!mark) {
    // Overwriting alone would not do: `annotationsOf` leaves out keys that do not apply, and a key
    // of the same name in the data would then pass for ours. Hence the data's own are stripped
    // first.
    mark = { ...feature, properties: { ...withoutOwn(feature.properties), ...annotationsOf(feature) } };
    annotated.set(feature, mark);
  }
  return mark;
}

/** Names that begin with "_" are ours: those in the data say nothing, but for the source's mark that readers set. */
function withoutOwn(properties: ChartFeature["properties"]): ChartFeature["properties"] {
  const names = Object.keys(properties);
  // With nothing to strip, the same object goes back and no copy is made.
  if (!names.some((name) => name.startsWith("_") && name !== "_ne")) return properties;
  const kept = names.filter((name) => !name.startsWith("_") || name === "_ne");
  return Object.fromEntries(kept.map((name) => [name, properties[name]])) as ChartFeature["properties"];
}

function annotationsOf(feature: ChartFeature): MarkAnnotations {
  const { properties, geometry } = feature;
  const { cls, lcol, lch, ldesc, sec, lr, ori } = properties;
  const [lon, lat] = representativePoint(geometry);
  // Pixels per metre at zoom 0. Mercator stretches with latitude: at 60° the cosine is 0.5, so a
  // metre takes twice the pixels that it takes at the equator. The floor of 0.01 keeps the value
  // finite at the poles.
  const pxPerMetre0 = 1 / (METRES_PER_PX0 * Math.max(0.01, Math.cos(lat * DEG)));
  const zoom = symbolZoom(feature, lat);
  const isLit = Boolean(textOf(lch) || textOf(lcol) || textOf(ldesc));
  const isLight = cls === "light";
  // A stated colour wins; otherwise it is read from the description, which a light has in `desc`
  // and other marks in `ldesc`.
  const colours = textOf(lcol) || lightColoursOf(textOf(isLight ? properties.desc : ldesc));
  // Only a light hands its colours to the icon. Other lit marks keep the icon of their body and
  // show the light as a flare, below.
  const { icon, isObject } = iconOf(properties, isRegionB(properties, lon, lat), isLight ? colours : undefined);
  const flare = flareOf(properties, isLit && !isLight ? flareColour(colours) : null);
  const label = labelOf(properties, "m");
  const labelFt = labelOf(properties, "ft");
  const sectors = sectorImageName(sec);
  // A key that does not apply is absent rather than empty. So a missing `_lblf` means that the
  // label in feet reads the same as `_lbl`.
  return {
    ...(zoom > 0 && { _sz: zoom }),
    // Drawn as wide as it is.
    ...(cls === "structure" && { _wpx0: structureWidthM(properties) * pxPerMetre0 }),
    _icon: icon,
    ...(isObject && { _obj: 1 }),
    ...(flare && { _flare: flare }),
    ...(label && { _lbl: label }),
    ...(labelFt !== label && { _lblf: labelFt }),
    ...(sectors && { _sect: sectors }),
    ...(sectors && isPositiveNumber(lr) && { _rpx0: lr * M_PER_NM * pxPerMetre0 }),
    ...(LINES_WITH_BEARING.has(cls) && isMeasured(ori) && { _brg: threeFigures(ori) }),
  };
}

/**
 * Light and fog share one picture where both are present. Fog alone gives "fog", except on a mark
 * whose class is already the fog signal; an empty string means no flare.
 */
function flareOf({ cls, fog }: Properties, light: FlareColour | null): string {
  const hasFog = textOf(fog) !== "" || fog === true;
  if (light !== null) return `flare-${light}${hasFog ? "-fog" : ""}`;
  return hasFog && cls !== "fog_signal" ? "fog" : "";
}

function isRegionB({ iala }: Properties, lon: number, lat: number): boolean {
  // What the data states goes before the place: any text other than "B" means not region B, even
  // where `regionBAt` would say otherwise.
  return textOf(iala) === "" ? regionBAt(lon, lat) : iala === "B";
}

function iconOf(
  properties: ChartFeature["properties"],
  isB: boolean,
  lightColours: string | undefined,
): { readonly icon: string; readonly isObject: boolean } {
  const { cls, obj, vais, depth } = properties;
  const cat = textOf(properties.cat);
  const object = obj === undefined ? null : s57IconId(obj, properties);
  // The first that applies gives the icon: the charted object, the look of a buoy or beacon, the
  // colour of a light, then the plain icon of the class. The look is worked out only where there
  // is no object.
  const look = object === null ? markLook(properties, isB) : null;
  const plain = HAZARD_CLASSES.has(cls)
    ? hazardIconId(cls, cat, isFiniteNumber(depth) ? depth : undefined)
    : markIconId(cls, cat, isB);
  // Tested against undefined, not for emptiness: a light of unknown colour passes an empty string
  // and must still get a light's icon.
  const icon =
    object ?? (look ? buoyBeaconId(look) : lightColours !== undefined ? `light-${flareColour(lightColours)}` : plain);
  return { icon: vais ? withVirtualAid(icon) : icon, isObject: object !== null };
}

function labelOf(properties: ChartFeature["properties"], unit: "m" | "ft"): string {
  const name = NAMED_CLASSES.has(properties.cls) ? textOf(properties.name) : "";
  // One line each for name, light and fog, without blank lines for those that are missing. A `fog`
  // of true adds no line here, though it counts for the flare.
  return [name, lightText(properties, unit), textOf(properties.fog)].filter((line) => line !== "").join("\n");
}
