/*
 * Names the spoken depth and distance announcements in French, and gives the distance units in
 * words with their plural forms.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * French uses the singular below 2, so 0 and 1.5 both take "one", as in "1.5 mille nautique".
 * "many" covers exact millions and repeats "other" here. Both mile units are "mille", so the
 * adjective alone tells them apart.
 */
export const frCallouts: Translation<"fr", typeof callouts> = {
  "callouts.title": "Annonces",
  "callouts.needs": "Les annonces ont besoin d’un sondeur, et d’une position du GPS de cet appareil",
  "callouts.sounder": "Sondeur",
  "callouts.distance": "Distance",
  "callouts.sounderOn": "Annonces sondeur",
  "callouts.distanceOn": "Annonces distance",
  "callouts.unit.nm": { one: "{n} mille nautique", many: "{n} milles nautiques", other: "{n} milles nautiques" },
  "callouts.unit.km": { one: "{n} kilomètre", many: "{n} kilomètres", other: "{n} kilomètres" },
  "callouts.unit.mi": { one: "{n} mille terrestre", many: "{n} milles terrestres", other: "{n} milles terrestres" },
};
