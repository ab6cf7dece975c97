// What calls take: a reader for each argument, which gives a value that may be trusted or refuses the request.
import { isRecord } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { Refusal } from "./refusal.ts";

/**
 * Gives back the value or throws a Refusal; `name` is the path that the message shows.
 */
export type Reader<Value> = (given: unknown, name: string) => Value;
/** One for each field of `Values`. */
export type Readers<Values> = { readonly [Name in keyof Values]: Reader<Values[Name]> };

/**
 * Lower case only, as randomUUID writes it. Nothing is converted, so one id has one spelling.
 */
const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

const wrong = (name: string, wanted: string): Refusal =>
  new Refusal(400, "22023", `${name}: expected ${wanted}`, "fields");

/**
 * Builds a reader from a type guard. The value goes through unchanged, neither trimmed nor
 * converted.
 */
const reader =
  <Value>(wanted: string, isRight: (given: unknown) => given is Value): Reader<Value> =>
  (given, name) => {
    if (!isRight(given)) throw wrong(name, wanted);
    return given;
  };

export const uuid = reader("a UUID", (given): given is string => typeof given === "string" && UUID.test(given));
export const flag = reader("true or false", (given): given is boolean => typeof given === "boolean");

/** Not empty, unless `min` is 0. */
export const text = (max: number, min = 1): Reader<string> =>
  reader(`a text of ${min} to ${max} characters`, (given): given is string => {
    // Length counts UTF-16 units, so an emoji may take two or more of `max`.
    return typeof given === "string" && given.length >= min && given.length <= max;
  });

/**
 * Anchor the pattern with ^ and $, or a match anywhere in the text is enough. It must not have the
 * g flag, with which test() remembers its place between calls.
 */
export const matching = (pattern: RegExp): Reader<string> =>
  reader(`a text like ${pattern}`, (given): given is string => typeof given === "string" && pattern.test(given));

export const number = (min = -Infinity, max = Infinity): Reader<number> =>
  reader(`a number from ${min} to ${max}`, (given): given is number => {
    return isFiniteNumber(given) && given >= min && given <= max;
  });

export const whole = (min: number, max: number): Reader<number> =>
  reader(`a whole number from ${min} to ${max}`, (given): given is number => {
    // Refuses 1.5, the text "3", and whole numbers beyond 2 ** 53 - 1, where neighbours can no
    // longer be told apart.
    return Number.isSafeInteger(given) && (given as number) >= min && (given as number) <= max;
  });

export const latitude = number(-90, 90);
export const longitude = number(-180, 180);

export const oneOf = <Word extends string>(...words: readonly Word[]): Reader<Word> =>
  reader(words.join(" or "), (given): given is Word => words.some((word) => word === given));

/** Null when it is missing. */
export const optional =
  <Value>(read: Reader<Value>): Reader<Value | null> =>
  (given, name) =>
    given === undefined || given === null ? null : read(given, name);

export const list =
  <Value>(read: Reader<Value>, max: number): Reader<readonly Value[]> =>
  (given, name) => {
    if (!Array.isArray(given) || given.length > max) throw wrong(name, `a list of at most ${max}`);
    // The index goes into the name, so a bad id in the third message is reported as p_msgs[2].id.
    return given.map((item, at) => read(item, `${name}[${at}]`));
  };

/** Its other fields are dropped. */
export const record =
  <Values extends object>(fields: Readers<Values>): Reader<Values> =>
  (given, name) => {
    if (!isRecord(given)) throw wrong(name, "a record");
    // Goes through the declared fields, not the given ones. A missing field is read as undefined,
    // which `optional` turns into null and the other readers here refuse. hasOwn keeps inherited
    // names such as toString from counting as given.
    const values = Object.entries<Reader<unknown>>(fields).map(([field, read]) => [
      field,
      read(Object.hasOwn(given, field) ? given[field] : undefined, name === "" ? field : `${name}.${field}`),
    ]);
    return Object.fromEntries(values);
  };

/** Anything that JSON has, up to so many characters. Whoever uses it parses it. */
export const json =
  (max: number): Reader<unknown> =>
  (given, name) => {
    // undefined is caught first, because JSON.stringify gives no text for it. The length is that
    // of the JSON: "ab" counts 4 with its quotes.
    if (given === undefined || JSON.stringify(given).length > max) throw wrong(name, `JSON of at most ${max}`);
    return given;
  };

/** The same as the text that the database keeps. */
export const jsonText =
  (max: number): Reader<string> =>
  (given, name) =>
    JSON.stringify(json(max)(given, name));

/** An ISO text. */
export const time = reader(
  "a time",
  (given): given is string => typeof given === "string" && given.length <= 40 && !Number.isNaN(Date.parse(given)),
);
