// The bathymetry registry of the release that a reader follows, with the official charts in it.
import { BATHY_DOCS, OFFICIAL_DOC, REGISTRY_DOC } from "../../data/bathymetry/dataRoots.ts";
import { validFootprint } from "../../data/bathymetry/officialAreas.ts";
import { officialDocRows, withOfficialRows } from "../../data/bathymetry/officialRows.ts";
import { type BathyRegistry, parseRegistry } from "../../data/bathymetry/registry.ts";
import type { ReaderBlocks } from "./blockUse.ts";
import { LastParsed } from "./lastParsed.ts";

export const REGISTRY_PATH = `${BATHY_DOCS}/${REGISTRY_DOC}`;
export const OFFICIAL_PATH = `${BATHY_DOCS}/${OFFICIAL_DOC}`;
/** All that a registry names. */
export const REGISTRY_DOCS = [REGISTRY_PATH, OFFICIAL_PATH, `${BATHY_DOCS}/footprints/`] as const;
export const REGISTRY_UNREADABLE = "the bathymetry registry is not one this build reads";

export class HeldRegistry {
  readonly #blocks: Pick<ReaderBlocks, "doc">;
  readonly #parsed = new LastParsed((doc, official) =>
    parseRegistry(official === undefined ? doc : withOfficialRows(doc, officialDocRows(official)), BATHY_DOCS),
  );

  constructor(blocks: Pick<ReaderBlocks, "doc">) {
    this.#blocks = blocks;
  }

  /**
   * "none" where the release has none that this build reads. The same object as long as both documents stand; its
   * footprints are addressed by their path in the release.
   */
  read(): BathyRegistry | "none" | "not yet" {
    const doc = this.#blocks.doc(REGISTRY_PATH);
    const official = this.#blocks.doc(OFFICIAL_PATH);
    if (doc === "not yet" || official === "not yet") return "not yet";
    if (doc === "none") return "none";
    return this.#parsed.of(doc.json, official === "none" ? undefined : official.json) ?? "none";
  }
}

/** The registry's path, unless the release has one that this build reads. */
export function unreadRegistry(release: Pick<ReaderBlocks, "doc">): readonly string[] {
  return typeof new HeldRegistry(release).read() === "object" ? [] : [REGISTRY_PATH];
}

/** The registry with the outlines of official charts, which come as documents of their own, by their path. */
export function withFootprints(registry: BathyRegistry, footprints: ReadonlyMap<string, unknown>): BathyRegistry {
  if (footprints.size === 0) return registry;
  const regions = registry.regions.map((row) => {
    const footprint = row.footprintUrl === undefined ? undefined : footprints.get(row.footprintUrl);
    return validFootprint(footprint) ? { ...row, footprint } : row;
  });
  return { ...registry, regions };
}
