// Reads the tide of the first view with its depths: the application, once it starts, keeps the page too busy for it.
import type { LatLon } from "../../src/geo.ts";
import { keptTideAt } from "../model/tide/keptTide.ts";
import { readTideAhead } from "../model/tide/tideModelAt.ts";

export async function readEarlyTide({ lon, lat }: LatLon): Promise<void> {
  if (keptTideAt(lon, lat) === undefined) await readTideAhead(lon, lat);
}
