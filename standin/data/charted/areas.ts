// Areas with their limits, and the lines that lie on or above the water: cables, routes, piers and bridges.
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import type { LatLon } from "../../../src/geo.ts";
import { OBJECTS } from "../area.ts";
import { areaFrom, ellipse, from, isOfficial, line, lineFrom, official, open } from "./chartedFeature.ts";

/**
 * Writes down traffic lanes, limits, lines and harbour works as features, once, when the module
 * loads. Most shapes are given as metres east and north of a fixed place or an object of the area,
 * and the helpers of chartedFeature.ts turn these into longitude and latitude. Some lists mix both
 * sources, so the exports at the end sort the entries by the source stored in their properties.
 * featureTiles.ts appends each export to the marks of the same source; polygons then also go into
 * the layers of limits, while lines do not.
 */
const { ardvaleHarbour, storholm, grindstone, skerrow, safeWaterMark } = OBJECTS;
/** Open water in the south of the area, and in its north. */
const SOUTH: LatLon = { lon: -29.93, lat: 46.655 };
/**
 * Only the nature reserve and the firing area are measured from here. Both use the offsets [0,
 * -1100] and [0, 1500], which come out as the same rounded positions, so their common edge has
 * neither gap nor overlap. Change such a corner in both areas or in neither.
 */
const NORTH: LatLon = { lon: -29.98, lat: 46.96 };

/** Two areas of the traffic scheme, with the zone between them. */
const TRAFFIC = [
  open("way/30", "tss_lane", areaFrom(SOUTH, [-9000, 600], [9000, 600], [9000, 2600], [-9000, 2600]), { ori: 270 }),
  open("way/31", "tss_lane", areaFrom(SOUTH, [-9000, -2600], [9000, -2600], [9000, -600], [-9000, -600]), { ori: 90 }),
  open("way/32", "tss_zone", areaFrom(SOUTH, [-9000, -600], [9000, -600], [9000, 600], [-9000, 600]), {
    cat: "separation",
  }),
  open("way/33", "tss_boundary", lineFrom(SOUTH, [-9000, 2600], [9000, 2600])),
  open("way/34", "tss_boundary", lineFrom(SOUTH, [-9000, -2600], [9000, -2600])),
];

/** One of each kind of limit. The first two share an edge. */
const LIMITS = [
  open("way/40", "restricted", areaFrom(NORTH, [-3000, -900], [0, -1100], [0, 1500], [-2600, 1300]), {
    ...{ cat: "nature", name: "Gannet Reserve", restrn: "Speed restricted" },
  }),
  open("way/41", "military", areaFrom(NORTH, [0, -1100], [3200, -700], [3000, 1700], [0, 1500]), {
    name: "Firing Practice Area D7",
  }),
  open("way/42", "mpa", ellipse(skerrow, [1500, 1200]), { name: "Skerries Marine Reserve" }),
  open("way/43", "dump_ground", ellipse(from(SOUTH, [6500, 5200]), [900, 700]), { name: "Spoil Ground (disused)" }),
  open("way/44", "cable_area", areaFrom(storholm, [-3800, -600], [-1900, -300], [-1900, 200], [-3800, 100]), {
    noAnchor: true,
  }),
  open("way/45", "pipeline_area", areaFrom(grindstone, [1500, -900], [3800, -1200], [3900, -700], [1600, -400]), {
    noAnchor: true,
  }),
  open("way/46", "offshore_area", ellipse(from(SOUTH, [-3500, 6600]), [1700, 1100], 7), {
    ...{ cat: "wind_farm", name: "Saltholm Wind Farm" },
  }),
  open("way/47", "marine_farm", areaFrom(storholm, [-2700, 900], [-2150, 1000], [-2200, 1500], [-2750, 1400])),
  open("way/48", "caution", ellipse(from(grindstone, [200, 2600]), [800, 500])),
  // The official chart draws it, and this says how it is kept.
  official(
    "west-bay-channel",
    "dredged",
    areaFrom(OBJECTS.westBay, [-1700, -110], [100, -110], [100, 110], [-1700, 110]),
    { name: "West Bay Channel", q: "11" },
  ),
  official("ardvale-anchorage", "anchorage", ellipse(from(ardvaleHarbour, [-1350, -2300]), [900, 500]), {
    name: "Ardvale Road",
  }),
  official(
    "ardvale-no-anchoring",
    "restricted",
    areaFrom(ardvaleHarbour, [-300, -800], [300, -800], [300, 100], [-300, 100]),
    {
      ...{ cat: "no_anchoring", noAnchor: true, restrn: "Anchoring prohibited" },
    },
  ),
  official(
    "ardvale-fairway-area",
    "fairway",
    areaFrom(ardvaleHarbour, [-130, -3000], [130, -3000], [130, -800], [-130, -800]),
  ),
];

