// A tap on a dot leads to where its marks can be told apart.
import type { Map as MapRenderer } from "maplibre-gl";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { t } from "../../../src/i18n/index.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { featureCard } from "../marks/featureCard.ts";

const REACH_PX = 14;
const LAYERS = ["hazard-dot", "aid-dot"];
/** What is known of a dot from far out says little about how far in its marks lie. */
const MOST_STEPS = 3;

interface Dot {
  /** The least zoom at which a symbol of its marks shows. */
  readonly mz: unknown;
  /** The zoom at which they stand apart. */
  readonly sep?: unknown;
  /** Two of them lie at one place. */
  readonly same?: unknown;
}

/** Where its marks show, and stand apart. */
export function dotZoom({ mz, sep, same }: Dot, zoom: number): number {
  const shown = Math.max(zoom + 1, isFiniteNumber(mz) ? mz : 0);
  if (!isFiniteNumber(sep)) return Math.min(shown, zoom + MOST_STEPS);
  return Math.min(same ? shown : Math.max(shown, sep), MARK_ZOOMS.marksMax);
}

export function dotTaps(map: MapRenderer, goTo: (lon: number, lat: number, zoom: number) => void): TappableThings {
  const hitsAt = ({ x, y }: ScreenPoint): TapHit[] => {
    const layers = LAYERS.filter((id) => map.getLayer(id));
    const box: [[number, number], [number, number]] = [
      [x - REACH_PX, y - REACH_PX],
      [x + REACH_PX, y + REACH_PX],
    ];
    const dots = layers.length === 0 ? [] : map.queryRenderedFeatures(box, { layers });
    const found = dots.flatMap(({ geometry, properties }) => {
      if (geometry.type !== "Point") return [];
      const [lon = 0, lat = 0] = geometry.coordinates;
      const at = project(map, lon, lat);
      const apartPx = Math.hypot(at.x - x, at.y - y);
      return apartPx > REACH_PX ? [] : [{ lon, lat, properties, apartPx }];
    });
    found.sort((a, b) => a.apartPx - b.apartPx);
    // One dot stands for many marks already: the nearest leads to where they can be told apart.
    return found.slice(0, 1).map(({ lon, lat, properties }) => ({
      key: `dot ${properties.id}`,
      label: properties.one ? featureCard(properties, new Map()).line : t("map.cls.other"),
      lon,
      lat,
      select: () =>
        goTo(lon, lat, dotZoom({ mz: properties.mz, sep: properties.sep, same: properties.same }, map.getZoom())),
    }));
  };
  return { hitsAt };
}
