/*
 * Checks `parsePosition` from the text to the degrees. The first table holds forms that must be
 * read, whatever their marks, order and signs; the second holds those that must not, and tells a
 * position gone wrong from a text that is something else.
 */
import { expect, it } from "vitest";
import { parsePosition } from "./typedPosition.ts";

/**
 * 38° 42.5′ equals 38° 42′ 30″, so one pair of values serves the forms with seconds and without.
 */
const LAT = 38 + 42.5 / 60;
const LON = 20 + 43.2 / 60;

it.each([
  ["38 42.5 N 20 43.2 E", LAT, LON],
  ["N 38 42.5 E 20 43.2", LAT, LON],
  ["S 38 42.5 W 20 43.2", -LAT, -LON],
  ["20 43.2 E 38 42.5 N", LAT, LON],
  ["3842.5N 02043.2E", LAT, LON],
  ["384230N 0204312E", LAT, LON],
  ["38°42.5'N 020°43.2'E", LAT, LON],
  ["38°42'30\"N, 20°43'12\"E", LAT, LON],
  ["38,5 N 20,5 E", 38.5, 20.5],
  ["38.5,20.5", 38.5, 20.5],
  ["38,7 20,7", 38.7, 20.7],
  ["38,7, 20,7", 38.7, 20.7],
  ["38,7; 20,7", 38.7, 20.7],
  ["-38.7, 20.7", -38.7, 20.7],
  ["-38 42.5 / +20 43.2", -LAT, LON],
  // As phones, other programs and sailors write the marks.
  ["38° 42’ 30” n 20º 43′ 12″ e", LAT, LON],
  ["38°42′30″N 20°43′12″E", LAT, LON],
  ["38° 42' 30'' N 20° 43' 12'' E", LAT, LON],
  ["−38.7, −20.7", -38.7, -20.7],
])("%s is a position", (text, lat, lon) => {
  const read = parsePosition(text);
  if (read === null || read === "looks-like") throw new Error(String(read));
  expect(read.lat).toBeCloseTo(lat, 9);
  expect(read.lon).toBeCloseTo(lon, 9);
});

// A row without a second value expects "looks-like": the missing value is undefined, so null must
// be written out.
it.each([
  ["N 38 42.5 20 43.2 E"],
  ["N -38 E 20"],
  ["38 60 N 20 0 E"],
  ["38'42 N 20 43 E"],
  ["38.5.2 20 N", null],
  ["38,7,20,7", null],
  ["38 42.5 N"],
  ["91.5, 20.5"],
  ["38.5, 181.5"],
  ["38 42.5 N 20 43.2 E 5 N"],
  ["Buoy 12", null],
  ["12", null],
  ["2026-12-30", null],
  ["news", null],
  ["", null],
  [`${"1 ".repeat(200)}N`, null],
] as [string, null?][])("%s is none", (text, expected) => {
  expect(parsePosition(text)).toBe(expected === null ? null : "looks-like");
});
