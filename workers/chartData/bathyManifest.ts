// The bathymetry manifest: read from the release, adopted, and read again when there may be another.

import { backoffMs } from "../../src/backoff.ts";
import { BATHY_DOCS, OFFICIAL_DOC, REGISTRY_DOC } from "../../src/data/bathymetry/dataRoots.ts";
import { validFootprint } from "../../src/data/bathymetry/officialAreas.ts";
import { officialDocRows, withOfficialRows } from "../../src/data/bathymetry/officialRows.ts";
import { BathyManifestError, type BathyRegistry, parseRegistry } from "../../src/data/bathymetry/registry.ts";
import type { BathyRow } from "../../src/data/bathymetry/registryRow.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { SayError } from "../../src/data/failureWords.ts";
import { t } from "../../src/i18n/index.ts";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { readReleaseDoc } from "../../storage/blocks/blockReads.ts";
import { Listeners } from "../../storage/listeners.ts";

/** Throws `BathyManifestError` for one that is there and cannot be used. */
export async function readBathyManifest(blocks: BlockClient): Promise<BathyRegistry> {
  const read = (name: string) => readReleaseDoc(`${BATHY_DOCS}/${name}`, "view", undefined, blocks);
  // One failed read fails both. "update" passes through unchanged, and other failures become words
  // for the user; `revalidate` takes neither for an invalid manifest.
  const [document, official] = await Promise.all([read(REGISTRY_DOC), read(OFFICIAL_DOC)]).catch((error: unknown) => {
    console.warn("block release unreachable", error);
    if (error instanceof FetchFailed && error.reason === "update") throw error;
    throw new SayError(t("data.depthUnreachable"));
  });
  // A registry that is not there counts as unusable, not as out of reach, so a revalidation lets
  // go of the adopted one. The official document may be absent: it then adds no rows.
  if (document === undefined) throw new BathyManifestError([`${REGISTRY_DOC} is not in the block release`]);
  const rows = official === undefined ? [] : officialDocRows(official);
  const registry = parseRegistry(withOfficialRows(document, rows), BATHY_DOCS);
  return { ...registry, regions: await Promise.all(registry.regions.map((row) => withFootprint(row, blocks))) };
}

/** Without its footprint an official chart counts for its whole bounds. */
async function withFootprint(row: BathyRow, blocks: BlockClient): Promise<BathyRow> {
  if (row.footprintUrl === undefined) return row;
  // The handler returns undefined, so a failed read only leaves the row without its footprint and
  // cannot fail the whole manifest.
  const footprint = await readReleaseDoc(row.footprintUrl, "view", undefined, blocks).catch((error: unknown) =>
    console.warn(`footprint of ${row.id} not read`, error),
  );
  return validFootprint(footprint) ? { ...row, footprint } : row;
}

/**
 * True after a failed read and after a footprint that did not pass `validFootprint`. Rows without
 * an address never count, or the retries would not end.
 */
const lacksOutline = ({ regions }: BathyRegistry): boolean =>
  regions.some(({ footprintUrl, footprint }) => footprintUrl !== undefined && footprint === undefined);

/** Where an official chart's outline is missing, there are no depths beside it: it is asked for again, ever later. */
const OUTLINE_RETRY = { firstMs: 5000, capMs: 600_000 } as const;

export interface ManifestNews {
  /** Null: the one known until now is no longer valid. */
  readonly manifest: BathyRegistry | null;
  readonly version: string | null;
  /**
   * "read" is the first one, "release" a revalidation that found another version, whatever set it
   * off, and "invalid" comes with a null manifest.
   */
  readonly why: "read" | "release" | "invalid";
}

export type Revalidation = "ok" | "invalid" | "unreachable";

/**
 * Holds the one adopted manifest and tells of each change. First reads and revalidations are each
 * shared while they run, and every change goes through `adopt`.
 */
export class BathyManifests {
  readonly news = new Listeners<ManifestNews>();

  private readonly blocks: BlockClient;
  private adopted: BathyRegistry | null = null;
  /**
   * Goes up with each adoption, of null too, so that a revalidation can tell whether another came
   * in while it read.
   */
  private adoptions = 0;
  private reading: Promise<BathyRegistry> | undefined;
  private revalidating: Promise<Revalidation> | undefined;
  /**
   * Set when a revalidation begins, however it ends.
   */
  revalidatedAtMs: number | undefined;
  private outlineTries = 0;
  private outlineTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(blocks: BlockClient) {
    this.blocks = blocks;
    blocks.adopted.add(() => void this.followRelease());
  }

  get held(): BathyRegistry | null {
    return this.adopted;
  }

  /** Read on first need. */
  async current(): Promise<BathyRegistry> {
    if (this.adopted) return this.adopted;
    // Callers share the read that runs. It is cleared on failure too, so that the next call tries
    // again.
    this.reading ??= this.readFirst().finally(() => {
      this.reading = undefined;
    });
    return this.reading;
  }

  /** Reads it again. What is adopted stays as long as nothing better is known. */
  revalidateBathyManifest(): Promise<Revalidation> {
    // The outlines are looked at after every outcome, which is how one retry leads to the next.
    this.revalidating ??= this.revalidate().finally(() => {
      this.revalidating = undefined;
      this.followOutlines();
    });
    return this.revalidating;
  }

  private async readFirst(): Promise<BathyRegistry> {
    const manifest = await readBathyManifest(this.blocks);
    // One that was adopted during the read wins over this one.
    if (this.adopted) return this.adopted;
    this.adopt(manifest, "read");
    this.followOutlines();
    return manifest;
  }

  private followOutlines(): void {
    // At most one retry is pending: a revalidation from elsewhere replaces its timer.
    clearTimeout(this.outlineTimer);
    if (!this.adopted || !lacksOutline(this.adopted)) {
      this.outlineTries = 0;
      return;
    }
    this.outlineTries += 1;
    const waitMs = backoffMs(this.outlineTries, OUTLINE_RETRY.firstMs, OUTLINE_RETRY.capMs);
    this.outlineTimer = setTimeout(() => void this.revalidateBathyManifest(), waitMs);
  }

  private async revalidate(): Promise<Revalidation> {
    const { adopted, adoptions } = this;
    this.revalidatedAtMs = Date.now();
    const isLast = () => adopted !== null && this.adoptions === adoptions;
    try {
      const manifest = await (adopted ? readBathyManifest(this.blocks) : this.current());
      // With nothing adopted before, `current` has adopted it already. An equal version is dropped
      // without news, so a late outline gets in only where it changes the version.
      if (isLast() && adopted && manifestVersion(manifest) !== manifestVersion(adopted))
        this.adopt(manifest, "release");
      return "ok";
    } catch (error) {
      if (!(error instanceof BathyManifestError)) return "unreachable";
      if (isLast()) this.adopt(null, "invalid");
      return "invalid";
    }
  }

  /** Reads that run began with the release before. */
  private async followRelease(): Promise<void> {
    // Without this wait the call below would join a revalidation that runs and may have read the
    // older release. With nothing adopted, the next `current` reads.
    await Promise.allSettled([this.reading, this.revalidating]);
    if (this.adopted) await this.revalidateBathyManifest();
  }

  private adopt(manifest: BathyRegistry | null, why: ManifestNews["why"]): void {
    // Set before the news goes out, so that a listener that asks `held` gets the new one.
    this.adopted = manifest;
    this.adoptions += 1;
    this.news.tell({ manifest, version: manifest && manifestVersion(manifest), why });
  }
}
