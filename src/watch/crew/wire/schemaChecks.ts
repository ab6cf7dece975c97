// Whether a schema table that another device sent may be used: the codec itself checks no table.
import { isRecord, isTextList, type JsonRecord, parseJson } from "../../../json.ts";
import { tableText } from "./schemaTable.ts";
import type { WireRow, WireType, WireTypes } from "./wireType.ts";

/** The deepest nesting of types that a table may have. */
export const DEPTH_MAX = 48;
/** Characters of a table's text. */
export const TABLE_TEXT_MAX = 65_536;

const SIZE_MAX = 65_535;
const TYPE_NAME = /^[A-Z][A-Za-z0-9]*$/;
const FIELD_NAME = /^[a-z][A-Za-z0-9]*$/;

/** The table of a text, or null when it is none that could be used. */
export function readTable(text: string): WireTypes | null {
  if (text.length > TABLE_TEXT_MAX) return null;
  const rows = parseJson(text);
  if (!Array.isArray(rows) || !rows.every(isRow)) return null;
  const names = new Set(rows.map(([name]) => name));
  if (names.size < rows.length || !rows.every(([, type]) => wellFormed(type, names))) return null;
  const types: WireTypes = new Map(rows as WireRow[]);
  // Another text of the same table would have another fingerprint.
  if (types.get("Frame")?.t !== "seq" || tableText(types) !== text) return null;
  return shallow(types) ? types : null;
}

const isRow = (row: unknown): row is [string, unknown] =>
  Array.isArray(row) && row.length === 2 && typeof row[0] === "string" && TYPE_NAME.test(row[0]);

/** `names`: of all types of the table. References are looked up in them, not followed. */
export function wellFormed(type: unknown, names: ReadonlySet<string>, depth = 1): type is WireType {
  if (!isRecord(type) || depth > DEPTH_MAX) return false;
  const isType = (inner: unknown) => wellFormed(inner, names, depth + 1);
  switch (type.t) {
    case "int":
      return (
        keysAre(type, ["t", "lb", "ub"], ["ext", "names"]) &&
        range(type) &&
        (type.ext === undefined || type.ext === true) &&
        (type.names === undefined || areNames(type.names))
      );
    case "bool":
      return keysAre(type, ["t"]);
    case "octets":
      return keysAre(type, ["t", "lb", "ub"]) && sizes(type);
    case "seqOf":
      return keysAre(type, ["t", "lb", "ub", "of"]) && sizes(type) && isType(type.of);
    case "ref":
      return keysAre(type, ["t", "name"]) && typeof type.name === "string" && names.has(type.name);
    case "seq":
      return isExtensible(type) && areFields(type, isType);
    case "choice":
      return isExtensible(type) && areAlternatives(type, isType);
    default:
      return false;
  }
}

/** All of the first are there, and no others than these and the second. */
function keysAre(record: JsonRecord, required: readonly string[], allowed: readonly string[] = []): boolean {
  const keys = Object.keys(record);
  return (
    required.every((key) => keys.includes(key)) && keys.every((key) => required.includes(key) || allowed.includes(key))
  );
}

/** Whole numbers in their order. The difference must be one too, or not every value could be told from the next. */
function range({ lb, ub }: JsonRecord): boolean {
  return isWhole(lb) && isWhole(ub) && lb <= ub && isWhole(ub - lb);
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);

const sizes = (type: JsonRecord): boolean => range(type) && Number(type.lb) >= 0 && Number(type.ub) <= SIZE_MAX;

const areNames = (names: unknown): boolean =>
  isRecord(names) && Object.entries(names).every(([name, value]) => FIELD_NAME.test(name) && isWhole(value));

interface Extensible extends JsonRecord {
  readonly root: readonly unknown[];
  readonly add: readonly unknown[];
}

function isExtensible(type: JsonRecord): type is Extensible {
  const { root, ext, add } = type;
  if (!keysAre(type, ["t", "root", "ext", "add"]) || !Array.isArray(root) || !Array.isArray(add)) return false;
  return ext === true || (ext === false && add.length === 0);
}

type Test = (value: unknown) => boolean;

function areFields({ root, add }: Extensible, isType: Test): boolean {
  const fields = [...root];
  for (const addition of add) {
    if (!isRecord(addition) || !keysAre(addition, ["group", "fields"]) || !Array.isArray(addition.fields)) return false;
    const { group, fields: added } = addition;
    if (typeof group !== "boolean" || added.length === 0 || (!group && added.length > 1)) return false;
    fields.push(...added);
  }
  const isField = (field: unknown): field is unknown[] =>
    Array.isArray(field) && field.length === 3 && isType(field[1]) && typeof field[2] === "boolean";
  return fields.every(isField) && areDistinct(fields);
}

function areAlternatives({ root, add }: Extensible, isType: Test): boolean {
  const alternatives = [...root, ...add];
  const isAlternative = (one: unknown): one is unknown[] => Array.isArray(one) && one.length === 2 && isType(one[1]);
  return root.length > 0 && alternatives.every(isAlternative) && areDistinct(alternatives);
}

/** Each begins with a name of its own. */
function areDistinct(members: readonly (readonly unknown[])[]): boolean {
  const names = members.map(([name]) => name);
  return isTextList(names) && names.every((name) => FIELD_NAME.test(name)) && new Set(names).size === names.length;
}

/** Whether the table ends, and soon enough, when its references are followed. */
export function shallow(types: WireTypes): boolean {
  /** How many levels lie below each type. A type that is being walked has too many: it would hold itself. */
  const heights = new Map<string, number>();

  const heightOf = (name: string, level: number): number => {
    const known = heights.get(name);
    const type = types.get(name);
    if (known !== undefined || !type) return known ?? Number.POSITIVE_INFINITY;
    heights.set(name, Number.POSITIVE_INFINITY);
    const height = below(type, level + 1);
    heights.set(name, height);
    return height;
  };

  /** The levels from a type down to its deepest, itself included; endless once they go too deep. */
  const below = (type: WireType, level: number): number => {
    if (level > DEPTH_MAX) return Number.POSITIVE_INFINITY;
    if (type.t === "ref") return 1 + heightOf(type.name, level);
    return 1 + Math.max(0, ...inside(type).map((inner) => below(inner, level + 1)));
  };

  return [...types.keys()].every((name) => 1 + heightOf(name, 1) <= DEPTH_MAX);
}

function inside(type: WireType): readonly WireType[] {
  switch (type.t) {
    case "seqOf":
      return [type.of];
    case "seq":
      return [...type.root, ...type.add.flatMap(({ fields }) => fields)].map(([, inner]) => inner);
    case "choice":
      return [...type.root, ...type.add].map(([, inner]) => inner);
    default:
      return [];
  }
}
