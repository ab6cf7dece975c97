// The ways sailed by the own vessel and by crew devices.
import type { LineLayerSpecification, Map as MapRenderer } from "maplibre-gl";
import { casedLine, recolourCasedLine } from "../map/casedLine.ts";
import type { ChartHost, LinePalette } from "../map/chartHost.ts";
import { VESSEL_PALETTE } from "../map/chartPalette.ts";

/**
 * The source is added here but filled by CrewMarks.setCrewTracks; OwnVessel.clear empties it as
 * well.
 */
export const CREW_TRAIL = "crew-trail-src";
export const OWN_TRAIL = "vessel-trail-src";
/** What was sailed since the trail was last thinned. */
export const OWN_TRAIL_TAIL = "vessel-trail-tail-src";

const ROUND: NonNullable<LineLayerSpecification["layout"]> = { "line-join": "round", "line-cap": "round" };

/** The own way, also when it is looked at later. */
export const OWN_TRACK_STYLE = {
  core: { "line-width": 2, "line-opacity": 0.85, "line-dasharray": [1, 1.6] },
  casing: { "line-width": 4.2, "line-opacity": 0.6 },
} as const;

export function addTrailLayers(host: ChartHost): void {
  // MapLibre refuses a layer whose source does not exist yet, so sources are added before the
  // layers at the end.
  host.addSource(CREW_TRAIL);
  const crew = casedLine({
    id: "crew-trail",
    source: CREW_TRAIL,
    layout: ROUND,
    casing: { "line-color": "#ffffff", "line-width": 3.6, "line-opacity": 0.55 },
    core: { "line-color": ["get", "colour"], "line-width": 1.6, "line-opacity": 0.8, "line-dasharray": [1, 1.5] },
  });
  // Day colours are just the start: recolourTrail sets those of the current look later.
  const { core, casing } = VESSEL_PALETTE.day;
  // Trail and tail differ in id and source alone. Sharing one style lets the tail read as a
  // continuation of the trail.
  const own = [
    ["vessel-trail", OWN_TRAIL],
    ["vessel-trail-tail", OWN_TRAIL_TAIL],
  ].flatMap(([id = "", source = ""]) => {
    host.addSource(source);
    return casedLine({
      id,
      source,
      layout: ROUND,
      casing: { ...OWN_TRACK_STYLE.casing, "line-color": casing },
      core: {
        ...OWN_TRACK_STYLE.core,
        "line-dasharray": [...OWN_TRACK_STYLE.core["line-dasharray"]],
        "line-color": core,
      },
    });
  });
  for (const layer of [...crew, ...own]) host.addLayer(layer);
}

/**
 * Leaves the crew's trails as they are: their casing is fixed and their core takes its colour from
 * each feature. The ids must match those given in addTrailLayers.
 */
export function recolourTrail(map: MapRenderer, { core, casing }: LinePalette): void {
  for (const id of ["vessel-trail", "vessel-trail-tail"]) recolourCasedLine(map, id, core, casing);
}
