// Writes features tiles in their byte form.
import type { Feature } from "../../src/data/features/feature.ts";
import { GEOMETRY_KINDS } from "../../src/data/features/featuresTile.ts";
import type { Geometry, Position } from "../../src/data/geojson.ts";
import { utf8 } from "../../src/watch/crew/bytes.ts";
import { varint } from "./madeRasters.ts";

/**
 * Packs features into one byte array: a fixed four-byte head, a table of distinct strings, then
 * the features themselves. Keys and texts are written as indexes into that table, which fills up
 * while the features are encoded. So the body has to be complete before the table can be written
 * ahead of it.
 */
type Coordinates = Exclude<Geometry, { readonly type: "GeometryCollection" }>["coordinates"];

export function madeFeatures(features: readonly Feature[]): Uint8Array {
  const strings: string[] = [];
  const text = (value: string): number[] => {
    if (!strings.includes(value)) strings.push(value);
    return varint(strings.indexOf(value));
  };
  const value = (of: unknown): number[] => {
    if (of === null) return [0];
    if (typeof of === "boolean") return [of ? 2 : 1];
    if (typeof of === "string") return [6, ...text(of)];
    if (Array.isArray(of)) return [7, ...varint(of.length), ...of.flatMap(value)];
    if (typeof of === "object") return [8, ...record(of)];
    // The sign lies in the leading byte, not in the number: 5 gives 3 and then 5, -5 gives 4 and
    // then 5.
    if (Number.isInteger(of)) return Number(of) < 0 ? [4, ...varint(-Number(of))] : [3, ...varint(Number(of))];
    return [5, ...new Uint8Array(new Float64Array([Number(of)]).buffer)];
  };
  const record = (of: object): number[] => {
    const entries = Object.entries(of);
    return [...varint(entries.length), ...entries.flatMap(([key, item]) => [...text(key), ...value(item)])];
  };
  const feature = ({ id, geometry, properties }: Feature): number[] => {
    let last = [0, 0];
    const position = (at: Position): number[] => {
      const next = [Math.round(at[0] * 1e6), Math.round(at[1] * 1e6)];
      // Each position is stored as millionths of a degree from the one before it; a feature's
      // first counts from 0, 0. Signs are folded into the lowest bit: a step of 3 becomes 6, one
      // of -3 becomes 5.
      const steps = next.map((n, i) => n - (last[i] ?? 0));
      last = next;
      return steps.flatMap((step) => varint(step < 0 ? -2 * step - 1 : 2 * step));
    };
    const isPosition = (of: Coordinates): of is Position => typeof of[0] === "number";
    // Every level of nesting starts with its count, but a position has none, as it is always two
    // numbers.
    const coordinates = (of: Coordinates): number[] =>
      isPosition(of)
        ? position(of)
        : [...varint(of.length), ...(of as readonly Coordinates[]).flatMap((part) => coordinates(part))];
    if (geometry.type === "GeometryCollection") throw new Error("not in this form");
    const reference = id === undefined ? [0] : varint((text(String(id))[0] ?? 0) + 1);
    return [
      ...reference,
      GEOMETRY_KINDS.indexOf(geometry.type),
      ...coordinates(geometry.coordinates),
      ...record(properties),
    ];
  };
  const body = features.flatMap(feature);
  const table = strings.flatMap((string) => [...varint(utf8(string).length), ...utf8(string)]);
  return Uint8Array.from([81, 77, 70, 1, ...varint(strings.length), ...table, ...varint(features.length), ...body]);
}
