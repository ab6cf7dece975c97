import { afterEach, expect, it, vi } from "vitest";
import { BoatAnchor } from "../../src/watch/anchor/boatAnchor.ts";
import { crewWorld } from "./crewWorld.ts";

afterEach(() => {
  vi.restoreAllMocks();
});

it("a crew whose devices are killed, sleep and lose each other has one watch", () => {
  const { failure, story } = crewWorld(240);
  expect(failure, story.join("\n")).toBeNull();
}, 120_000);

it("a Silence is heard by a device whose clock is ten minutes fast, also when the document brings it first", () => {
  expect(crewWorld(481).failure).toBeNull();
}, 120_000);

it("a Silence that the others do not take is found out", () => {
  vi.spyOn(BoatAnchor.prototype, "heardSilence").mockReturnValue();
  expect(crewWorld(240).failure).toMatch(/ goes on after the Silence /);
}, 120_000);
