// Charted marks that a finger covers: of several the user says which one was meant.
import type { Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import { partsAt, placeOf, pointsAt } from "../callout/drawnSymbols.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { featureCard } from "../marks/featureCard.ts";

/** Nearer together than a finger can tell apart. */
const REACH_PX = 14;
const LAYERS: ReadonlySet<string> = new Set(["feat-pt", "feat-osm-pt", "hazard-symbol"]);

export interface TapMeaning {
  /** Work on the chart takes every tap. */
  readonly isTaken: () => boolean;
  /** A tap tries the water as an anchorage, whatever is charted about it: of several marks nobody has to choose. */
  readonly isSeeking: () => boolean;
}

export function markTaps(map: MapRenderer, meaning: TapMeaning, open: (at: LatLon) => void): TappableThings {
  return {
    hitsAt: (point) => {
      if (meaning.isTaken()) return [];
      const found = pointsAt(map, point, REACH_PX, (id) => LAYERS.has(id));
      const bearingDeg = map.getBearing();
      const hits = new Map<string, TapHit>();
      for (const feature of found) {
        const place = placeOf(feature);
        const icon = partsAt(found, place, bearingDeg);
        // One for each place: what stands there together is told together.
        if (hits.has(place) || icon.length === 0) continue;
        const [lon = 0, lat = 0] = place.split(",").map(Number);
        const { name, line, isHazard } = featureCard(feature.properties, new Map());
        // The name of a danger does not say that it is one.
        const label = (!isHazard && name) || line;
        hits.set(place, {
          key: `mark ${place}`,
          label,
          lon,
          lat,
          icon,
          isDanger: isHazard,
          isOfSpot: true,
          select: () => open({ lon, lat }),
        });
      }
      const awayPx = ({ lon, lat }: LatLon) => {
        const { x, y } = project(map, lon, lat);
        return Math.hypot(x - point.x, y - point.y);
      };
      const nearestFirst = [...hits.values()].sort((a, b) => awayPx(a) - awayPx(b));
      // One stays: beside a sailor's place or a vessel it may be what was meant.
      return nearestFirst.slice(0, meaning.isSeeking() ? 1 : undefined);
    },
  };
}
