// What a worker does when the page runs short of memory.

import { forgetSpareArrays } from "../../src/chart/depth/spareArrays.ts";
import { letGo } from "../../src/data/tiles/memoryShort.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";

const MIB = 2 ** 20;
/** Asked for in turn, so that the platform frees what nobody holds any more. */
const RESERVE_BYTES = [1024 * MIB, 640 * MIB, 192 * MIB] as const;

const collecting = new Listeners<void>();

/** Runs the hook whenever garbage is to be collected. */
export const whenCollecting = (hook: () => void): Release => collecting.add(hook);

/** Takes a large piece of memory and gives it back at once. Platforms that don't tell how much they have are left alone. */
function probeMemory(): void {
  if (typeof Reflect.get(navigator, "deviceMemory") !== "number") return;
  for (const bytes of RESERVE_BYTES) {
    try {
      structuredClone(null, { transfer: [new ArrayBuffer(bytes)] });
      return;
    } catch {
      // A smaller one may be there.
    }
  }
}

/** `busy`: only what may be let go while the worker is at work. */
export function memoryShort(busy: boolean): void {
  try {
    letGo(busy);
  } finally {
    probeMemory();
  }
}

export function collectGarbage(): void {
  collecting.tell();
  forgetSpareArrays();
  probeMemory();
}
