// Buoys, beacons, lights and hazards of the area: each class and category of them at least once.
import type { ChartFeature, Properties } from "../../../src/data/features/feature.ts";
import type { LatLon } from "../../../src/geo.ts";
import { OBJECTS } from "../area.ts";
import { ellipse, from, isOfficial, line, type Metres, official, open, point, scattered } from "./chartedFeature.ts";

// Water levels are codes: 3 always under water, 4 covers and uncovers, 5 awash. Quality 6 is a least known depth.
// Kinds of the bottom are codes too: 1 mud, 4 sand, 9 rock; and what they are like: 1 fine, 3 coarse.
// Sectors are "from-to:colour", in degrees from seaward, with ";" between them; a light in one direction has only the first.

const { westBay, theLedge, middleGround, gullRocks, ardvaleHarbour, grindstone } = OBJECTS;
/**
 * The pier's outer end, its beacon and its light all use this one value, so they coincide exactly
 * and move together. The pier's other end is written separately at the same latitude, which makes
 * the pier run due west for about 250 m.
 */
export const pierHead: LatLon = { lon: -29.9835, lat: 46.83 };

/**
 * Bundles what a light shows, to be spread into a feature's properties. `lp` and `lr` are both
 * plain numbers, so the compiler won't notice them swapped: `light("Iso", "Y", 4, 2, { lh: 5 })`
 * means `lp` 4 and `lr` 2. `more` is spread last, so it can add keys such as `lh` or replace one
 * of the four.
 */
const light = (lch: string, lcol: string, lp: number, lr: number, more: Properties = {}): Properties => ({
  ...{ lch, lcol, lp, lr },
  ...more,
});

/**
 * port-1 opens the list of official marks, and that order shows in the dots. dotsOf puts a mark
 * into the first dot near enough, so each official aid less than 2500 m from port-1, or 20 km in
 * the far layer, is counted in the dot that stands at port-1. Reordering the list can move dots.
 */
const WEST_BAY = [
  official("port-1", "buoy", point(OBJECTS.portMark), {
    ...{ cat: "lateral_port", iala: "A", name: OBJECTS.portMark.name, sc: 45000 },
    ...light("Fl(2)", "R", 10, 3),
  }),
  official("starboard-1", "buoy", point(OBJECTS.starboardMark), {
    ...{ cat: "lateral_starboard", iala: "A", name: OBJECTS.starboardMark.name, sc: 45000 },
    ...light("Fl", "G", 3, 3),
  }),
  official("tar-rock", "rock", point(OBJECTS.tarRock), {
    ...{ cat: "awash", name: OBJECTS.tarRock.name, depth: 0, wl: 5, q: 6, sc: 22000 },
  }),
  official("pier", "structure", line({ lon: -29.9802, lat: 46.83 }, pierHead), {
    ...{ cat: "pier", name: "West Pier", width: 4 },
  }),
  // The beacon and its light stand at one place: readers make one mark of them.
  official("pier-beacon", "beacon", point(pierHead), { cat: "special", iala: "A", name: "Pier Head" }),
  official("pier-light", "light", point(pierHead), light("Iso", "Y", 4, 2, { lh: 5 })),
  official("anchorage", "anchorage", point(westBay), { name: westBay.name, desc: "Sand" }),
];

/** What the lead brought up: the bay is sand, with mud where the channel ends. */
const BOTTOM = [
  official("bottom-bay", "seabed", ellipse(westBay, [850, 850]), { nat: "4", natq: "1" }),
  official("bottom-channel", "seabed", ellipse(from(westBay, [250, 0]), [180, 120]), { nat: "1" }),
  official("bottom-roads", "seabed", point(from(westBay, [-2600, 0])), { nat: "4,17" }),
  open("node/8", "seabed", point(from(theLedge, [150, 0])), { nat: "9" }),
];

/**
 * The shift of 0.0001 degrees puts node/1 between seven and eight metres east of port-1, with the
 * same category and name but no light. The sectors of node/4 close the circle: 150 degrees of
 * white, 80 of red and 130 of green, the last running through zero from 250 to 20.
 */
