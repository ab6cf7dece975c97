// A thing's symbol on the chart as a small picture of its own.
import type { MapGeoJSONFeature, Map as MapRenderer } from "maplibre-gl";
import { DEG } from "../../../src/geo.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

/** CSS pixels, degrees clockwise on the screen, and opacities from 0 to 1. */
export type IconPart =
  | {
      readonly kind: "icon";
      /** By its name on the map. */
      readonly image: string;
      readonly size: number;
      readonly rotate: number;
      readonly opacity: number;
    }
  | {
      readonly kind: "circle";
      /**
       * Of the fill alone; the stroke lies outside it.
       */
      readonly r: number;
      readonly color: string;
      readonly opacity: number;
      readonly stroke: string;
      readonly strokeWidth: number;
      readonly strokeOpacity: number;
    }
  /** A vessel's shape about its middle. */
  | {
      readonly kind: "hull";
      readonly outline: readonly ScreenPoint[];
      readonly core: string;
      readonly casing: string;
      readonly casingWidth: number;
      readonly opacity: number;
    };

const CIRCLE_RADIUS_PX = 5;
const BLACK = "#000000";
/** Fainter than this a circle is there for fingers alone. */
const SEEN_ALPHA = 0.05;

const numberOr = (value: unknown, other: number): number => (isFiniteNumber(value) ? value : other);

/** The renderer's own colours write themselves. */
function colourOf(value: unknown): { readonly text: string; readonly alpha: number } {
  if (value === undefined || value === null) return { text: BLACK, alpha: 1 };
  // Object() lets any value be asked for its alpha, even a plain string, which has none and so
  // counts as opaque.
  const { a } = Object(value) as { readonly a?: unknown };
  return { text: String(value), alpha: numberOr(a, 1) };
}

/** As the map draws the feature; null where nothing of it would be seen. */
export function iconPartOf({ layer }: Pick<MapGeoJSONFeature, "layer">, bearingDeg: number): IconPart | null {
  // A symbol without an image name, a circle too faint in both fill and stroke, and every other
  // layer type give null.
  const layout: Readonly<Record<string, unknown>> = layer.layout ?? {};
  const paint: Readonly<Record<string, unknown>> = layer.paint ?? {};
  if (layer.type === "symbol") {
    const image = layout["icon-image"];
    const name = typeof image === "object" && image !== null && "name" in image ? image.name : image;
    if (typeof name !== "string" || name === "") return null;
    // An icon fixed to the map turns against the bearing: rotated by 90 on a chart with bearing
    // 30, it stands at 60 on the screen.
    const turnsWithMap = layout["icon-rotation-alignment"] === "map";
    return {
      kind: "icon",
      image: name,
      size: numberOr(layout["icon-size"], 1),
      rotate: numberOr(layout["icon-rotate"], 0) - (turnsWithMap ? bearingDeg : 0),
      opacity: numberOr(paint["icon-opacity"], 1),
    };
  }
  if (layer.type !== "circle") return null;
  const fill = colourOf(paint["circle-color"]);
  const stroke = colourOf(paint["circle-stroke-color"]);
  const opacity = numberOr(paint["circle-opacity"], 1);
  const strokeWidth = numberOr(paint["circle-stroke-width"], 0);
  const strokeOpacity = numberOr(paint["circle-stroke-opacity"], 1);
  // Layer opacity and the colour's own alpha multiply: 0.5 times 0.08 is 0.04, unseen. A stroke
  // counts only if it has a width.
  const isSeen = opacity * fill.alpha > SEEN_ALPHA || (strokeWidth > 0 && strokeOpacity * stroke.alpha > SEEN_ALPHA);
  if (!isSeen) return null;
  const r = numberOr(paint["circle-radius"], CIRCLE_RADIUS_PX);
  return { kind: "circle", r, color: fill.text, opacity, stroke: stroke.text, strokeWidth, strokeOpacity };
}

/**
 * A part ready to draw: reach is its farthest extent from the middle, in CSS pixels, and draw
 * expects the origin at that middle.
 */
interface DrawnPart {
  readonly reach: number;
  draw(context: CanvasRenderingContext2D): void;
}

