// What a worker does when the page runs short of memory.
import { letGo } from "../../src/data/tiles/memoryShort.ts";

const MIB = 2 ** 20;
/** Asked for in turn, so that the platform frees what nobody holds any more. */
export const RESERVE_BYTES = [1024 * MIB, 640 * MIB, 192 * MIB] as const;

type Hook = () => void;
const collecting = new Set<Hook>();

/** Runs the hook whenever garbage is to be collected. Gives a function that takes it back. */
export function whenCollecting(hook: Hook): () => void {
  collecting.add(hook);
  return () => {
    collecting.delete(hook);
  };
}

/** Takes a large piece of memory and gives it back at once. Whether there was one; platforms that do not tell are left alone. */
export function probeMemory(): boolean {
  if (typeof Reflect.get(navigator, "deviceMemory") !== "number") return false;
  return RESERVE_BYTES.some((bytes) => {
    try {
      structuredClone(null, { transfer: [new ArrayBuffer(bytes)] });
      return true;
    } catch {
      return false;
    }
  });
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
  for (const hook of [...collecting]) {
    try {
      hook();
    } catch (error) {
      reportError(error);
    }
  }
  probeMemory();
}
