/*
 * Spanish labels for the spoken callouts, and their distance units as whole words with {n} for the
 * number.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * By the Spanish plural rules 1 takes one, 2 takes other and 1000000 takes many, which here
 * repeats other.
 */
export const esCallouts: Translation<"es", typeof callouts> = {
  "callouts.title": "Voz",
  "callouts.needs": "La voz necesita una sonda y una posición del GPS de este dispositivo",
  "callouts.sounder": "Sonda",
  "callouts.distance": "Distancia",
  "callouts.sounderOn": "Voz: sonda",
  "callouts.distanceOn": "Voz: distancia",
  "callouts.unit.nm": { one: "{n} milla náutica", many: "{n} millas náuticas", other: "{n} millas náuticas" },
  "callouts.unit.km": { one: "{n} kilómetro", many: "{n} kilómetros", other: "{n} kilómetros" },
  "callouts.unit.mi": { one: "{n} milla terrestre", many: "{n} millas terrestres", other: "{n} millas terrestres" },
};
