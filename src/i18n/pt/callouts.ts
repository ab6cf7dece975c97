/*
 * Portuguese wording for the voice callouts: labels for depth and distance, what they require, and
 * distance units as full words.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * many repeats the text of other, yet it is needed: the pt rule returns many for 1,000,000, and
 * other for 0, 2 and 1.5.
 */
export const ptCallouts: Translation<"pt", typeof callouts> = {
  "callouts.title": "Voz",
  "callouts.needs": "A voz precisa de uma sonda e de uma posição do GPS deste dispositivo",
  "callouts.sounder": "Sonda",
  "callouts.distance": "Distância",
  "callouts.sounderOn": "Voz: sonda",
  "callouts.distanceOn": "Voz: distância",
  "callouts.unit.nm": { one: "{n} milha náutica", many: "{n} milhas náuticas", other: "{n} milhas náuticas" },
  "callouts.unit.km": { one: "{n} quilómetro", many: "{n} quilómetros", other: "{n} quilómetros" },
  "callouts.unit.mi": { one: "{n} milha terrestre", many: "{n} milhas terrestres", other: "{n} milhas terrestres" },
};