const ABOUT_HOLLIN = [
  // The official chart has this one too, some metres away.
  open("node/1", "buoy", point({ lon: OBJECTS.portMark.lon + 0.0001, lat: OBJECTS.portMark.lat }), {
    ...{ cat: "lateral_port", iala: "A", name: OBJECTS.portMark.name },
  }),
  open("node/2", "buoy", point(OBJECTS.safeWaterMark), {
    ...{ cat: "safe_water", iala: "A", name: OBJECTS.safeWaterMark.name },
    ...light("LFl", "W", 10, 5),
  }),
  open("node/3", "buoy", point(OBJECTS.ledgeMark), {
    ...{ cat: "cardinal_south", iala: "A", name: OBJECTS.ledgeMark.name },
    ...light("Q(6)+LFl", "W", 15, 5),
  }),
  open("node/4", "light", point(OBJECTS.skerrow), {
    name: OBJECTS.skerrow.name,
    ...light("Fl(3)", "W,R,G", 15, 12, { lh: 18, lrm: 9, sec: "20-170:W;170-250:R;250-20:G" }),
  }),
  open("node/5", "wreck", point(OBJECTS.wreck), { cat: "dangerous", name: OBJECTS.wreck.name, depth: 6, wl: 3 }),
  open("way/6", "reef", ellipse(gullRocks, gullRocks.ground.radiiM), { name: gullRocks.name, depth: -1.5, wl: 4 }),
];

/** A cardinal mark stands on the side of the danger after which it is named. */
const cardinal = (id: string, cls: "buoy" | "beacon", side: string, of: LatLon, off: Metres, lights: Properties) =>
  open(id, cls, point(from(of, off)), { cat: `cardinal_${side}`, iala: "A", ...lights });

/**
 * Nothing checks that the side agrees with the offset, so change both together: "north" goes with
 * [0, 500], "west" with [-700, 0]. The lights follow the clock face as cardinal lights do, with
 * three flashes for east, six and a long one for south, nine for west. An empty object leaves a
 * beacon unlit.
 */
const CARDINALS = [
  cardinal("node/20", "buoy", "north", middleGround, [0, 500], light("Q", "W", 1, 5, { name: "North Middle" })),
  cardinal("node/21", "buoy", "east", middleGround, [700, 0], light("Q(3)", "W", 10, 5)),
  cardinal("node/22", "buoy", "south", middleGround, [0, -500], light("Q(6)+LFl", "W", 15, 5)),
  cardinal("node/23", "buoy", "west", middleGround, [-700, 0], light("Q(9)", "W", 15, 5, { name: "West Middle" })),
  cardinal("node/24", "beacon", "north", gullRocks, [0, 160], {}),
  cardinal("node/25", "beacon", "east", gullRocks, [320, 0], light("VQ(3)", "W", 5, 7, { fog: "Horn(1) 30s" })),
  cardinal("node/26", "beacon", "south", gullRocks, [0, -160], {}),
  cardinal("node/27", "beacon", "west", gullRocks, [-320, 0], {}),
];

/**
 * Offsets count from the harbour, so negative north is seaward. A ship comes in heading north,
 * which puts starboard marks at +130 m east and port marks at -130 m. These are also the sides of
 * the fairway polygon in areas.ts, so the numbered buoys stand on its edges; widen both together.
 * `more` comes last and may replace `iala` or `sc`.
 */
const channelMark = (id: string, cat: string, [east, north]: Metres, more: Properties): ChartFeature =>
  official(id, "buoy", point(from(ardvaleHarbour, [east, north])), { cat, iala: "A", sc: 90000, ...more });

