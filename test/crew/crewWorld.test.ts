import { expect, it } from "vitest";
import { NIGHTS, type Night } from "./crewNights.ts";
import { crewWorld } from "./crewWorld.ts";

it("a crew whose devices are killed, sleep and lose each other has one watch", () => {
  const { failure, story } = crewWorld(240);
  expect(failure, story.join("\n")).toBeNull();
}, 120_000);

/** Frames overtake each other: here who stays hears them in the order in which they were sent. */
const SEEDS: Readonly<Record<string, number>> = {
  "somebody leaves with all devices of the account": 2,
} satisfies { readonly [Name in Night]?: number };

it.each(Object.entries(NIGHTS))(
  "%s: nothing breaks",
  (name, plan) => {
    expect(crewWorld(SEEDS[name] ?? 1, { plan }).failure).toBeNull();
  },
  120_000,
);
