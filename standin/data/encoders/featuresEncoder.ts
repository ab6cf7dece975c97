// Writes a tile of chart features in its compact byte form.

import { utf8 } from "../../../src/bytes.ts";
import type { GeoJsonFeature } from "../../../src/data/features/feature.ts";
import { FEATURES_MAGIC, FEATURES_VERSION, GEOMETRY_KINDS, GRID } from "../../../src/data/features/featuresTile.ts";
import type { Position } from "../../../src/data/geojson.ts";
import { isRecord } from "../../../src/json.ts";
import { varint } from "./varint.ts";

/** Nested lists of positions, as a geometry has them. */
type Coordinates = Position | readonly Coordinates[];

export function encodeFeatures(features: readonly GeoJsonFeature[]): Uint8Array {
  const writer = new FeaturesWriter();
  // The bodies have to be made before the strings are read, since making them fills the list. In
  // the tile the strings still come first.
  const bodies = features.flatMap((feature) => writer.feature(feature));
  const strings = writer.strings.flatMap((text) => {
    // The length is counted in bytes of UTF-8, not in characters: "é" counts as two.
    const bytes = utf8(text);
    return [...varint(bytes.length), ...bytes];
  });
  const head = [...FEATURES_MAGIC, FEATURES_VERSION];
  return Uint8Array.from([
    ...head,
    ...varint(writer.strings.length),
    ...strings,
    ...varint(features.length),
    ...bodies,
  ]);
}

/**
 * One writer serves one tile: its strings are shared by all features, while positions start afresh
 * with each feature.
 */
class FeaturesWriter {
  readonly strings: string[] = [];
  readonly #places = new Map<string, number>();
  /** The last position written, in parts of a degree. */
  #lon = 0;
  #lat = 0;

  feature({ id, geometry, properties }: GeoJsonFeature): number[] {
    if (geometry.type === "GeometryCollection") throw new Error("a features tile holds no collections");
    const kind = GEOMETRY_KINDS.indexOf(geometry.type);
    // Without this reset the first position would be written as a change from the end of the
    // feature before.
    this.#lon = 0;
    this.#lat = 0;
    // Zero stands for no id, so the place of a string is moved up by one: the first string is
    // written as 1. The ids 7 and "7" come out the same.
    const reference = id === undefined ? 0 : this.#place(`${id}`) + 1;
    return [...varint(reference), kind, ...this.#coordinates(geometry.coordinates), ...this.#record(properties)];
  }

  /**
   * A text not seen before gets the place just past the end of the list, which is also how it is
   * recognised as new. Places never change afterwards, so numbers already written stay valid.
   */
  #place(text: string): number {
    const place = this.#places.get(text) ?? this.strings.length;
    if (place === this.strings.length) this.strings.push(text);
    this.#places.set(text, place);
    return place;
  }

  /**
   * Each list is preceded by its length, but a position is not, so a point has no count at all. An
   * empty list is no position and is written as a zero.
   */
  #coordinates(coordinates: Coordinates): number[] {
    if (isPosition(coordinates)) return this.#position(coordinates);
    return [...varint(coordinates.length), ...coordinates.flatMap((part) => this.#coordinates(part))];
  }

  #position([lon, lat]: Position): number[] {
    // Rounding comes before the subtraction, so the changes add up exactly to the rounded position
    // and errors do not pile up along a line.
    const [x, y] = [Math.round(lon * GRID), Math.round(lat * GRID)];
    const change = [...signed(x - this.#lon), ...signed(y - this.#lat)];
    this.#lon = x;
    this.#lat = y;
    return change;
  }

  #record(record: Readonly<Record<string, unknown>>): number[] {
    const entries = Object.entries(record);
    const pairs = entries.flatMap(([key, value]) => [...varint(this.#place(key)), ...this.#value(value)]);
    return [...varint(entries.length), ...pairs];
  }

  /**
   * The first byte tells the kind of value. Negative whole numbers have their own kind and are
   * written without the sign: -5 becomes 4 and then 5. Fractions and numbers beyond the safe
   * integers take eight bytes as a double. Undefined, among others, throws.
   */
  #value(value: unknown): number[] {
    if (value === null) return [0];
    if (typeof value === "boolean") return [value ? 2 : 1];
    if (typeof value === "number") {
      if (Number.isSafeInteger(value)) return value < 0 ? [4, ...varint(-value)] : [3, ...varint(value)];
      return [5, ...new Uint8Array(Float64Array.of(value).buffer)];
    }
    if (typeof value === "string") return [6, ...varint(this.#place(value))];
    if (Array.isArray(value)) return [7, ...varint(value.length), ...value.flatMap((item) => this.#value(item))];
    if (isRecord(value)) return [8, ...this.#record(value)];
    throw new Error(`a features tile holds no ${typeof value}`);
  }
}

function isPosition(coordinates: Coordinates): coordinates is Position {
  return typeof coordinates[0] === "number";
}

/**
 * Puts the sign in the lowest bit, so small changes either way stay short: 0, -1, 1, -2 become 0,
 * 1, 2, 3.
 */
const signed = (value: number): number[] => varint(value < 0 ? -2 * value - 1 : 2 * value);
