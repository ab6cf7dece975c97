// Reads the compact byte form of a tile of chart features.
import { fromUtf8, utf8 } from "../../bytes.ts";
import { type ByteCursor, readVarint } from "../blocks/varint.ts";
import type { Geometry, Position } from "../geojson.ts";
import type { GeoJsonFeature, Properties } from "./feature.ts";

export const FEATURES_MAGIC = [0x51, 0x4d, 0x46] as const;
export const FEATURES_VERSION = 1;
/** Positions are whole numbers of this part of a degree. */
export const GRID = 1_000_000;
const MAX_DEPTH = 16;

/** In the order of their numbers in a tile. */
export const GEOMETRY_KINDS = [
  "Point",
  "LineString",
  "Polygon",
  "MultiPoint",
  "MultiLineString",
  "MultiPolygon",
] as const satisfies readonly Geometry["type"][];

/** In tile order. Throws when the bytes are not such a tile. */
export function decodeFeatures(bytes: Uint8Array): GeoJsonFeature[] {
  if (FEATURES_MAGIC.some((byte, i) => bytes[i] !== byte)) throw new Error("not a features tile");
  if (bytes[3] !== FEATURES_VERSION) throw new Error("features tile version not read");
  return new FeaturesReader(bytes).features();
}

class FeaturesReader {
  readonly #cursor: ByteCursor;
  readonly #view: DataView;
  readonly #strings: readonly string[];
  /** The last position read, in parts of a degree. */
  #lon = 0;
  #lat = 0;

  constructor(bytes: Uint8Array) {
    this.#cursor = { bytes, end: bytes.length, at: 4 };
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    this.#strings = this.#list(1, () => strictText(this.#bytes(this.#count(1))));
  }

  features(): GeoJsonFeature[] {
    const features = this.#list(3, () => this.#feature());
    if (this.#cursor.at !== this.#cursor.end) throw new Error("bytes after the last feature");
    return features;
  }

  #feature(): GeoJsonFeature {
    const reference = this.#varint();
    if (reference > this.#strings.length) throw new Error("id past the table");
    const id = this.#strings[reference - 1];
    const geometry = this.#geometry();
    const properties = this.#record(0);
    return { type: "Feature", ...(id === undefined ? {} : { id }), properties, geometry };
  }

  #geometry(): Geometry {
    const type = GEOMETRY_KINDS[this.#byte()];
    this.#lon = 0;
    this.#lat = 0;
    switch (type) {
      case "Point":
        return { type, coordinates: this.#position() };
      case "LineString":
      case "MultiPoint":
        return { type, coordinates: this.#line() };
      case "Polygon":
      case "MultiLineString":
        return { type, coordinates: this.#lines() };
      case "MultiPolygon":
        return { type, coordinates: this.#list(1, () => this.#lines()) };
      default:
        throw new Error("geometry not known");
    }
  }

  #lines(): Position[][] {
    return this.#list(1, () => this.#line());
  }

  #line(): Position[] {
    return this.#list(2, () => this.#position());
  }

  #position(): Position {
    this.#lon += this.#signed();
    this.#lat += this.#signed();
    return [this.#lon / GRID, this.#lat / GRID];
  }

  /** Pairs of a key and a value; of a key given twice the last value stays. */
  #record(depth: number): Properties {
    const record: Properties = {};
    for (let left = this.#count(2); left > 0; left -= 1) {
      const key = this.#string();
      const value = this.#value(depth);
      // Set as any other key, it would change the object's kind.
      if (key === "__proto__")
        Object.defineProperty(record, key, { value, enumerable: true, configurable: true, writable: true });
      else record[key] = value;
    }
    return record;
  }

  #value(depth: number): unknown {
    if (depth > MAX_DEPTH) throw new Error("properties nest too deep");
    switch (this.#byte()) {
      case 0:
        return null;
      case 1:
        return false;
      case 2:
        return true;
      case 3:
        return this.#varint();
      case 4:
        return 0 - this.#varint();
      case 5:
        return this.#double();
      case 6:
        return this.#string();
      case 7:
        return this.#list(1, () => this.#value(depth + 1));
      case 8:
        return this.#record(depth + 1);
      default:
        throw new Error("value tag not known");
    }
  }

  #string(): string {
    const text = this.#strings[this.#varint()];
    if (text === undefined) throw new Error("string past the table");
    return text;
  }

  #list<Item>(leastBytes: number, read: () => Item): Item[] {
    const count = this.#count(leastBytes);
    const items: Item[] = [];
    for (let i = 0; i < count; i += 1) items.push(read());
    return items;
  }

  /** How many things follow. What the rest of the tile cannot hold is refused before anything is set aside for it. */
  #count(leastBytes: number): number {
    const count = this.#varint();
    if (count * leastBytes > this.#cursor.end - this.#cursor.at) throw new Error("count past the end of the tile");
    return count;
  }

  #varint(): number {
    const value = readVarint(this.#cursor);
    if (value < 0) throw new Error("varint cut short or too long");
    return value;
  }

  #signed(): number {
    const value = this.#varint();
    return value % 2 === 0 ? value / 2 : -(value + 1) / 2;
  }

  #byte(): number {
    const { bytes } = this.#cursor;
    return bytes[this.#take(1)] as number;
  }

  #double(): number {
    return this.#view.getFloat64(this.#take(8), true);
  }

  #bytes(count: number): Uint8Array {
    const at = this.#take(count);
    return this.#cursor.bytes.subarray(at, at + count);
  }

  /** Where the next bytes stand. */
  #take(count: number): number {
    const { end, at } = this.#cursor;
    if (at + count > end) throw new Error("tile ends early");
    this.#cursor.at = at + count;
    return at;
  }
}

const NON_ASCII = /[\u0080-\uffff]/;

/** The text of bytes that are UTF-8. Read leniently, others would give a text that is written in other bytes. */
function strictText(bytes: Uint8Array): string {
  const text = fromUtf8(bytes);
  if (!NON_ASCII.test(text)) return text;
  const again = utf8(text);
  if (/\p{Surrogate}/u.test(text) || again.length !== bytes.length || again.some((byte, i) => byte !== bytes[i])) {
    throw new Error("text is not UTF-8");
  }
  return text;
}
