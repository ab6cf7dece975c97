// Bytes as a bad disk or network leaves them.
import { SeededRandom } from "./seededRandom.ts";

/** Copies cut short anywhere, and copies with one byte changed anywhere. */
export function* damagedBytes(bytes: Uint8Array, copies = 200): Generator<Uint8Array> {
  const random = new SeededRandom(bytes.length);
  for (let i = 0; i < copies; i += 1) {
    yield bytes.slice(0, random.whole(0, bytes.length - 1));
    const changed = bytes.slice();
    const at = random.whole(0, bytes.length - 1);
    changed[at] = (changed[at] ?? 0) ^ random.whole(1, 255);
    yield changed;
  }
}
