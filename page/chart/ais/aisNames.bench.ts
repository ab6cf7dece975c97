// The names of a full chart in each frame of a pan, beside looking for what they cover without a grid.
import { bench, describe } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { boxAt, type LabelAnchor, type NamedIcon, type NamePlace, placeAisNames } from "./aisNames.ts";

const VESSELS = 512;
const SCREEN = { width: 1440, height: 900 };
const PLACES: readonly NamePlace[] = [
  { anchor: "left", off: [12, 0] },
  { anchor: "right", off: [-12, 0] },
  { anchor: "top", off: [0, 12] },
  { anchor: "bottom", off: [0, -12] },
];
const PICTURE = { box: [70, 14], pad: 2 } as const;

/**
 * A fixed seed, so that one run can be compared with another.
 */
const random = new SeededRandom(1);
const fleet = Array.from({ length: VESSELS }, (_, mmsi): NamedIcon => {
  const at = { x: random.between(0, SCREEN.width), y: random.between(0, SCREEN.height) };
  return {
    mmsi,
    at,
    rank: mmsi,
    isUrgent: false,
    name: {
      key: String(mmsi),
      // Placing asks `pictureOf` for the size and does not call this, so no time for drawing
      // letters is measured.
      draw: () => ({ ...PICTURE, width: 1, height: 1, ratio: 1, data: new Uint8ClampedArray(4) }),
    },
  };
});

/** Frames of a pan to the left. */
const frames = Array.from({ length: 60 }, (_, frame) =>
  fleet.map((icon) => ({ ...icon, at: { x: icon.at.x - 5 * frame, y: icon.at.y } })),
);

describe(`60 frames over ${VESSELS} named vessels (aim: under 4 ms each)`, () => {
  bench("names placed by a grid", () => {
    // Carried through all 60 frames, as in a real pan: each name first tries the side where it
    // stood in the frame before. A new map for each run keeps the runs alike.
    const before = new Map<number, LabelAnchor>();
    const options = { places: PLACES, screen: SCREEN, obstacles: [], written: [], pictureOf: () => PICTURE, before };
    for (const icons of frames) placeAisNames(icons, options);
  });

  bench("each compared with every other", () => {
    for (const icons of frames) {
      // With this anchor and offset the box reaches 9 px to each side of the vessel, the same 18
      // px square that the grid keeps clear for an icon.
      const taken = icons.map(({ at }) => boxAt(at, { anchor: "left", off: [-9, 0] }, [18, 18]));
      for (const { at } of icons) {
        // Takes the first of the four places that is clear of every icon and of every name placed
        // so far, so the work grows with the square of the fleet.
        const free = PLACES.map((place) => boxAt(at, place, PICTURE.box)).find((box) =>
          taken.every(
            (other) =>
              other.left >= box.right || other.right <= box.left || other.top >= box.bottom || other.bottom <= box.top,
          ),
        );
        if (free) taken.push(free);
      }
    }
  });
});
