/*
 * Polish wording for the voice callouts: labels for depth and distance, the condition they need,
 * and distance units written out as words around {n}.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * The unit messages carry four forms because the pl rule in plural.ts can return four: 1 gives
 * "mila", 22 "mile", 12 "mil" and 1.5 "mili".
 */
export const plCallouts: Translation<"pl", typeof callouts> = {
  "callouts.title": "Głos",
  "callouts.needs": "Komunikaty głosowe wymagają echosondy i pozycji z własnego GPS tego urządzenia",
  "callouts.sounder": "Echosonda",
  "callouts.distance": "Odległość",
  "callouts.sounderOn": "Głos: echosonda",
  "callouts.distanceOn": "Głos: odległość",
  "callouts.unit.nm": {
    one: "{n} mila morska",
    few: "{n} mile morskie",
    many: "{n} mil morskich",
    other: "{n} mili morskiej",
  },
  "callouts.unit.km": { one: "{n} kilometr", few: "{n} kilometry", many: "{n} kilometrów", other: "{n} kilometra" },
  "callouts.unit.mi": { one: "{n} mila", few: "{n} mile", many: "{n} mil", other: "{n} mili" },
};
