// A real browser that makes heat maps of the sample waters.
import type { Page } from "playwright-core";
import type { ComputeRequest } from "../../src/compute/computeMessages.ts";
import { type LatLon, metresPerDegLat, metresPerDegLon } from "../../src/geo.ts";
import { DEFAULT_PARAMS } from "../../src/settings/boatParams.ts";
import { CHART_DATUM, DATUM_M } from "../../standin/data/area.ts";
import { type DataServer, serveData } from "../../standin/data/server.ts";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./computePage/main.ts";

/**
 * Supplies what a heat map in a browser needs: a fixed tide, a request for a given view, and a
 * page with its data server. open starts the server first, because the page's host is given its
 * address, and close stops the page before the server it reads from.
 */
export const TIDE = {
  state: "known",
  low: 0.4,
  high: 3.9,
  now: 2,
  rate: 0.2,
  z0: DATUM_M,
  datum: CHART_DATUM,
} as const;

/** A view of so many metres about a place, as the page asks for it. */
export function viewOf(
  { lon, lat }: LatLon,
  [widthM, heightM]: readonly [number, number],
): Omit<ComputeRequest, "type" | "id"> {
  // Half the size to each side of the place. A degree of longitude shrinks with latitude, so it is
  // converted at the place's own.
  const [dLon, dLat] = [widthM / 2 / metresPerDegLon(lat), heightM / 2 / metresPerDegLat(lat)];
  // The longer side gets 512 cells. A view of 16,000 by 10,000 m has cells of 31.25 m and a grid
  // of 512 by 320.
  const cellSize = Math.max(widthM, heightM) / 512;
  const [width, height] = [Math.ceil(widthM / cellSize), Math.ceil(heightM / cellSize)];
  const grid = { bbox: [lon - dLon, lat - dLat, lon + dLon, lat + dLat], width, height, cellSize } as const;
  return { grid, params: DEFAULT_PARAMS, includeHazards: true, includeHeat: true, tide: TIDE };
}

export class AnchoragePage {
  private readonly built = new BuiltPage();
  private server: DataServer | undefined;

  async open(): Promise<Page> {
    this.server = await serveData();
    await this.built.start("computePage");
    const page = await (await this.built.visitor()).newPage();
    await page.goto(this.built.served.address);
    await page.evaluate((url) => window.anchorages.startHost(url), `${this.server.origin}/blocks/v1/manifest.json`);
    return page;
  }

  async close(): Promise<void> {
    await this.built.stop();
    // There is no server yet if open was not called or failed early.
    await this.server?.close();
  }
}
