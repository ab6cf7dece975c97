// The bathymetry registry for the boat's fix, with the outlines of the official charts about her.
import { validFootprint } from "../../data/bathymetry/officialAreas.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { type LatLon, lonInBbox } from "../../geo.ts";
import type { ReaderBlocks } from "../coreBlocks/blockUse.ts";
import { HeldRegistry, REGISTRY_UNREADABLE, withFootprints } from "../coreBlocks/heldRegistry.ts";

/** How far about an official chart, in degrees, its outline is read. */
const NEAR_DEG = 0.2;

export class ChartAtFix {
  readonly #blocks: Pick<ReaderBlocks, "doc">;
  readonly #registry: HeldRegistry;
  #last: { readonly from: BathyRegistry; readonly outlines: string; readonly chart: BathyRegistry } | undefined;

  constructor(blocks: Pick<ReaderBlocks, "doc">) {
    this.#blocks = blocks;
    this.#registry = new HeldRegistry(blocks);
  }

  /**
   * The same object as long as the registry and the outlines in it stay. Adds the documents that it needs to `docs`.
   * Throws where the release has no registry that this build reads.
   */
  at({ lon, lat }: LatLon, docs: string[]): BathyRegistry | "not yet" {
    const registry = this.#registry.read();
    if (registry === "not yet") return registry;
    if (registry === "none") throw new Error(REGISTRY_UNREADABLE);
    const footprints = new Map<string, unknown>();
    for (const { footprintUrl, bounds } of registry.regions) {
      const [west, south, east, north] = bounds;
      const near = [west - NEAR_DEG, south - NEAR_DEG, east + NEAR_DEG, north + NEAR_DEG] as const;
      if (footprintUrl === undefined || lat < near[1] || lat > near[3] || !lonInBbox(lon, near)) continue;
      docs.push(footprintUrl);
      const doc = this.#blocks.doc(footprintUrl);
      if (typeof doc === "object" && validFootprint(doc.json)) footprints.set(footprintUrl, doc.json);
    }
    const outlines = [...footprints.keys()].join(" ");
    if (this.#last?.from !== registry || this.#last.outlines !== outlines) {
      this.#last = { from: registry, outlines, chart: withFootprints(registry, footprints) };
    }
    return this.#last.chart;
  }
}
