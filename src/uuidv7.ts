// Ids that sort by the time at which they were made.
import { hex } from "./bytes.ts";

/** A UUID of version 7. */
export function uuidv7(nowMs: number, random: (count: number) => Uint8Array): string {
  const bytes = Uint8Array.from(random(16));
  const view = new DataView(bytes.buffer);
  const at = Math.max(0, Math.floor(nowMs));
  view.setUint16(0, Math.floor(at / 2 ** 32));
  view.setUint32(2, at % 2 ** 32);
  view.setUint8(6, 0x70 | (view.getUint8(6) & 0x0f));
  view.setUint8(8, 0x80 | (view.getUint8(8) & 0x3f));
  return hex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
