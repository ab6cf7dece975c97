// The imagined cruising area: one function gives its height everywhere, and one list names what lies in it. Depths,
// land, coast, hazards and relief of the sample release are all cut from these two.
import { type Bbox, type LatLon, metresPerDegLat, metresPerDegLon, tileBoundsAt } from "../../src/geo.ts";
import { clamp } from "../../src/numbers.ts";
import { ridges, waves } from "./noise.ts";

/** The tile that holds all detail, far from any real land. */
export const AREA_TILE = [9, 213, 180] as const;
export const AREA_BOUNDS = tileBoundsAt(...AREA_TILE);

export const CHART_DATUM = "LAT";
/** The chart datum lies so far below mean water: as deep as the main tides together can fall. */
export const DATUM_M = 2.26;
/** The height above mean water of a depth below the chart datum. */
const heightOfDepth = (depthM: number): number => -(depthM + DATUM_M);
export const depthOfHeight = (heightM: number): number => -(heightM + DATUM_M);

export const SEA_BED_M = -45;
/** How far the sea bed rises and falls: where everything is known, and elsewhere. */
const ROUGHNESS_M = { known: 8, wild: 24 };
/** No slope is steeper, in metres a metre. */
export const STEEPEST = 1.8;

/** How something shapes the ground about it. */
interface Ground {
  readonly form: "island" | "bay" | "bank";
  /** Half its width from west to east and from south to north: an island's to its shore, others' to the edge of the flat. */
  readonly radiiM: readonly [east: number, north: number];
  /** Of its top, or of the bay's floor, above mean water. */
  readonly heightM: number;
  /** Of an island's highest hills, where those are higher. */
  readonly hillsM?: number;
  /** How steeply a bank falls away, in metres a metre. */
  readonly slope?: number;
}

export interface AreaObject extends LatLon {
  readonly name: string;
  readonly ground?: Ground;
}

const round = (radiusM: number): Ground["radiiM"] => [radiusM, radiusM];

export const OBJECTS = {
  hollinIsland: {
    name: "Hollin Island",
    lon: -29.965,
    lat: 46.832,
    ground: { form: "island", radiiM: [2250, 3500], heightM: 60, hillsM: 210 },
  },
  pellIsland: {
    name: "Pell Island",
    lon: -29.8,
    lat: 46.76,
    ground: { form: "island", radiiM: [1500, 1000], heightM: 35, hillsM: 110 },
  },
  skerrow: { name: "Skerrow", lon: -29.905, lat: 46.9, ground: { form: "island", radiiM: round(150), heightM: 12 } },
  /** Sand, in the west shore of Hollin Island. */
  westBay: {
    name: "West Bay",
    lon: -29.993,
    lat: 46.83,
    ground: { form: "bay", radiiM: round(900), heightM: heightOfDepth(8) },
  },
  /** In the south shore of Pell Island. */
  southBay: {
    name: "South Bay",
    lon: -29.8,
    lat: 46.748,
    ground: { form: "bay", radiiM: round(600), heightM: heightOfDepth(5) },
  },
  theLedge: {
    name: "The Ledge",
    lon: -30.06,
    lat: 46.77,
    ground: { form: "bank", radiiM: round(120), heightM: heightOfDepth(2.1), slope: 0.15 },
  },
  middleGround: {
    name: "Middle Ground",
    lon: -29.88,
    lat: 46.8,
    ground: { form: "bank", radiiM: [400, 250], heightM: heightOfDepth(4.5), slope: 0.08 },
  },
  /** Awash at chart datum, in the mouth of West Bay. */
  tarRock: {
    name: "Tar Rock",
    lon: -30.01,
    lat: 46.8265,
    ground: { form: "bank", radiiM: round(15), heightM: heightOfDepth(0), slope: 0.25 },
  },
  gullRocks: {
    name: "Gull Rocks",
    lon: -29.905,
    lat: 46.893,
    ground: { form: "bank", radiiM: [250, 100], heightM: heightOfDepth(-1.5), slope: 0.2 },
  },
  wreck: {
    name: "Wreck of the Corrie",
    lon: -29.95,
    lat: 46.76,
    ground: { form: "bank", radiiM: [40, 20], heightM: heightOfDepth(6), slope: 0.25 },
  },
  /** Mountains, with a harbour in the south shore and a narrow strait in the west. */
  ardvale: {
    name: "Ardvale",
    lon: -29.69,
    lat: 46.925,
    ground: { form: "island", radiiM: [4800, 3900], heightM: 120, hillsM: 450 },
  },
  storholm: {
    name: "Storholm",
    lon: -29.779,
    lat: 46.922,
    ground: { form: "island", radiiM: [1700, 2500], heightM: 160 },
  },
  narrows: {
    name: "Langesund",
    lon: -29.7555,
    lat: 46.923,
    ground: { form: "bay", radiiM: [230, 3000], heightM: heightOfDepth(11) },
  },
  ardvaleHarbour: {
    name: "Ardvale Harbour",
    lon: -29.7,
    lat: 46.893,
    ground: { form: "bay", radiiM: [750, 550], heightM: heightOfDepth(6) },
  },
  agiosNikolaos: {
    name: "Άγιος Νικόλαος",
    lon: -29.62,
    lat: 46.65,
    ground: { form: "island", radiiM: [1500, 1000], heightM: 190 },
  },
  /** Two islands close together. */
  islaMayor: {
    name: "Isla Mayor",
    lon: -30.14,
    lat: 46.656,
    ground: { form: "island", radiiM: [900, 650], heightM: 85 },
  },
  islaMenor: {
    name: "Isla Menor",
    lon: -30.119,
    lat: 46.651,
    ground: { form: "island", radiiM: [480, 420], heightM: 40 },
  },
  grindstone: {
    name: "Grindstone Bank",
    lon: -29.66,
    lat: 46.8,
    ground: { form: "bank", radiiM: [700, 350], heightM: heightOfDepth(9), slope: 0.05 },
  },
  portMark: { name: "West Bay Port", lon: -30.012, lat: 46.8335 },
  starboardMark: { name: "West Bay Starboard", lon: -30.012, lat: 46.8245 },
  safeWaterMark: { name: "West Bay Fairway", lon: -30.08, lat: 46.83 },
  /** South of the shoal, as such a mark tells boats to pass. */
  ledgeMark: { name: "South Ledge", lon: -30.06, lat: 46.765 },
} as const satisfies Record<string, AreaObject>;

