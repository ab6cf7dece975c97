/*
 * Finnish labels for the spoken callouts, and their distance units written out as whole words
 * around {n}.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * Finnish needs two forms: 1 gives "1 kilometri", while 2 and also 1,5 take other, the partitive
 * "kilometriä".
 */
export const fiCallouts: Translation<"fi", typeof callouts> = {
  "callouts.title": "Puhe",
  "callouts.needs": "Puheilmoitukset tarvitsevat kaikuluotaimen ja sijainnin tämän laitteen omasta GPS:stä",
  "callouts.sounder": "Luotain",
  "callouts.distance": "Etäisyys",
  "callouts.sounderOn": "Luotain ääneen",
  "callouts.distanceOn": "Etäisyys ääneen",
  "callouts.unit.nm": { one: "{n} meripeninkulma", other: "{n} meripeninkulmaa" },
  "callouts.unit.km": { one: "{n} kilometri", other: "{n} kilometriä" },
  "callouts.unit.mi": { one: "{n} maili", other: "{n} mailia" },
};
