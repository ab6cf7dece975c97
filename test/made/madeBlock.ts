// Writes small block files.
import { utf8 } from "../../src/bytes.ts";
import { varint } from "../../standin/data/encoders/varint.ts";

export type MadeEntry = readonly [tileId: number, data: Uint8Array, run?: number];

/** A tile's payloads by the index of their source. */
export function madeEnvelope(payloads: readonly (readonly [index: number, bytes: Uint8Array])[]): Uint8Array {
  // Index and length of all payloads come first, then their bytes in the same order: one payload
  // of five bytes from source 2 gives the table 2, 5.
  const table = payloads.flatMap(([index, bytes]) => [...varint(index), ...varint(bytes.length)]);
  const bodies = payloads.flatMap(([, bytes]) => [...bytes]);
  return Uint8Array.from([0x51, 0x4d, 0x45, 1, ...varint(payloads.length), ...table, ...bodies]);
}

type Row = readonly [tileId: number, run: number, length: number, offset: number];

/**
 * Written column by column. Ids are stored as steps from the row before, so rows must ascend: 5,
 * 7, 12 becomes 5, 2, 5. Offsets are stored plus one, because in PMTiles a 0 means that the data
 * follows on that of the row before.
 */
function directory(rows: readonly Row[]): number[] {
  return [
    ...varint(rows.length),
    ...rows.flatMap(([id], i) => varint(id - (rows[i - 1]?.[0] ?? 0))),
    ...rows.flatMap(([, run]) => varint(run)),
    ...rows.flatMap(([, , length]) => varint(length)),
    ...rows.flatMap(([, , , offset]) => varint(offset + 1)),
  ];
}

/** With `levels` of leaf directories, each holding one pointer to the next and the last all entries. */
export function madeArchive(meta: unknown, entries: readonly MadeEntry[], levels = 0): Uint8Array<ArrayBuffer> {
  let offset = 0;
  const rows = entries.map(([id, data, run = 1]): Row => {
    offset += data.length;
    return [id, run, data.length, offset - data.length];
  });
  const leaves: number[] = [];
  let root = directory(rows);
  for (let level = 0; level < levels; level += 1) {
    const at = leaves.length;
    leaves.push(...root);
    // A run of 0 marks a pointer to a leaf directory. Its offset counts from the start of
    // `leaves`, hence `at` is taken before the push. With two levels the root points to the second
    // leaf, and that one to the first.
    root = directory([[entries[0]?.[0] ?? 0, 0, root.length, at]]);
  }
  const sections = [root, [...utf8(JSON.stringify(meta))], leaves, entries.flatMap(([, data]) => [...data])];
  const header = new DataView(new ArrayBuffer(127));
  for (const [i, byte] of utf8("PMTiles").entries()) header.setUint8(i, byte);
  header.setUint8(7, 3);
  let at = 127;
  for (const [i, section] of sections.entries()) {
    // Offset and length stand in pairs, little-endian, in the order of `sections`: the root's at 8
    // and 16, the tile data's at 56 and 64.
    header.setBigUint64(8 + 16 * i, BigInt(at), true);
    header.setBigUint64(16 + 16 * i, BigInt(section.length), true);
    at += section.length;
  }
  header.setUint8(97, 1);
  header.setUint8(98, 1);
  header.setUint8(101, 30);
  return Uint8Array.from([...new Uint8Array(header.buffer), ...sections.flat()]);
}