/**
 * Every line here comes from the open source. Directions are typed in, not worked out from the
 * shape: way/53 runs 4300 m east and 100 m south, about 1.3 degrees past due east, hence `ori:
 * 91`. Moving an end means working out `ori` again. way/7 is the one line given wholly in degrees,
 * so it stays put when an object of the area moves.
 */
const LINES = [
  open(
    "way/7",
    "cable",
    line({ lon: -29.95, lat: 46.81 }, { lon: -29.88, lat: 46.785 }, { lon: -29.815, lat: 46.762 }),
    {
      ...{ cat: "power", noAnchor: true },
    },
  ),
  open("way/50", "cable", lineFrom(storholm, [-1700, -100], [-3000, -250], [-6500, -3000]), {
    ...{ cat: "telecom", noAnchor: true },
  }),
  open("way/51", "pipeline", lineFrom(grindstone, [1000, -800], [2500, -800], [5500, -1500]), { noAnchor: true }),
  open("way/52", "ferry", lineFrom(ardvaleHarbour, [0, -100], [0, -3200], [-6500, -8000], [-14500, -7500]), {
    name: "Ardvale – Hollin Haven",
  }),
  open("way/53", "rec_track", line(safeWaterMark, from(safeWaterMark, [4300, -100])), { ori: 91 }),
  open("way/54", "bridge", lineFrom(OBJECTS.narrows, [-420, -900], [420, -850]), { name: "Langesund Bridge", clr: 21 }),
  open("way/55", "pipeline_overhead", lineFrom(OBJECTS.narrows, [-420, 400], [420, 420]), { clr: 34 }),
];

/** What Ardvale's harbour is built of. */
const STRUCTURES = [
  official("ardvale-mole", "structure", lineFrom(ardvaleHarbour, [-900, -250], [-500, -520], [-180, -560]), {
    ...{ cat: "breakwater", name: "West Mole", width: 12 },
  }),
  official("ardvale-east-mole", "structure", lineFrom(ardvaleHarbour, [900, -250], [520, -520], [200, -560]), {
    ...{ cat: "breakwater", width: 12 },
  }),
  official("ardvale-quay", "structure", lineFrom(ardvaleHarbour, [-420, 480], [-60, 575], [260, 545]), { cat: "quay" }),
  ...[-380, -300, -220].map((east, i) =>
    open(`way/${60 + i}`, "structure", lineFrom(ardvaleHarbour, [east, 490], [east + 10, 320]), { cat: "pontoon" }),
  ),
  open("way/63", "structure", areaFrom(ardvaleHarbour, [420, 250], [520, 250], [520, 300], [420, 300]), {
    cat: "floating_dock",
  }),
  open("way/64", "structure", lineFrom(ardvaleHarbour, [610, 350], [530, 290]), { cat: "groyne" }),
];

/**
 * Takes seven features, four from LIMITS and three from STRUCTURES, in the order they are written.
 * TRAFFIC and LINES are not looked at because they hold open features only; an official one added
 * to either would be dropped by the filter below and appear in no layer, so it belongs in one of
 * these two lists.
 */
export const OFFICIAL_AREAS: readonly ChartFeature[] = [...LIMITS, ...STRUCTURES].filter(isOfficial);
/**
 * The test is the exact opposite of the one above, so each entry of LIMITS and STRUCTURES lands in
 * one export and never in both. That gives 26 features here: 5 of traffic, 9 limits, 7 lines and 5
 * structures.
 */
export const OPEN_AREAS: readonly ChartFeature[] = [...TRAFFIC, ...LIMITS, ...LINES, ...STRUCTURES].filter(
  (feature) => !isOfficial(feature),
);