export type AreaObjects = Readonly<Record<string, AreaObject>>;

/** All that a later survey changed lies in it. */
export const RESURVEYED_BOX: Bbox = [-29.905, 46.785, -29.855, 46.815];
/** The same area after a new survey, which found Middle Ground shoaler by a metre. */
export const RESURVEYED: AreaObjects = {
  ...OBJECTS,
  middleGround: {
    ...OBJECTS.middleGround,
    ground: { ...OBJECTS.middleGround.ground, heightM: OBJECTS.middleGround.ground.heightM + 1 },
  },
};

/** Metres above mean water; depths are negative. */
export type HeightAt = (lon: number, lat: number) => number;

const MIDDLE: LatLon = { lon: (AREA_BOUNDS[0] + AREA_BOUNDS[2]) / 2, lat: (AREA_BOUNDS[1] + AREA_BOUNDS[3]) / 2 };
const M_PER_LON = metresPerDegLon(MIDDLE.lat);
const M_PER_LAT = metresPerDegLat(MIDDLE.lat);
const eastOf = (lon: number): number => (lon - MIDDLE.lon) * M_PER_LON;
const northOf = (lat: number): number => (lat - MIDDLE.lat) * M_PER_LAT;
/** From the middle: up to the first the sea bed is uneven, and from the second on it is flat. */
const UNEVEN_M = 19_000;
const FLAT_M = 26_000;

/** From 0 at the first value to 1 at the second, without a corner. */
function ease(from: number, to: number, value: number): number {
  const t = clamp((value - from) / (to - from), 0, 1);
  return t * t * (3 - 2 * t);
}

/**
 * What boats and tests know by heart is as even as it always was. So far from the middle of such a place the wild begins,
 * and so far it is complete.
 */
const KNOWN_M = { bay: [1500, 2700], bank: [500, 1400] } as const;
const KNOWN = [
  "westBay",
  "southBay",
  "ardvaleHarbour",
  "theLedge",
  "middleGround",
  "tarRock",
  "gullRocks",
  "wreck",
] as const;
const known = Float64Array.from(
  KNOWN.flatMap((name) => {
    const { lon, lat, ground } = OBJECTS[name];
    return [eastOf(lon), northOf(lat), ...KNOWN_M[ground.form]];
  }),
);

/** From 0 in places that are known to 1 in the wild. */
function wildAt(x: number, y: number): number {
  let wild = 1;
  for (let i = 0; i < known.length; i += 4) {
    const dx = x - (known[i] as number);
    const dy = y - (known[i + 1] as number);
    const to = known[i + 3] as number;
    if (Math.abs(dx) < to && Math.abs(dy) < to)
      wild = Math.min(wild, ease(known[i + 2] as number, to, Math.sqrt(dx * dx + dy * dy)));
  }
  return wild;
}

/** Between -1 and 1 and back in each whole step, much like a sine but quicker: a release takes millions of them. */
function wave(t: number): number {
  const x = t - Math.round(t);
  return 8 * x * (1 - 2 * Math.abs(x));
}

function knownBed(x: number, y: number): number {
  return (
    0.5 * wave(x / 6000 + y / 10700) + 0.3 * wave(x / 8200 - y / 4400 + 0.2) + 0.2 * wave(x / 13000 + y / 3100 + 0.3)
  );
}