/** From sea to the harbour: red to port, and a fork where the main channel bends to starboard. */
const ARDVALE_CHANNEL = [
  channelMark("ardvale-fairway", "safe_water", [0, -3300], { name: "Ardvale", ...light("Iso", "W", 10, 6) }),
  channelMark("ardvale-1", "lateral_starboard", [130, -2500], { name: "No 1", ...light("Fl", "G", 5, 4) }),
  channelMark("ardvale-2", "lateral_port", [-130, -2500], { name: "No 2", ...light("Fl", "R", 5, 4) }),
  channelMark("ardvale-3", "lateral_starboard", [130, -1700], { name: "No 3", ...light("Fl(2)", "G", 5, 3) }),
  channelMark("ardvale-4", "lateral_port", [-130, -1700], { name: "No 4", ...light("Fl(2)", "R", 5, 3) }),
  channelMark("ardvale-fork", "preferred_starboard", [-110, -1000], { name: "Fork", ...light("Fl(2+1)", "R", 15, 3) }),
  channelMark("ardvale-split", "preferred_port", [150, -900], light("Fl(2+1)", "G", 15, 3)),
  official("ardvale-front", "light", point(from(ardvaleHarbour, [0, 640])), {
    ...{ name: "Ardvale Leading Lights Front", range: 1 },
    ...light("Oc", "W", 4, 10, { lh: 9, sec: "0:W" }),
  }),
  official("ardvale-rear", "light", point(from(ardvaleHarbour, [0, 1050])), {
    ...{ name: "Ardvale Leading Lights Rear", range: 1 },
    ...light("Oc", "W", 4, 10, { lh: 31 }),
  }),
  official("ardvale-line", "nav_line", line(from(ardvaleHarbour, [0, -3600]), from(ardvaleHarbour, [0, 1050])), {
    ori: 0,
  }),
  official("ardvale-float", "light", point(from(ardvaleHarbour, [1900, -3500])), {
    ...{ name: "Ardvale Lightship", obj: "LITVES", COLOUR: "3" },
    ...light("Mo(A)", "W", 8, 14, { lh: 12, fog: "Horn Mo(A) 30s" }),
  }),
  official("ardvale-day", "beacon", point(from(ardvaleHarbour, [-820, -420])), {
    ...{ cat: "lateral_port", iala: "A", obj: "BCNLAT", BCNSHP: "3", COLOUR: "3", TOPSHP: "5" },
  }),
  official("ardvale-dayboard", "beacon", point(from(ardvaleHarbour, [840, -430])), {
    ...{ cat: "lateral_starboard", iala: "A", obj: "BCNLAT", BCNSHP: "1", COLOUR: "4", TOPSHP: "1" },
  }),
];

/** What marks no channel, about a bank in open water. */
const OTHER_MARKS = [
  ["buoy", { cat: "special", ...light("Fl(5)", "Y", 20, 3), name: "Wave Rider" }],
  ["buoy", { cat: "isolated_danger", ...light("Fl(2)", "W", 5, 5), name: "Grindstone" }],
  ["buoy", { cat: "special", vais: 1, name: "Virtual Aid 7" }],
  ["buoy", { cat: "mooring", name: "Visitors" }],
  ["buoy", {}],
  ["beacon", { cat: "isolated_danger" }],
  ["beacon", { cat: "safe_water" }],
  ["beacon", {}],
  ["light", { desc: "Fl(4)WRG.15s", name: "Old Tower" }],
  ["fog_signal", { fog: "Bell" }],
  ["mooring", {}],
  ["light", { obj: "LITFLT", COLOUR: "6", ...light("Fl", "Y", 5, 2) }],
] as const satisfies readonly (readonly [cls: string, more: Properties])[];

/** What boats keep clear of. Only what stands on a bank of the area has a depth. */
const HAZARDS = [
  ["rock", { cat: "awash", wl: 5 }],
  ["rock", { cat: "covers", wl: 4 }],
  ["rock", { cat: "dry", wl: 2 }],
  ["rock", {}],
  ["wreck", { cat: "non_dangerous", name: "Perseverance" }],
  ["wreck", { cat: "mast" }],
  ["wreck", { cat: "hull" }],
  ["obstruction", { cat: "foul_ground" }],
  ["pile", { wl: 2 }],
  ["platform", { name: "Corrie Alpha", ...light("Mo(U)", "W", 15, 10) }],
  ["hulk", {}],
  ["fishing_facility", { cat: "fish_trap" }],
  ["marine_farm", {}],
  ["submerged_structure", {}],
  ["foul_ground", {}],
  ["water_turbulence", { cat: "eddies" }],
  ["water_turbulence", { cat: "overfalls" }],
  ["water_turbulence", { cat: "tide_rips" }],
  ["water_turbulence", { cat: "breakers" }],
  ["weed", { cat: "kelp" }],
  ["weed", { cat: "sea_grass" }],
  ["caution", { inf: "Mariners are warned of whirlpools at springs" }],
] as const satisfies readonly (readonly [cls: string, more: Properties])[];

