// Reads what the official charts say of one spot.
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { type OfficialSpot, officialSpotOf } from "../../src/data/charts/officialSpot.ts";
import { lonInBbox } from "../../src/geo.ts";
import type { MarkReaders } from "./markReaders.ts";

/** Null where no official chart lies. Throws a `FetchFailed` where one does and could not be read. */
export async function officialChartDetailAt(
  { charts }: Pick<MarkReaders, "charts">,
  lon: number,
  lat: number,
  signal?: AbortSignal,
): Promise<OfficialSpot | null> {
  const { manifest, tiles, failures } = await charts.sweep([lon, lat, lon, lat], {
    layers: ["detail"],
    cls: "own",
    signal,
  });
  const failure = failures.join("; ");
  if (!manifest) throw new FetchFailed("network", failure || "official chart unreadable");
  const covering = manifest.meta.regions.filter(
    ({ bounds }) => lat >= bounds[1] && lat <= bounds[3] && lonInBbox(lon, bounds),
  );
  if (covering.length === 0) return null;
  if (failure) throw new FetchFailed("network", failure);
  const objects = tiles.detail.flat();
  for (const region of covering) {
    const spot = officialSpotOf(region, objects, lon, lat);
    if (spot) return spot;
  }
  return null;
}
