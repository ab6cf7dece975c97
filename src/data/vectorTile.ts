// Reads the polygons of a Mapbox Vector Tile. Every read is checked: what reaches past its message is an error.

const VARINT = 0;
const BYTES = 2;
const POLYGON = 3;

/**
 * A cursor over part of a byte array. Readers of nested messages share the bytes and have their
 * own position and end, so a damaged inner message cannot read into what follows it.
 */
export class ProtoReader {
  private readonly bytes: Uint8Array;
  private readonly end: number;
  private at: number;

  constructor(bytes: Uint8Array, start = 0, end = bytes.length) {
    this.bytes = bytes;
    this.at = start;
    this.end = end;
  }

  get more(): boolean {
    return this.at < this.end;
  }

  /** Exact up to 2^53. */
  varint(): number {
    // Sums by multiplication because JavaScript's bit operators cut to 32 bits. The lowest seven
    // bits come first: bytes 0x96 0x01 give 22 + 1 × 128 = 150.
    let value = 0;
    for (let scale = 1; ; scale *= 128) {
      // The tenth byte has scale 2^63; an eleventh is refused, which bounds the loop on damaged
      // input.
      if (this.at >= this.end || scale > 2 ** 63) throw new Error("MVT: cut off");
      const byte = this.bytes[this.at] as number;
      this.at += 1;
      value += (byte & 127) * scale;
      if (byte < 128) return value;
    }
  }

  tag(): readonly [field: number, type: number] {
    // The low three bits are the wire type: 26 is field 3, type 2.
    const value = this.varint();
    return [Math.floor(value / 8), value % 8];
  }

  message(): ProtoReader {
    const start = this.at;
    const length = this.varint();
    const from = this.at;
    // Back to the length's first byte, so that a length reaching too far throws without leaving
    // this reader halfway.
    this.at = start;
    this.skipTo(from + length);
    return new ProtoReader(this.bytes, from, from + length);
  }

  packed(): number[] {
    const values: number[] = [];
    // `message` runs once and moves this reader past the whole list before the first value is
    // read.
    for (const list = this.message(); list.more; ) values.push(list.varint());
    return values;
  }

  /**
   * Unknown fields must be stepped over by their exact size, or the next tag would be read from
   * the middle of a value.
   */
  skip(type: number): void {
    if (type === VARINT) this.varint();
    else if (type === 1) this.skipTo(this.at + 8);
    else if (type === BYTES) this.message();
    else if (type === 5) this.skipTo(this.at + 4);
    else throw new Error(`MVT: unsupported wire type ${type}`);
  }

  private skipTo(at: number): void {
    if (at > this.end) throw new Error("MVT: cut off");
    this.at = at;
  }
}

/** x and y of each corner in turn, in parts of the tile's side. It is not closed. */
export type TileRing = Int32Array;

export interface TilePolygons {
  /** The tile's side. */
  readonly extent: number;
  /** Outer rings and holes of all layers. */
  readonly rings: readonly TileRing[];
}

export function vectorTilePolygons(bytes: Uint8Array): TilePolygons {
  const rings: TileRing[] = [];
  let extent = 4096;
  for (const tile = new ProtoReader(bytes); tile.more; ) {
    const [field, type] = tile.tag();
    // Rings of all layers gather in one list, but there is one extent: the last that a layer
    // states. A layer without one leaves it as it was.
    if (field === 3 && type === BYTES) extent = readLayer(tile.message(), rings) ?? extent;
    else tile.skip(type);
  }
  return { extent, rings };
}

function readLayer(layer: ProtoReader, rings: TileRing[]): number | undefined {
  let extent: number | undefined;
  while (layer.more) {
    const [field, type] = layer.tag();
    if (field === 5 && type === VARINT) extent = layer.varint();
    else if (field === 2 && type === BYTES) readFeature(layer.message(), rings);
    else layer.skip(type);
  }
  return extent;
}

function readFeature(feature: ProtoReader, rings: TileRing[]): void {
  let kind = 0;
  let commands: readonly number[] = [];
  while (feature.more) {
    const [field, type] = feature.tag();
    if (field === 3 && type === VARINT) kind = feature.varint();
    else if (field === 4 && type === BYTES) commands = feature.packed();
    else feature.skip(type);
  }
  // Decoded only after the loop, because the fields may come in any order and the type decides
  // whether the commands matter.
  if (kind === POLYGON) rings.push(...ringsOf(commands));
}

const MOVE_TO = 1;
const LINE_TO = 2;
const CLOSE_PATH = 7;
/**
 * Undoes the zigzag code, in which odd numbers are negative: 0, 1, 2, 3 become 0, -1, 1, -2.
 */
const signed = (value: number): number => (value % 2 === 1 ? -(value + 1) / 2 : value / 2);

function ringsOf(commands: readonly number[]): TileRing[] {
  const rings: TileRing[] = [];
  let corners: number[] = [];
  // Corners are stored as steps from the one before, and the position carries over from ring to
  // ring, so it must not be reset.
  let [x, y] = [0, 0];
  for (let at = 0; at < commands.length; ) {
    // The low three bits are the command, the rest its count: 9 is one move, 26 is three lines.
    const [command, count] = [(commands[at] ?? 0) % 8, Math.floor((commands[at] ?? 0) / 8)];
    at += 1;
    // Closing takes no parameters and does not move the position. Corners that are never closed
    // yield no ring.
    if (command === CLOSE_PATH) {
      if (corners.length > 0) rings.push(Int32Array.from(corners));
      corners = [];
      continue;
    }
    if (command !== MOVE_TO && command !== LINE_TO) throw new Error(`MVT: unknown command ${command}`);
    // Checked before the loop, so that a huge count in a damaged tile fails at once.
    if (at + 2 * count > commands.length) throw new Error("MVT: cut off");
    for (let i = 0; i < count; i += 1, at += 2) {
      x += signed(commands[at] ?? 0);
      y += signed(commands[at + 1] ?? 0);
      if (command === MOVE_TO) corners = [];
      corners.push(x, y);
    }
  }
  return rings;
}
