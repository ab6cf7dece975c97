/*
 * Checks what `speedLogOf` tells when a new CourseFilter has no motion: the source's own speed and
 * course after 2 s of silence, and neither after 30 s.
 */
import { expect, test } from "vitest";
import { CourseFilter } from "../../../src/position/courseFilter.ts";
import type { PositionRef } from "../../model/position/fixCandidates.ts";
import { speedLogOf } from "./speedLog.ts";

const HEARD_MS = 1_000_000;
const reference: PositionRef = {
  ...{ id: "boat-gps", label: "Boat GPS", lat: 50, lon: -5, accuracy: 3, time: HEARD_MS },
  ...{ speed: 1.5, heading: 90 },
};

test.each([
  ["is shown as it says", 2000, 1.5, 90],
  ["is no speed once it is silent", 30_000, null, null],
])("a source whose motion is not worked out %s", (_, silentMs, sogMps, cogDeg) => {
  expect(speedLogOf(new CourseFilter(), reference, HEARD_MS + silentMs, null)).toMatchObject({ sogMps, cogDeg });
});
