import { expect, it } from "vitest";
import { NIGHTS } from "./crewNights.ts";
import { crewWorld } from "./crewWorld.ts";

it("a crew whose devices are killed, sleep and lose each other has one watch", () => {
  const { failure, story } = crewWorld(240);
  expect(failure, story.join("\n")).toBeNull();
}, 120_000);

it.each(Object.entries(NIGHTS))(
  "%s: nothing breaks",
  (_, plan) => {
    expect(crewWorld(1, { plan }).failure).toBeNull();
  },
  120_000,
);
