// Tiles that failed are asked for again, later each time, and at once when the device is online again.
import type { Map as MapRenderer, MapSourceDataEvent } from "maplibre-gl";
import { backoffMs } from "../../../src/backoff.ts";
import { insideOf, type TileManager } from "./rendererInside.ts";

const FIRST_MS = 2000;
const CAP_MS = 60_000;

/**
 * A key goes from failed to retrying when it is asked for again, and back if it fails once more.
 * The entry lives until both sets are empty and no timer waits.
 */
interface Failures {
  readonly failed: Set<string>;
  readonly retrying: Set<string>;
  /**
   * Counts rounds of waiting, not tiles.
   */
  fails: number;
  timer: ReturnType<typeof setTimeout> | null;
}

interface MapError {
  readonly error: Error;
  readonly sourceId?: string;
  readonly tile?: { readonly tileID?: { readonly key?: string } };
}

interface TileRetryPorts {
  /** The chart has finished loading. */
  isReady(): boolean;
  /** Tiles of a source fail; or all that failed have come, or are not wanted any more. */
  failing(sourceId: string, isFailing: boolean): void;
}

/** A request that the map itself gave up is no failure. */
const isGivenUp = ({ name }: Error): boolean => name === "AbortError";

export class TileRetry {
  /** The source whose tiles are being removed: what it says meanwhile means nothing. */
  private removingForRetry: string | null = null;
  private readonly map: MapRenderer;
  private readonly ports: TileRetryPorts;
  private readonly sources = new Map<string, Failures>();

  constructor(map: MapRenderer, ports: TileRetryPorts) {
    this.map = map;
    this.ports = ports;
    map.on("error", (event) => {
      const { error, sourceId, tile } = event as unknown as MapError;
      if (isGivenUp(error)) return;
      console.error("chart:", error);
      if (!ports.isReady()) map.triggerRepaint();
      const key = tile?.tileID?.key;
      // Errors that name no tile are logged but never retried.
      if (sourceId !== undefined && key !== undefined) this.failed(sourceId, key);
    });
    const settle = (event: MapSourceDataEvent) => this.settle(event);
    map.on("sourcedata", settle);
    map.on("sourcedataabort", settle);
    const online = () => this.online();
    window.addEventListener("online", online);
    map.on("remove", () => {
      window.removeEventListener("online", online);
      // A timer left running would reach into a map that is gone.
      for (const { timer } of this.sources.values()) clearTimeout(timer ?? undefined);
    });
  }

  failed(sourceId: string, tileKey: string): void {
    const known = this.sources.get(sourceId);
    const failures = known ?? { failed: new Set(), retrying: new Set(), fails: 0, timer: null };
    if (!known) {
      this.sources.set(sourceId, failures);
      this.ports.failing(sourceId, true);
    }
    failures.retrying.delete(tileKey);
    failures.failed.add(tileKey);
    // Tiles lost while a timer waits join its round: ten losses in a row start one timer and raise
    // fails by 1.
    if (failures.timer !== null) return;
    failures.fails += 1;
    failures.timer = setTimeout(
      () => {
        failures.timer = null;
        // Offline, the keys stay in failed with no timer, until online() or the next lost tile of
        // this source brings a retry.
        if (navigator.onLine) this.retrySource(sourceId);
      },
      backoffMs(failures.fails, FIRST_MS, CAP_MS),
    );
  }

  /** Asks for the failed tiles of a source now. */
  private retrySource(sourceId: string): void {
    const failures = this.sources.get(sourceId);
    if (!failures) return;
    if (failures.timer !== null) clearTimeout(failures.timer);
    failures.timer = null;
    const tiles = this.tilesOf(sourceId);
    // Copied before the set is cleared, as the loop below still needs the keys.
    const keys = [...failures.failed];
    failures.failed.clear();
    // A removed tile has no state, which settle takes as no longer wanted. Were a already removed,
    // an event during the removal of b would drop a from retrying too early.
    this.removingForRetry = sourceId;
    for (const key of keys) {
      // A tile that has loaded meanwhile, or that the map has let go, needs no retry.
      if (tiles?.getTileByID(key)?.state !== "errored") continue;
      tiles._removeTile(key);
      failures.retrying.add(key);
    }
    this.removingForRetry = null;
    // With nothing to wait for, no later event would end the failure, so it ends here.
    if (failures.retrying.size === 0) this.forget(sourceId);
    else insideOf(this.map)._update();
  }

  private settle({ sourceId, sourceDataType, tile }: MapSourceDataEvent): void {
    const failures = this.sources.get(sourceId);
    if (!failures || failures.retrying.size === 0 || sourceId === this.removingForRetry) return;
    if (!tile && sourceDataType !== "metadata") return;
    const tiles = this.tilesOf(sourceId);
    // Looks at every awaited key, not just the event's own, so tiles that the map dropped silently
    // are cleared too. Deleting the current key does not upset the walk over a Set.
    for (const key of failures.retrying) {
      const state = tiles?.getTileByID(key)?.state;
      if (state === undefined || state === "loaded") failures.retrying.delete(key);
    }
    const isOver = failures.retrying.size === 0 && failures.failed.size === 0 && failures.timer === null;
    if (isOver) this.forget(sourceId);
  }

  /**
   * The count goes with the entry: a source that fails again later is reported anew and starts at
   * 1.
   */
  private forget(sourceId: string): void {
    this.sources.delete(sourceId);
    this.ports.failing(sourceId, false);
  }

  private online(): void {
    for (const [sourceId, failures] of this.sources) {
      // The waits so far say nothing about the new connection. After five rounds, the next failure
      // passes 1 to backoffMs, not 6.
      failures.fails = 0;
      this.retrySource(sourceId);
    }
  }

  private tilesOf(sourceId: string): TileManager | undefined {
    return insideOf(this.map).style?.tileManagers[sourceId];
  }
}
