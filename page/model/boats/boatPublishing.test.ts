/*
 * Runs BoatPublishing on a hand-driven clock and collects its commands, to count how often it
 * repeats the trail and the spec.
 */
import { expect, it } from "vitest";
import type { PublishCommand, TrailPoint } from "../../../src/watch/social/boatPublisher/publishPlan.ts";
import { BoatPublishing } from "./boatPublishing.ts";

const SPEC = { vessel: "a", account: "ann", crewId: null, start: 1, viewed: false };

// The gap is 180 ms a point, at least 30 s: 100 points go again at 30, 60 up to 180 s, 1000 only
// at 180 s, and 5000 would wait 900 s.
it.each([
  [100, 6],
  [1000, 1],
  [5000, 0],
])("hands on a trail of %i points %i times more within three minutes", async (points, more) => {
  const sent: PublishCommand[] = [];
  let ms = 0;
  const trail = async () => Array.from({ length: points }, (_, i): TrailPoint => [0, 0, ms + i]);
  const publishing = new BoatPublishing(
    { coreRun: () => "1", trail, publish: (command) => sent.push(command) },
    () => ms,
  );
  for (; ms <= 185_000; ms += 3000) {
    publishing.tell(SPEC);
    await new Promise((resolve) => setImmediate(resolve));
  }
  expect(sent.filter(({ track }) => track).length).toBe(1 + more);
});

it("tells a core that has started anew once more", () => {
  const sent: PublishCommand[] = [];
  let run = "1";
  const publishing = new BoatPublishing({
    ...{ coreRun: () => run, trail: async () => [] },
    publish: (command) => sent.push(command),
  });
  // The run is part of the compared text, so the second "1" sends nothing and "2" does.
  for (run of ["1", "1", "2"]) publishing.tell(SPEC);
  expect(sent).toHaveLength(2);
});
