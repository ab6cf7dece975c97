// Tells whoever measures the page what each part of the screen shows of the depth chart.
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import type { Point } from "../../../src/rings.ts";
import type { ChartImage } from "./chartImages.ts";
import { sameStyle } from "./frameReach.ts";
import { outlineOnScreen, sameCamera } from "./imagePlacement.ts";

/** Of an older style or release; coarser; still loading; with unread parts; moved from another view; as it stays. */
type ShownClass = "stale-gen" | "coarser" | "provisional" | "hatch" | "placed" | "final";

interface ScreenRegion {
  readonly cls: ShownClass;
  /** Its outline in device pixels, then that of a hole in it. */
  readonly polygon: readonly (readonly Point[])[];
}

export interface ScreenReport {
  readonly regions: readonly ScreenRegion[];
  /** Nothing better will come. */
  readonly isFinal: boolean;
}

export function reportFeel(
  shown: ChartImage | null,
  surround: ChartImage | null,
  screen: ChartCamera,
  isOfNow: (image: ChartImage) => boolean,
): ScreenReport {
  const regions: ScreenRegion[] = [];
  const outline = shown ? [outlineOnScreen(shown, screen)] : [];
  const isExact = shown !== null && sameCamera(shown.cam, screen);
  if (surround && !isExact) {
    const polygon = [outlineOnScreen(surround, screen), ...outline];
    regions.push({ cls: isOfNow(surround) ? "coarser" : "stale-gen", polygon });
  }
  if (!shown) return { regions, isFinal: false };
  const cls = isOfNow(shown) ? (isExact ? exactClass(shown) : "placed") : "stale-gen";
  regions.push({ cls, polygon: outline });
  return { regions, isFinal: cls === "final" && (shown.isOwnPaint || isAbout(surround, shown)) };
}

const exactClass = ({ pending, failed }: ChartImage): ShownClass =>
  pending > 0 ? "provisional" : failed > 0 ? "hatch" : "final";

const isAbout = (surround: ChartImage | null, { cam, style, version }: ChartImage): boolean =>
  surround !== null &&
  surround.cam.lon === cam.lon &&
  surround.cam.lat === cam.lat &&
  surround.cam.bearing === cam.bearing &&
  surround.version === version &&
  sameStyle(surround.style, style);