/** Its middle is the thing's place on the chart. */
export function iconEl(map: Pick<MapRenderer, "getImage">, parts: readonly IconPart[]): HTMLCanvasElement {
  // Parts whose image cannot be drawn drop out, and the canvas is sized by the rest.
  const drawn = parts.flatMap((part) => drawnPart(map, part) ?? []);
  // An even number of pixels, so the middle falls between two whole halves: a reach of 6.5 gives
  // 14. With no parts it is 2.
  const side = 2 * Math.ceil(Math.max(1, ...drawn.map(({ reach }) => reach)));
  const ratio = devicePixelRatio || 1;
  const canvas = document.createElement("canvas");
  // The bitmap has the screen's density: 14 CSS pixels at ratio 1.5 make 21.
  canvas.width = Math.ceil(side * ratio);
  canvas.height = canvas.width;
  canvas.style.width = `${side}px`;
  canvas.style.height = `${side}px`;
  const context = canvas.getContext("2d");
  for (const { draw } of context ? drawn : []) {
    // Set afresh for each part, since an image part leaves its rotation behind.
    context?.setTransform(ratio, 0, 0, ratio, (side / 2) * ratio, (side / 2) * ratio);
    if (context) draw(context);
  }
  return canvas;
}

function drawnPart(map: Pick<MapRenderer, "getImage">, part: IconPart): DrawnPart | null {
  switch (part.kind) {
    case "icon":
      return drawnImage(map, part);
    case "circle":
      return {
        reach: part.r + part.strokeWidth,
        draw: (context) => {
          circle(context, part.r);
          context.globalAlpha = part.opacity;
          context.fillStyle = part.color;
          context.fill();
          if (part.strokeWidth <= 0) return;
          // A stroke is centred on its path, so half its width is added: radius 5 and width 2 give
          // an arc at 6, inked from 5 to 7, which is the reach.
          circle(context, part.r + part.strokeWidth / 2);
          context.globalAlpha = part.strokeOpacity;
          context.lineWidth = part.strokeWidth;
          context.strokeStyle = part.stroke;
          context.stroke();
        },
      };
    case "hull":
      return {
        reach: Math.max(0, ...part.outline.map(({ x, y }) => Math.hypot(x, y))) + part.casingWidth + 1,
        draw: (context) => {
          context.beginPath();
          for (const { x, y } of part.outline) context.lineTo(x, y);
          context.closePath();
          context.globalAlpha = part.opacity;
          context.lineJoin = "round";
          // Doubled, as the fill drawn after it goes over the inner half.
          context.lineWidth = 2 * part.casingWidth;
          context.strokeStyle = part.casing;
          context.stroke();
          context.fillStyle = part.core;
          context.fill();
        },
      };
  }
}

/**
 * Starts a new path, else the stroke would also follow the fill's circle.
 */
function circle(context: CanvasRenderingContext2D, radius: number): void {
  context.beginPath();
  context.arc(0, 0, radius, 0, 2 * Math.PI);
}

/** An image that is a distance field holds no colours. */
function drawnImage(map: Pick<MapRenderer, "getImage">, part: Extract<IconPart, { kind: "icon" }>): DrawnPart | null {
  const image = map.getImage(part.image);
  if (!image || image.sdf) return null;
  const { width, height, data } = image.data;
  // An image 64 pixels wide with pixel ratio 2 and size 0.5 is drawn 16 wide.
  const scale = part.size / image.pixelRatio;
  // Half the diagonal of these, taken as reach, holds the image at any rotation.
  const [w, h] = [width * scale, height * scale];
  return {
    reach: Math.hypot(w, h) / 2,
    draw: (context) => {
      const picture = document.createElement("canvas");
      picture.width = width;
      picture.height = height;
      // putImageData ignores transform and opacity, so the pixels go through a canvas of their
      // own, which drawImage then turns, scales and fades.
      picture.getContext("2d")?.putImageData(new ImageData(new Uint8ClampedArray(data), width, height), 0, 0);
      context.globalAlpha = part.opacity;
      context.rotate(part.rotate * DEG);
      context.drawImage(picture, -w / 2, -h / 2, w, h);
    },
  };
}
