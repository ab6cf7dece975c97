/*
 * Words the spoken depth and distance settings in Dutch, with the units to read aloud.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * Dutch keeps these units singular after a number, so 1 and 5 both take "zeemijl", "kilometer" or
 * "mijl", and the equal forms are correct.
 */
export const nlCallouts: Translation<"nl", typeof callouts> = {
  "callouts.title": "Voorlezen",
  "callouts.needs": "Gesproken meldingen hebben een dieptemeter nodig, en een positie van de GPS van dit apparaat",
  "callouts.sounder": "Dieptemeter",
  "callouts.distance": "Afstand",
  "callouts.sounderOn": "Diepte uitspreken",
  "callouts.distanceOn": "Afstand uitspreken",
  "callouts.unit.nm": { one: "{n} zeemijl", other: "{n} zeemijl" },
  "callouts.unit.km": { one: "{n} kilometer", other: "{n} kilometer" },
  "callouts.unit.mi": { one: "{n} mijl", other: "{n} mijl" },
};
