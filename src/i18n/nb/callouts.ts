/*
 * Words the spoken depth and distance settings in Norwegian, with the units to read aloud.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * In Norwegian "mil" alone means ten kilometres, so both mile units need their qualifying word.
 * "kilometer" is the same for 1 and 2, yet both forms are filled in.
 */
export const nbCallouts: Translation<"nb", typeof callouts> = {
  "callouts.title": "Opplesing",
  "callouts.needs": "Opplesing trenger et ekkolodd, og en posisjon fra GPS-en på denne enheten",
  "callouts.sounder": "Ekkolodd",
  "callouts.distance": "Avstand",
  "callouts.sounderOn": "Les opp dybden",
  "callouts.distanceOn": "Les opp avstanden",
  "callouts.unit.nm": { one: "{n} nautisk mil", other: "{n} nautiske mil" },
  "callouts.unit.km": { one: "{n} kilometer", other: "{n} kilometer" },
  "callouts.unit.mi": { one: "{n} engelsk mil", other: "{n} engelske mil" },
};
