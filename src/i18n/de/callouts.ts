/*
 * Labels the depth sounder and distance callouts in German and names their distance units.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * Units are written out as words, with one form for a single unit and one for other counts;
 * Kilometer is the same in both, yet both are given.
 */
export const deCallouts: Translation<"de", typeof callouts> = {
  "callouts.title": "Ansagen",
  "callouts.needs": "Ansagen brauchen ein Echolot und eine Position vom eigenen GPS dieses Geräts",
  "callouts.sounder": "Echolot",
  "callouts.distance": "Entfernung",
  "callouts.sounderOn": "Echolot-Ansagen",
  "callouts.distanceOn": "Entfernungsansagen",
  "callouts.unit.nm": { one: "{n} Seemeile", other: "{n} Seemeilen" },
  "callouts.unit.km": { one: "{n} Kilometer", other: "{n} Kilometer" },
  "callouts.unit.mi": { one: "{n} Meile", other: "{n} Meilen" },
};
