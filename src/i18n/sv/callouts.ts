/*
 * Swedish wording for the voice callouts: depth and distance labels, what they need, and units as
 * words.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * "mil" alone means ten kilometres in Swedish, hence "engelsk mil" for mi. "sjömil" and
 * "kilometer" do not change in the plural, so both forms read alike.
 */
export const svCallouts: Translation<"sv", typeof callouts> = {
  "callouts.title": "Uppläsning",
  "callouts.needs": "Uppläsning kräver ett ekolod, och en position från den här enhetens egen GPS",
  "callouts.sounder": "Ekolod",
  "callouts.distance": "Avstånd",
  "callouts.sounderOn": "Läs upp djupet",
  "callouts.distanceOn": "Läs upp avståndet",
  "callouts.unit.nm": { one: "{n} sjömil", other: "{n} sjömil" },
  "callouts.unit.km": { one: "{n} kilometer", other: "{n} kilometer" },
  "callouts.unit.mi": { one: "{n} engelsk mil", other: "{n} engelska mil" },
};
