// Opens the turns of a phone's watch core, from where an earlier script engine left them if that can be read.
import { type NativeHostOptions, NativeTurns } from "./nativeTurns.ts";

export function openNativeTurns(options: NativeHostOptions): NativeTurns {
  const { carry, snapshot } = options;
  let lost: string | undefined;
  if (carry !== null) {
    try {
      return new NativeTurns(options);
    } catch (error) {
      lost = String(error);
    }
  }
  try {
    return new NativeTurns({ ...options, carry: null }, lost);
  } catch (error) {
    // A core that remembers nothing still watches what it is asked to; without one nobody would.
    if (snapshot === null) throw error;
    return new NativeTurns({ ...options, carry: null, snapshot: null }, String(error));
  }
}
