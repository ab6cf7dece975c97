/*
 * Holds the Danish words for reading depth and distance aloud, checked by type against the English
 * table.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * The units need both plural forms even where Danish makes no difference, as with "sømil". `n`
 * chooses the form and fills the placeholder: 1 gives "1 engelsk mil", 3 gives "3 engelske mil".
 */
export const daCallouts: Translation<"da", typeof callouts> = {
  "callouts.title": "Oplæsning",
  "callouts.needs": "Oplæsning kræver et ekkolod og en position fra denne enheds egen GPS",
  "callouts.sounder": "Ekkolod",
  "callouts.distance": "Afstand",
  "callouts.sounderOn": "Læs dybden op",
  "callouts.distanceOn": "Læs afstanden op",
  "callouts.unit.nm": { one: "{n} sømil", other: "{n} sømil" },
  "callouts.unit.km": { one: "{n} kilometer", other: "{n} kilometer" },
  "callouts.unit.mi": { one: "{n} engelsk mil", other: "{n} engelske mil" },
};
