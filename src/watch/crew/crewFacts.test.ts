import { expect, test } from "vitest";
import { readCrewFact } from "./crewFacts.ts";

const WARNING = { k: "warning", cell: "line-1", stage: ["near", "near"] };

test("a Silence keeps what is well-formed of it", () => {
  const silence = (fields: object) => readCrewFact({ kind: "crew-silence", from: "m2", name: "Ann", at: 5, ...fields });
  const weather = [{ ...WARNING, stage: ["near"] }];
  expect(silence({ silence: { drag: { d: 40 }, weather: [WARNING, { ...WARNING, cell: "a b" }, 3] } })).toEqual({
    ...{ kind: "crew-silence", from: "m2", name: "Ann", at: 5 },
    silence: { drag: { d: 40 }, weather },
  });
  const many = Array.from({ length: 20 }, () => WARNING);
  const late = silence({ late: true, silence: { drag: { d: -1 }, weather: many } });
  expect(late).toMatchObject({ late: true, silence: { drag: null, weather: { length: 16 } } });
  expect(silence({ silence: null })).toBeNull();
});

test("a position without a place or an age is no fact", () => {
  const fix = { kind: "crew-fix", from: "m2", source: "boat", lat: 43.5, lon: 16.2, ageMs: 400, hdg: 90 };
  const unknown = { acc: null, sog: null, cog: null, observedAt: null };
  expect(readCrewFact(fix)).toEqual({ ...fix, ...unknown });
  expect(readCrewFact({ ...fix, ageMs: null })).toBeNull();
});
