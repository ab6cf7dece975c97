// Large arrays that were used before. The first touch of fresh memory costs many times what the work on it does.
import { whenMemoryShort } from "../../data/tiles/memoryShort.ts";

let mostBytes = 48 << 20;
/** Smaller ones are not worth the search. */
const LEAST_BYTES = 1 << 16;
/** An array may lie in a buffer so many times its size. */
const SLACK = 1.25;

const spare: ArrayBuffer[] = [];
let spareBytes = 0;
whenMemoryShort(forgetSpareArrays);

/** For a while nobody needs any. */
export function forgetSpareArrays(): void {
  spare.length = 0;
  spareBytes = 0;
}

/** How much of it may be held from now on. */
export function keepSpareArrays(bytes: number): void {
  mostBytes = bytes;
}

function take(bytes: number): ArrayBuffer | undefined {
  let best = -1;
  let size = bytes * SLACK;
  for (let i = 0; i < spare.length; i += 1) {
    const { byteLength } = spare[i] as ArrayBuffer;
    if (byteLength < bytes || byteLength > size) continue;
    best = i;
    size = byteLength;
  }
  if (best < 0) return undefined;
  const [buffer] = spare.splice(best, 1);
  spareBytes -= size;
  return buffer;
}

/** It may hold anything. */
export function usedInt32(length: number): Int32Array<ArrayBuffer> {
  const buffer = take(4 * length);
  return buffer ? new Int32Array(buffer, 0, length) : new Int32Array(length);
}

/** It may hold anything. */
export function usedUint32(length: number): Uint32Array<ArrayBuffer> {
  const buffer = take(4 * length);
  return buffer ? new Uint32Array(buffer, 0, length) : new Uint32Array(length);
}

/** It may hold anything. */
export function usedFloat32(length: number): Float32Array<ArrayBuffer> {
  const buffer = take(4 * length);
  return buffer ? new Float32Array(buffer, 0, length) : new Float32Array(length);
}

/** It may hold anything. */
export function usedFloat64(length: number): Float64Array<ArrayBuffer> {
  const buffer = take(8 * length);
  return buffer ? new Float64Array(buffer, 0, length) : new Float64Array(length);
}

/** It may hold anything. */
export function usedBytes(length: number): Uint8Array<ArrayBuffer> {
  const buffer = take(length);
  return buffer ? new Uint8Array(buffer, 0, length) : new Uint8Array(length);
}

export function emptyBytes(length: number): Uint8Array<ArrayBuffer> {
  const buffer = take(length);
  return buffer ? new Uint8Array(buffer, 0, length).fill(0) : new Uint8Array(length);
}

export function emptyUint16(length: number): Uint16Array<ArrayBuffer> {
  const buffer = take(2 * length);
  return buffer ? new Uint16Array(buffer, 0, length).fill(0) : new Uint16Array(length);
}

/** Nobody may read or write these arrays, or others in their memory, any more. */
export function letArraysGo(arrays: readonly (ArrayBufferView | null | undefined)[]): void {
  letBuffersGo(arrays.map((array) => array?.buffer));
}

export function letBuffersGo(buffers: readonly (ArrayBufferLike | undefined)[]): void {
  for (const buffer of buffers) {
    if (!(buffer instanceof ArrayBuffer) || buffer.byteLength < LEAST_BYTES || spare.includes(buffer)) continue;
    spare.push(buffer);
    spareBytes += buffer.byteLength;
  }
  while (spareBytes > mostBytes) spareBytes -= spare.shift()?.byteLength ?? spareBytes;
}
