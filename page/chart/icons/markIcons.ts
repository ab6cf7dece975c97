// The picture of any charted mark by its icon's id, drawn when the map first asks for it.
import type { Map as MapRenderer } from "maplibre-gl";
import { coloursOf, oneOf, parseBuoyBeaconId, TOPMARKS, virtualAidOf } from "../../../src/chart/marks/buoyBeaconId.ts";
import { SECTOR_PICTURE, sectorsOfImage } from "../../../src/chart/marks/lightSectors.ts";
import { LIMIT_FORMS } from "../../../src/chart/shapes/limitForms.ts";
import { drawPixels } from "../overlays/drawnImage.ts";
import { buoyBeaconDrawing } from "./buoyBeaconIcon.ts";
import { circle, type Drawing, ICON_SIDE, paintDrawing } from "./drawing.ts";
import { facilityDrawing } from "./facilityIcons.ts";
import { hazardDrawing, lightDrawing } from "./hazardIcons.ts";
import { ICON_INKS, INK_ENDINGS, type InkEnding } from "./iconInks.ts";
import { landmarkDrawing } from "./landmarkIcons.ts";
import { limitSymbol } from "./limitSymbols.ts";
import { sectorDrawing } from "./sectorPicture.ts";
import { topmarkDrawing } from "./topmarkIcon.ts";

/** Null for an id that is none. */
export function markDrawing(id: string): Drawing | null {
  // A virtual aid carries the id of another mark, which is drawn at 0.55 inside a ring.
  const inner = virtualAidOf(id);
  if (inner !== null) {
    // A virtual aid within a virtual aid is refused, so the recursion goes one step deep at most.
    const drawing = virtualAidOf(inner) === null ? markDrawing(inner) : null;
    return (
      drawing && [
        { scale: 0.55, parts: drawing },
        { path: circle(12, 12, 10), stroke: "virtual", width: 1.4 },
      ]
    );
  }
  const look = parseBuoyBeaconId(id);
  if (look) return buoyBeaconDrawing(look);
  // Each function answers null for ids that it doesn't know, and the first drawing wins. The
  // facilities must come before the hazards, as "hazard-dot" is found only among them.
  return facilityDrawing(id) ?? lightDrawing(id) ?? hazardDrawing(id) ?? landmarkDrawing(id) ?? topmarkAlone(id);
}

/** "buoy-top~cu~R" */
function topmarkAlone(id: string): Drawing | null {
  const [start, code, colour = "", ...more] = id.split("~");
  // Anything after a third "~" makes the id invalid instead of being ignored.
  const topmark = start === "buoy-top" && more.length === 0 ? oneOf(TOPMARKS, code) : null;
  const colours = coloursOf(colour);
  // With 16 as the lower edge, a single cone spans y 12 to 15.6.
  return topmark && colours && topmarkDrawing(topmark, colours, 16);
}

interface Picture {
  readonly side: number;
  readonly drawing: Drawing;
  readonly ending: InkEnding;
}

const LIMIT = "limit~";

function pictureOf(name: string): Picture | null {
  const ending = INK_ENDINGS.findLast((one) => name.endsWith(one)) ?? "";
  // "hazard-wreck-night" becomes the id "hazard-wreck" with the ending "-night". The ending
  // chooses only the inks and, for sectors, the manner of drawing.
  const id = name.slice(0, name.length - ending.length);
  const sectors = sectorsOfImage(id);
  if (sectors.length > 0) {
    // Only the engraved looks, "-day" and "-night", have a wash, so its presence decides how the
    // sectors are drawn.
    const drawing = sectorDrawing(sectors, ICON_INKS[ending].wash !== undefined);
    return { side: SECTOR_PICTURE.side, drawing, ending };
  }
  if (id.startsWith(LIMIT)) {
    const form = oneOf(LIMIT_FORMS, id.slice(LIMIT.length));
    const symbol = form && limitSymbol(form);
    // Limit symbols bring their own size, while other marks use `ICON_SIDE`.
    return symbol && { side: symbol.size, drawing: symbol.drawing, ending };
  }
  const drawing = markDrawing(id);
  return drawing && { side: ICON_SIDE, drawing, ending };
}

/** Pixels for each CSS pixel. */
const pictureRatio = (): number => Math.min(3, Math.max(2, Math.ceil(window.devicePixelRatio || 1)));

export function markPicture(name: string, ratio = pictureRatio()): ImageData | null {
  const picture = pictureOf(name);
  if (!picture) return null;
  const { side, drawing, ending } = picture;
  // The image grows by the ratio and the canvas is scaled to match, so drawings keep their own
  // units: a side of 10 at ratio 2 fills 20 by 20 pixels.
  return drawPixels(side * ratio, side * ratio, (canvas) => {
    canvas.scale(ratio, ratio);
    paintDrawing(canvas, drawing, ICON_INKS[ending]);
  });
}

/** Draws at once: a picture that came later would have the map lay out every tile that uses it again. */
export function drawMissingMarks(map: MapRenderer): void {
  map.on("styleimagemissing", ({ id }) => {
    // Adding an image under a name that is already taken is an error in MapLibre.
    if (map.hasImage(id)) return;
    // Read once and used for both the pixels and `pixelRatio`; two different values would show the
    // mark at the wrong size.
    const ratio = pictureRatio();
    const picture = markPicture(id, ratio);
    // A name that is no mark is left missing.
    if (picture) map.addImage(id, picture, { pixelRatio: ratio });
  });
}
