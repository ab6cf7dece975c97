// Plates that need not be traced: from memory, from the release's archives, or from an earlier visit.
import { type Plate, plateKey } from "../../src/chart/hachure/plate.ts";
import type { Place } from "../../src/chart/hachure/plateGrid.ts";
import type { ArchiveRelief } from "./archiveRelief.ts";
import type { ReliefPlates } from "./reliefPlates.ts";
import type { ReliefTileCache } from "./reliefTileCache.ts";

interface PlateStores {
  readonly plates: ReliefPlates;
  readonly archives: Pick<ArchiveRelief, "plates">;
  readonly cache: Pick<ReliefTileCache<Plate>, "get"> | undefined;
}

export const cacheKey = (version: string, plate: string): string => `${version}|${plate}`;

/** By their key. */
export async function heldPlates(
  { plates, archives, cache }: PlateStores,
  version: string,
  places: readonly Place[],
  signal: AbortSignal,
): Promise<Map<string, Plate>> {
  const found = new Map<string, Plate>();
  // Filed under the plate's own `tx` and `ty`. These must equal the `x` and `y` of its place, or
  // `open` goes on counting the place as missing.
  const take = (plate: Plate | undefined) => {
    if (plate) found.set(plateKey(plate.tx, plate.ty), plate);
  };
  const open = () => places.filter(({ x, y }) => !found.has(plateKey(x, y)));
  for (const place of places) take(plates.held(version, place));
  // Functions, not promises: the cache is not touched when the archives fill every gap. Without a
  // cache the second one yields an empty list.
  const stored = [
    async (wanted: readonly Place[]) => (await archives.plates(wanted, signal)).values(),
    async (wanted: readonly Place[]) =>
      (await cache?.get(wanted.map(({ x, y }) => cacheKey(version, plateKey(x, y)))))?.values() ?? [],
  ];
  for (const read of stored) {
    // Worked out anew for each store, so the second is asked only for what the first lacked.
    const wanted = open();
    if (wanted.length === 0) break;
    for (const plate of await read(wanted)) {
      plates.keep(version, plate);
      take(plate);
    }
    // Plates that came before an abort have been kept by now.
    signal.throwIfAborted();
  }
  // Places found nowhere are simply missing from the map.
  return found;
}
