// Required fields of the weather service's documents. A refusal names the field.
import { isRecord, type JsonRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";

export function objectField(value: unknown, what: string): JsonRecord {
  if (!isRecord(value)) throw new Error(`weather feed: ${what} object expected`);
  return value;
}

export function numberField(value: unknown, what: string): number {
  if (!isFiniteNumber(value)) throw new Error(`weather feed: ${what} number expected`);
  return value;
}

/** A number without its fraction. */
export const wholeField = (value: unknown, what: string): number => Math.trunc(numberField(value, what));