/**
 * Middle of the spiral on which the hazards are laid out. With 620 m spacing the first lies about
 * 440 m away and the 22nd about 2.9 km, so that much room is needed around this place, and more
 * with each hazard added.
 */
const EAST_OF_PELL: LatLon = { lon: -29.66, lat: 46.752 };

/**
 * The index in OTHER_MARKS or HAZARDS decides both id and place, so add new entries at the end;
 * one put in the middle would renumber and move all that follow. The ids now run from node/50 to
 * node/61 and from node/70 to node/91, which leaves room for 20 and 30 entries before they meet
 * the next block. `iala` comes before `more`, so an entry could set its own.
 */
const OPEN_WATER = [
  open("node/40", "obstruction", point(grindstone), { name: grindstone.name, depth: 9, wl: 3 }),
  ...OTHER_MARKS.map(([cls, more], i) =>
    open(`node/${50 + i}`, cls, point(scattered(from(theLedge, [2500, -7500]), 700, i)), { iala: "A", ...more }),
  ),
  ...HAZARDS.map(([cls, more], i) => open(`node/${70 + i}`, cls, point(scattered(EAST_OF_PELL, 620, i)), more)),
];

/**
 * Eight entries take node/100 to node/107. Two more would fit before node/110, the pilot station.
 * `as const satisfies` checks the shape of each pair while keeping its literal types.
 */
const HARBOUR = [
  ["harbour", { cat: "marina", name: "Ardvale Marina" }],
  ["harbour", { cat: "fishing", name: "Fish Quay" }],
  ["harbour", { name: "Ardvale" }],
  ["small_craft", { cat: "slipway" }],
  ["small_craft", { cat: "fuel_station" }],
  ["small_craft", { cat: "visitor_berth" }],
  ["small_craft", { cat: "chandler" }],
  ["rescue", { name: "Ardvale Lifeboat" }],
] as const satisfies readonly (readonly [cls: string, more: Properties])[];

/**
 * Eight harbour entries spread evenly from 560 m west to 560 m east, 160 m apart, with every
 * second one 90 m further north so that neighbours do not stand in one line. The three berths lie
 * 900, 1350 and 1800 m west, along the long axis of the Ardvale anchorage drawn in areas.ts, and
 * inside it.
 */
const IN_ARDVALE = [
  // Along the harbour's north shore.
  ...HARBOUR.map(([cls, more], i) =>
    open(`node/${100 + i}`, cls, point(from(ardvaleHarbour, [-560 + 160 * i, 700 + 90 * (i % 2)])), more),
  ),
  open("node/110", "pilot", point(from(ardvaleHarbour, [700, -3900])), { name: "Ardvale Pilots" }),
  ...[0, 1, 2].map((i) =>
    open(`node/${111 + i}`, "anchor_berth", point(from(ardvaleHarbour, [-900 - 450 * i, -2300])), {
      name: `A${i + 1}`,
    }),
  ),
];

/**
 * Only BOTTOM mixes sources, so only it is filtered; the other two lists are taken whole and must
 * stay purely official. Together they make 23 features.
 */
export const OFFICIAL_MARKS: readonly ChartFeature[] = [...WEST_BAY, ...BOTTOM.filter(isOfficial), ...ARDVALE_CHANNEL];
/**
 * The first mark in a cluster lends its dot both place and properties, so the order of these lists
 * matters here too: node/1 leads the open aids. The reef, being a polygon, never becomes a dot.
 */
export const OPEN_MARKS: readonly ChartFeature[] = [
  ...ABOUT_HOLLIN,
  ...BOTTOM.filter((feature) => !isOfficial(feature)),
  ...CARDINALS,
  ...OPEN_WATER,
  ...IN_ARDVALE,
];
