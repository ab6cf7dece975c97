// A quarter of an hour of sound, beside keeping it as the pieces in which it comes.
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { bench, describe } from "vitest";
import { DropAudioRing, RING_RATE } from "./dropAudioRing.ts";

const BATCH = 1600;
const QUARTER = (15 * 60 * RING_RATE) / BATCH;
const batch = Int16Array.from({ length: BATCH }, (_, i) => (i * 37) % 20_000);

function record(ring: DropAudioRing): void {
  for (let i = 0; i < QUARTER; i += 1) ring.write(batch, i * 100);
}

setFlagsFromString("--expose-gc");
const collect: () => void = runInNewContext("gc");

/** Of arrays and of the heap. */
function heldBytes(): number {
  collect();
  const { arrayBuffers, heapUsed } = process.memoryUsage();
  return arrayBuffers + heapUsed;
}

/** All of it is taken at the start: an hour of recording adds nothing. */
function reportMemory(): void {
  const before = heldBytes();
  const ring = new DropAudioRing();
  const made = heldBytes();
  if (made - before > 1.1 * ring.bytes) throw new Error("the ring holds more than its sound");
  for (let i = 0; i < 4; i += 1) record(ring);
  const grown = heldBytes() - made;
  console.log(
    `taken once: ${((made - before) / 1e6).toFixed(1)} MB; after an hour: ${(grown / 1e3).toFixed(0)} KB more`,
  );
  if (grown > 100_000) throw new Error("recording makes memory");
}

describe("15 minutes of sound", () => {
  const ring = new DropAudioRing();
  bench("into the ring", () => record(ring), { teardown: reportMemory });

  bench("as a list of its pieces", () => {
    const pieces: Int16Array[] = [];
    for (let i = 0; i < QUARTER; i += 1) pieces.push(batch.slice());
  });
});
