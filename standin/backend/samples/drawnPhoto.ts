// Photos for the samples: a bay with hills and a boat, each a little different.
import { encodeJpeg, type Picture } from "../../data/encoders/jpeg.ts";

/**
 * Both are three to two, and the scene is drawn in fractions of width and height, so the thumbnail
 * shows the same picture.
 */
const FULL = [720, 480] as const;
const SMALL = [240, 160] as const;

type Colour = readonly [red: number, green: number, blue: number];

const mixed = (a: Colour, b: Colour, part: number): Colour => [
  a[0] + (b[0] - a[0]) * part,
  a[1] + (b[1] - a[1]) * part,
  a[2] + (b[2] - a[2]) * part,
];

/** From 0 to 1, the same for the same numbers. */
const chance = (seed: number, n: number): number => {
  // Taking off the floor keeps negative values in range too: -3.2 becomes 0.8.
  const x = Math.sin(seed * 127.1 + n * 311.7) * 43_758.5;
  return x - Math.floor(x);
};

function draw(seed: number, [width, height]: readonly [number, number]): Picture {
  // Clamped, so that fractions are rounded and nothing wraps round past 255.
  const rgb = new Uint8ClampedArray(width * height * 3);
  const evening = chance(seed, 1);
  const top = mixed([92, 148, 196], [58, 66, 112], evening);
  const glow = mixed([214, 230, 238], [246, 176, 112], evening);
  const hill = mixed([74, 106, 78], [48, 52, 70], evening);
  const sea = mixed([38, 98, 124], [52, 62, 92], evening);
  const sail = { x: 0.25 + 0.5 * chance(seed, 2), y: 0.72, height: 0.22 + 0.1 * chance(seed, 3) };
  for (let row = 0; row < height; row += 1) {
    for (let column = 0; column < width; column += 1) {
      const [x, y] = [column / width, row / height];
      const ridge = 0.5 - 0.1 * Math.sin(x * 5 + seed) - 0.05 * Math.sin(x * 13 + seed * 2) - 0.04 * chance(seed, 4);
      const wave = 0.5 + 0.5 * Math.sin(y * 190 + Math.sin(x * 21 + seed) * 2.5);
      // Painted from back to front: sky, hills, sea, sails, hull. Each later match replaces the
      // colour before it, so the order matters.
      let colour: Colour = mixed(top, glow, Math.min(1, y / 0.55));
      if (y > ridge) colour = mixed(hill, glow, 0.12 + 0.2 * (y - ridge));
      if (y > 0.58) colour = mixed(mixed(sea, glow, 0.35 * (1 - (y - 0.58) / 0.42)), [255, 255, 255], 0.06 * wave);
      // 0 at the foot of the sail and 1 at its top, negative below; aside is measured in picture
      // heights as well, so the boat keeps her shape.
      const up = (sail.y - y) / sail.height;
      const aside = (x - sail.x) * (width / height);
      // Narrows towards the top: with a height of 0.3, halfway up it is 0.063 wide, or 30 pixels
      // in full size.
      if (up > 0.06 && up < 1 && aside > 0 && aside < 0.42 * sail.height * (1 - up)) colour = [244, 242, 234];
      if (up > 0.1 && up < 0.8 && aside < -0.005 && aside > -0.3 * sail.height * (0.8 - up)) colour = [228, 224, 214];
      if (up <= 0.05 && up > -0.07 && Math.abs(aside) < 0.3 * sail.height * (1 + up * 3)) colour = [142, 46, 40];
      rgb.set(colour, 3 * (row * width + column));
    }
  }
  return { width, height, rgb };
}

interface DrawnPhoto {
  readonly f: Buffer;
  readonly t: Buffer;
}

/** So many are drawn, and serve again after that: one takes a fifth of a second. */
const PICTURES = 4;
const drawn = new Map<number, DrawnPhoto>();

/** Full size and thumbnail. */
export function drawnPhoto(seed: number): DrawnPhoto {
  const picture = seed % PICTURES;
  // Seeds 1 and 5 give the same picture. Callers share its buffers, so they must not write into
  // them.
  const photo = drawn.get(picture) ?? { f: encodeJpeg(draw(picture, FULL)), t: encodeJpeg(draw(picture, SMALL)) };
  drawn.set(picture, photo);
  return photo;
}
