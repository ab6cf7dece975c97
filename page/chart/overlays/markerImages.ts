// Pictures of marks that say where something is, and which way it heads. They point up; the map turns them.
import { drawImage, drawPixels } from "./drawnImage.ts";

/** CSS pixels. */
const BARBED = { halfLength: 17, headLength: 12, headBase: 13, barb: 6, barbsAt: [1, 6, 11] } as const;
const TILE = { half: 14, size: 22, radius: 6, outline: 4, casing: 1 } as const;
const ARROW = { length: 18, base: 14, notch: 5 } as const;
const DOT_RADIUS = 5;
const CASING = "#ffffff";

/** An arrow with feathers, for one that flows or blows. `ratio`: pixels for each CSS pixel. */
export function barbedArrowImage(colour: string, casing: string, ratio: number): ImageData {
  const { halfLength, headLength, headBase, barb, barbsAt } = BARBED;
  const middleX = Math.ceil((Math.max(headBase / 2, barb) + 1) * ratio);
  const middleY = Math.ceil((halfLength + 1) * ratio);
  const linePx = Math.max(1, Math.round(ratio));
  return drawPixels(2 * middleX, 2 * middleY, (canvas) => {
    canvas.translate(middleX, middleY);
    for (const [ink, grownPx] of [
      [casing, 1],
      [colour, 0],
    ] as const) {
      const neck = (headLength - halfLength) * ratio;
      const shaftPx = linePx + 2 * grownPx;
      canvas.fillStyle = ink;
      canvas.strokeStyle = ink;
      canvas.fillRect(-shaftPx / 2, neck - grownPx, shaftPx, halfLength * ratio - neck + 2 * grownPx);

      canvas.beginPath();
      canvas.moveTo(0, -halfLength * ratio);
      canvas.lineTo((headBase / 2) * ratio, neck);
      canvas.lineTo((-headBase / 2) * ratio, neck);
      canvas.closePath();
      canvas.fill();
      canvas.lineWidth = 2 * grownPx;
      if (grownPx > 0) canvas.stroke();

      canvas.beginPath();
      for (const at of barbsAt) {
        canvas.moveTo(-barb * ratio, (at + barb) * ratio);
        canvas.lineTo(0, at * ratio);
        canvas.lineTo(barb * ratio, (at + barb) * ratio);
      }
      canvas.lineWidth = shaftPx;
      canvas.stroke();
    }
  });
}

/** A boat: a tile for a picture on it, an arrow where her heading is known, else a dot. At `IMAGE_RATIO`. */
export function markerImage(shape: "tile" | "arrow" | "dot", colour: string): ImageData {
  const side = { tile: 2 * TILE.half, arrow: Math.max(ARROW.length, ARROW.base) + 1, dot: 2 * DOT_RADIUS + 1 }[shape];
  return drawImage(side, side, (canvas) => {
    canvas.translate(side / 2, side / 2);
    canvas.fillStyle = colour;
    canvas.beginPath();
    if (shape === "tile") {
      const { size, radius, outline, casing } = TILE;
      canvas.roundRect(-size / 2, -size / 2, size, size, radius);
      for (const [ink, width] of [
        [CASING, outline + 2 * casing],
        [colour, outline],
      ] as const) {
        canvas.strokeStyle = ink;
        canvas.lineWidth = width;
        canvas.stroke();
      }
      canvas.fillStyle = CASING;
    } else if (shape === "arrow") {
      const { length, base, notch } = ARROW;
      canvas.moveTo(0, -length / 2);
      canvas.lineTo(base / 2, length / 2);
      canvas.lineTo(0, length / 2 - notch);
      canvas.lineTo(-base / 2, length / 2);
      canvas.closePath();
    } else canvas.arc(0, 0, DOT_RADIUS, 0, 2 * Math.PI);
    canvas.fill();
  });
}