function seaBed(x: number, y: number, wild: number): number {
  const uneven = 1 - ease(UNEVEN_M, FLAT_M, Math.max(Math.abs(x), Math.abs(y)));
  if (uneven === 0) return SEA_BED_M;
  const even = wild < 1 ? (1 - wild) * ROUGHNESS_M.known * knownBed(x, y) : 0;
  const rough = wild > 0 ? wild * ROUGHNESS_M.wild * waves(x / 7000, y / 7000, 4) : 0;
  return SEA_BED_M + uneven * (even + rough);
}

/** Beyond its flat floor a bay meets the ground about it within this part of its radius. */
const BAY_EDGE = 0.35;
/** By how much of its radius a shore may leave its oval, and how far the whole shape is drawn out of place, at most. */
const SHORE_WAVES = 0.5;
const DRAWN = { ofRadius: 0.3, mostM: 450, lengthM: 2600 } as const;
/** Under water every island falls away as if it were no higher than this. */
const SHELF_M = 60;
const HILL_LENGTH_M = 2600;

/** The ground at a distance from an object's middle, counted in its own radii, where it was `height` before. */
function shaped({ form, heightM }: Ground, fallM: number, height: number, r: number, hillM: number): number {
  if (form === "bay") return heightM + (height - heightM) * ease(1, 1 + BAY_EDGE, r);
  if (form === "island")
    return Math.max(height, r < 1 ? hillM * (1 - r * r) : 2 * Math.min(heightM, SHELF_M) * (1 - r));
  return Math.max(height, r < 1 ? heightM : heightM - (r - 1) * fallM);
}

/** How far an object reaches, in its own radii. */
function reachOf({ form, heightM }: Ground, fallM: number): number {
  if (form === "bay") return 1 + BAY_EDGE + SHORE_WAVES;
  const deepest = SEA_BED_M - ROUGHNESS_M.wild;
  if (form === "island") return 1 + SHORE_WAVES - deepest / (2 * Math.min(heightM, SHELF_M));
  return 1 + (heightM - deepest) / fallM;
}

export function heightsOf(objects: AreaObjects): HeightAt {
  // Islands rise first, then bays are cut into them, then banks rise from both.
  const shapes = (["island", "bay", "bank"] as const).flatMap((form) =>
    Object.values(objects).flatMap(({ lon, lat, ground }) => {
      if (ground?.form !== form) return [];
      const [east, north] = ground.radiiM;
      const fallM = Math.min(east, north) * (ground.slope ?? 0);
      const reach = reachOf(ground, fallM);
      const drawnM = form === "bank" ? 0 : Math.min(DRAWN.mostM, DRAWN.ofRadius * Math.max(east, north));
      const reaches = [reach * east + drawnM, reach * north + drawnM];
      return [{ ground, numbers: [eastOf(lon), northOf(lat), east, north, ...reaches, fallM, drawnM] }];
    }),
  );
  const grounds = shapes.map(({ ground }) => ground);
  // Side by side, for a release asks for tens of millions of heights.
  const numbers = Float64Array.from(shapes.flatMap((shape) => shape.numbers));
  return (lon, lat) => {
    const x = eastOf(lon);
    const y = northOf(lat);
    const wild = wildAt(x, y);
    let height = seaBed(x, y, wild);
    let [drawnX, drawnY] = [Number.NaN, 0];
    for (let i = 0, at = 0; i < grounds.length; i += 1, at += 8) {
      let dx = x - (numbers[at] as number);
      let dy = y - (numbers[at + 1] as number);
      if (Math.abs(dx) > (numbers[at + 4] as number) || Math.abs(dy) > (numbers[at + 5] as number)) continue;
      const east = numbers[at + 2] as number;
      const north = numbers[at + 3] as number;
      const ground = grounds[i] as Ground;
      const isWild = wild > 0 && ground.form !== "bank";
      if (isWild) {
        if (Number.isNaN(drawnX)) {
          drawnX = wild * waves(x / DRAWN.lengthM + 40, y / DRAWN.lengthM, 3);
          drawnY = wild * waves(x / DRAWN.lengthM, y / DRAWN.lengthM + 70, 3);
        }
        dx += drawnX * (numbers[at + 7] as number);
        dy += drawnY * (numbers[at + 7] as number);
      }
      let r = Math.sqrt((dx / east) ** 2 + (dy / north) ** 2);
      let hillM = ground.heightM;
      if (isWild) {
        const across = 0.7 * Math.min(east, north);
        if (ground.form === "island") r += wild * SHORE_WAVES * waves(x / across, y / across, 4);
        if (ground.form === "island" && r < 1) {
          const top =
            (ground.hillsM ?? ground.heightM) * (0.15 + 1.1 * ridges(x / HILL_LENGTH_M, y / HILL_LENGTH_M, 5));
          hillM += wild * (top - hillM);
        }
      }
      height = shaped(ground, numbers[at + 6] as number, height, Math.max(0, r), hillM);
    }
    return height;
  };
}

export const heightAt: HeightAt = heightsOf(OBJECTS);
