// The lights that ships carry at night and the shapes of the day, and which lights one sees from where.

export type LampColour = "white" | "red" | "green" | "yellow";
/** From the top of a mast downwards. */
export type Shape = "ball" | "diamond" | "cones";

/** Degrees from the bow to starboard, from and to: in between a light is seen. */
type Arc = readonly [from: number, to: number];
const AHEAD: Arc = [-112.5, 112.5];
const PORT: Arc = [-112.5, 0];
const STARBOARD: Arc = [0, 112.5];
const ASTERN: Arc = [112.5, 247.5];
const AROUND: Arc = [-180, 180];

export interface Light {
  readonly colour: LampColour;
  readonly arc: Arc;
  /** In half lengths of the ship before her middle, half breadths to starboard, and steps above her deck. */
  readonly fore: number;
  readonly beside: number;
  readonly up: number;
}

const light = (colour: LampColour, arc: Arc, fore: number, up: number, beside = 0): Light => ({
  ...{ colour, arc, fore, up, beside },
});

const SIDES = [light("red", PORT, 0.4, 1, -1), light("green", STARBOARD, 0.4, 1, 1)];
const UNDER_WAY = [...SIDES, light("white", ASTERN, -0.95, 1)];
/** One above the other on the mast. */
const column = (fore: number, top: number, arc: Arc, ...colours: readonly LampColour[]): readonly Light[] =>
  colours.map((colour, i) => light(colour, arc, fore, top - i));

export interface LitShip {
  readonly id: string;
  /** Long ones are drawn long. */
  readonly isLong?: true;
  /** Under sail. */
  readonly isSailing?: true;
  readonly lights: readonly Light[];
  readonly shapes: readonly Shape[];
}

export const LIT_SHIPS = [
  { id: "short", lights: [light("white", AHEAD, 0.2, 3), ...UNDER_WAY], shapes: [] },
  {
    id: "long",
    isLong: true,
    lights: [light("white", AHEAD, 0.6, 3), light("white", AHEAD, -0.5, 4), ...UNDER_WAY],
    shapes: [],
  },
  { id: "sail", isSailing: true, lights: UNDER_WAY, shapes: [] },
  {
    id: "towing",
    lights: [...column(0.2, 5, AHEAD, "white", "white", "white"), ...UNDER_WAY, light("yellow", ASTERN, -0.95, 2)],
    shapes: ["diamond"],
  },
  { id: "fishing", lights: [...column(0.1, 4, AROUND, "red", "white"), ...UNDER_WAY], shapes: ["cones"] },
  { id: "trawling", lights: [...column(0.1, 4, AROUND, "green", "white"), ...UNDER_WAY], shapes: ["cones"] },
  { id: "notCommand", lights: [...column(0.1, 4, AROUND, "red", "red"), ...UNDER_WAY], shapes: ["ball", "ball"] },
  {
    id: "restricted",
    lights: [...column(0.1, 4, AROUND, "red", "white", "red"), light("white", AHEAD, 0.6, 5), ...UNDER_WAY],
    shapes: ["ball", "diamond", "ball"],
  },
  {
    id: "aground",
    lights: [light("white", AROUND, 0.8, 2), ...column(-0.1, 5, AROUND, "red", "red")],
    shapes: ["ball", "ball", "ball"],
  },
  { id: "anchored", lights: [light("white", AROUND, 0.8, 3)], shapes: ["ball"] },
] as const satisfies readonly LitShip[];

export type LitShipId = (typeof LIT_SHIPS)[number]["id"];

/** Where one looks at her from, in degrees from her bow to starboard. */
export const VIEWS = { ahead: 0, abeam: 90, astern: 180 } as const;
export type SeenFrom = keyof typeof VIEWS;

export interface SeenLight {
  readonly colour: LampColour;
  /** To the right, in half lengths of the ship. */
  readonly x: number;
  readonly up: number;
}

/** Beside her length a ship is narrow. */
const BREADTH = 0.3;

export function seenLights(lights: readonly Light[], view: SeenFrom): readonly SeenLight[] {
  const from = VIEWS[view];
  const isSeen = ([first, last]: Arc) => [from - 360, from, from + 360].some((deg) => deg >= first && deg <= last);
  const rad = (from * Math.PI) / 180;
  return lights
    .filter(({ arc }) => isSeen(arc))
    .map(({ colour, fore, beside, up }) => ({
      ...{ colour, up },
      x: fore * Math.sin(rad) - beside * BREADTH * Math.cos(rad),
    }));
}
