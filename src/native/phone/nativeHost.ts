// Opens the turns of a phone's watch core, from where an earlier script engine left them if that can be read.
import { type NativeHostOptions, NativeTurns } from "./nativeTurns.ts";

export function nativeHost(options: NativeHostOptions): NativeTurns {
  if (options.carry === null) return new NativeTurns(options);
  try {
    return new NativeTurns(options);
  } catch (error) {
    return new NativeTurns({ ...options, carry: null }, String(error));
  }
}
