/*
 * Italian words for the spoken depth and distance callouts: their settings, what they need to
 * work, and the units that follow a number.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * `read` picks a unit's form from `n`: 1 gives "1 miglio nautico", 0 and 1.5 take `other`, and a
 * whole million takes `many`, worded like `other` here. A count passed under another name would
 * leave "{n}" standing in the text.
 */
export const itCallouts: Translation<"it", typeof callouts> = {
  "callouts.title": "Annunci",
  "callouts.needs": "Per gli annunci servono un ecoscandaglio e una posizione dal GPS di questo dispositivo",
  "callouts.sounder": "Eco",
  "callouts.distance": "Distanza",
  "callouts.sounderOn": "Annunci dell’ecoscandaglio",
  "callouts.distanceOn": "Annunci della distanza",
  "callouts.unit.nm": { one: "{n} miglio nautico", many: "{n} miglia nautiche", other: "{n} miglia nautiche" },
  "callouts.unit.km": { one: "{n} chilometro", many: "{n} chilometri", other: "{n} chilometri" },
  "callouts.unit.mi": { one: "{n} miglio", many: "{n} miglia", other: "{n} miglia" },
};
