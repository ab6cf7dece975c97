// What stands ashore: two towns with their streets, the roads between villages, and landmarks of every kind.
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import type { LatLon } from "../../../src/geo.ts";
import { OBJECTS } from "../area.ts";
import { ellipse, from, lineFrom, type Metres, open, point } from "./chartedFeature.ts";

/**
 * Lays out the land as features of the open source, all joined in ASHORE, which featureTiles.ts
 * publishes as JSON text. A town is only a middle, two radii and a block size; its outline and its
 * grid of streets are both worked out from these, so they change together. Ids are counted up from
 * fixed starts, which must stay far enough apart.
 */
const { ardvale, storholm, pellIsland, hollinIsland } = OBJECTS;

interface Town {
  readonly at: LatLon;
  readonly radiiM: Metres;
  /** Between two streets. */
  readonly blockM: number;
}

/**
 * Gives five streets each way, so ids way/210 to way/219; Ardvale's start at 230.
 */
const HOLLIN_HAVEN: Town = { at: { lon: -29.974, lat: 46.831 }, radiiM: [350, 250], blockM: 110 };
const ARDVALE_TOWN: Town = { at: { lon: -29.697, lat: 46.9035 }, radiiM: [900, 420], blockM: 140 };

/** Streets both ways, each as long as the town is wide there, bent a little as old streets are. */
function streetsOf({ at, radiiM: [east, north], blockM }: Town, firstId: number): ChartFeature[] {
  // Here `from` is a number, the middle offset, and hides the imported function of that name.
  const across = (from: number, half: number, along: (offset: number) => readonly Metres[]): (readonly Metres[])[] => {
    // With `half` 225 and blocks of 110 m this is 2, so streets lie at -220, -110, 0, 110 and 220.
    const count = Math.floor(half / blockM);
    return Array.from({ length: 2 * count + 1 }, (_, i) => along(from + (i - count) * blockM));
  };
  // Half the ellipse's width at an offset: 220 m north in Hollin Haven gives 350 * sqrt(1 -
  // 0.88²), about 166 m. Beyond the radius the root is NaN, which the factor 0.9 below prevents.
  const reach = (offset: number, of: number, half: number) => half * Math.sqrt(1 - (offset / of) ** 2);
  const streets = [
    ...across(0, 0.9 * north, (y) => {
      const x = reach(y, north, east);
      return [
        [-x, y - 12],
        [0, y + 14],
        [x, y - 6],
      ] as const;
    }),
    ...across(0, 0.9 * east, (x) => {
      const y = reach(x, east, north);
      return [
        [x + 10, -y],
        [x - 8, 0],
        [x + 12, y],
      ] as const;
    }),
  ];
  // The index runs on through both directions, so every fourth street from the second gets rank 1.
  return streets.map((bends, i) =>
    open(`way/${firstId + i}`, "road", lineFrom(at, ...bends), { rank: i % 4 === 1 ? 1 : 0 }),
  );
}

const ROADS = [
  open("way/8", "road", lineFrom(HOLLIN_HAVEN.at, [-440, -110], [460, 110], [690, 2110]), { rank: 2 }),
  open("way/200", "road", lineFrom(HOLLIN_HAVEN.at, [690, 2110], [300, 2600], [500, 3100]), { rank: 1 }),
  open("way/201", "road", lineFrom(ARDVALE_TOWN.at, [-900, 60], [-1900, 500], [-2800, 1500], [-3500, 2600]), {
    rank: 3,
  }),
  open("way/202", "road", lineFrom(ARDVALE_TOWN.at, [900, 0], [2000, 500], [3300, 1200], [3900, 2600]), { rank: 2 }),
  open("way/203", "road", lineFrom(ARDVALE_TOWN.at, [100, 420], [350, 1100], [-150, 1700], [250, 2500], [900, 4000]), {
    rank: 1,
  }),
  open("way/204", "road", lineFrom(storholm, [900, -1300], [300, -700], [-300, 200], [-200, 1500]), { rank: 1 }),
  open("way/205", "road", lineFrom(pellIsland, [-1000, 100], [0, 250], [900, 150]), { rank: 1 }),
];

/**
 * Position sets the id, node/10 to node/17 now; node/20 is already a cardinal mark.
 */
const LANDMARKS = [
  ["church", "St Hollin", hollinIsland],
  ["church", "Ardvale Minster", from(ARDVALE_TOWN.at, [60, 40])],
  ["windmill", "Old Mill", from(HOLLIN_HAVEN.at, [650, -300])],
  ["chimney", "", from(ARDVALE_TOWN.at, [700, 120])],
  ["monument", "Seamen's Memorial", from(ARDVALE_TOWN.at, [-500, -330])],
  ["castle", "Castle of Ardvale", from(ARDVALE_TOWN.at, [-1250, 300])],
  ["mast", "TV Mast", from(ardvale, [500, 300])],
  ["tower", "Watch Tower", from(pellIsland, [300, 350])],
] as const;

export const ASHORE: readonly ChartFeature[] = [
  ...ROADS,
  ...streetsOf(HOLLIN_HAVEN, 210),
  ...streetsOf(ARDVALE_TOWN, 230),
  ...[HOLLIN_HAVEN, ARDVALE_TOWN].map(({ at, radiiM }, i) =>
    open(`way/${9 + 200 * i}`, "built_up", ellipse(at, radiiM)),
  ),
  ...LANDMARKS.map(([cat, name, at], i) =>
    open(`node/${10 + i}`, "landmark", point(at), { cat, ...(name !== "" && { name }) }),
  ),
];
