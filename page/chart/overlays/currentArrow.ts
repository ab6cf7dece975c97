// The arrows of tidal currents. They point up; the map turns each along its current.
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { drawImage } from "./drawnImage.ts";

type CurrentKind = "flood" | "ebb" | "slack";

export const CURRENT_COLOURS: Readonly<Record<Theme, Readonly<Record<CurrentKind | "halo", string>>>> = {
  day: { flood: "#0a5877", ebb: "#8a4b00", slack: "#43565d", halo: "#ffffff" },
  night: { flood: "#7fb0bf", ebb: "#b5863e", slack: "#96a0a1", halo: "#081019" },
};

/**
 * CSS pixels left free on each side. The halo's line is 3 wide and half of it falls outside the
 * arrow's outline, so the picture's edge would cut it off without this room.
 */
const MARGIN = 3;
const SLACK = { size: 20, radius: 6 } as const;
const ARROW = { width: 16, height: 34, head: 15, shaft: 2.2 } as const;

/**
 * The map expression in currentIcon puts the same text together, so a change of the pattern here
 * has to be made there too.
 */
export const currentArrowId = (kind: CurrentKind, theme: Theme): string => `current-${kind}-${theme}`;

export function currentArrowImage(kind: CurrentKind, theme: Theme): ImageData {
  const { [kind]: colour, halo } = CURRENT_COLOURS[theme];
  return kind === "slack" ? slackRing(colour, halo) : arrow(colour, halo);
}

function slackRing(colour: string, halo: string): ImageData {
  const side = SLACK.size + 2 * MARGIN;
  return drawImage(side, side, (canvas) => {
    // The halo goes first: the ring of 2 covers its middle and leaves 0.5 showing along either
    // edge.
    for (const [width, ink] of [
      [3, halo],
      [2, colour],
    ] as const) {
      canvas.beginPath();
      canvas.arc(side / 2, side / 2, SLACK.radius, 0, 2 * Math.PI);
      canvas.lineWidth = width;
      canvas.strokeStyle = ink;
      canvas.stroke();
    }
  });
}

function arrow(colour: string, halo: string): ImageData {
  const width = ARROW.width + 2 * MARGIN;
  const height = ARROW.height + 2 * MARGIN;
  return drawImage(width, height, (canvas) => {
    const middle = width / 2;
    // With a width of 16 the head reaches 7 to either side of the middle at 11; the neck lies at
    // 18 and the foot at 37 of a height of 40.
    const half = ARROW.width / 2 - 1;
    const neck = MARGIN + ARROW.head;
    const foot = height - MARGIN;
    canvas.beginPath();
    canvas.moveTo(middle, MARGIN);
    for (const [x, y] of [
      [half, neck],
      [ARROW.shaft, neck],
      [ARROW.shaft, foot],
      [-ARROW.shaft, foot],
      [-ARROW.shaft, neck],
      [-half, neck],
    ] as const) {
      canvas.lineTo(middle + x, y);
    }
    canvas.closePath();
    canvas.lineWidth = 3;
    canvas.strokeStyle = halo;
    // Stroked before the fill, which then covers the inner half of the halo. The other way round,
    // the shaft of 4.4 would keep only 1.4 of its colour.
    canvas.stroke();
    canvas.fillStyle = colour;
    canvas.fill();
  });
}
