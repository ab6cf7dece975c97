/*
 * Turkish texts for spoken depth and distance, typed by `Translation` against the English
 * `callouts` texts.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * Both plural forms read the same because a Turkish noun stays singular after a number: 1
 * kilometre, 5 kilometre.
 */
export const trCallouts: Translation<"tr", typeof callouts> = {
  "callouts.title": "Sesli okuma",
  "callouts.needs": "Sesli bildirimler için iskandil ve bu cihazın kendi GPS’inden konum gerekir",
  "callouts.sounder": "İskandil",
  "callouts.distance": "Uzaklık",
  "callouts.sounderOn": "Sesli iskandil",
  "callouts.distanceOn": "Sesli uzaklık",
  "callouts.unit.nm": { one: "{n} deniz mili", other: "{n} deniz mili" },
  "callouts.unit.km": { one: "{n} kilometre", other: "{n} kilometre" },
  "callouts.unit.mi": { one: "{n} mil", other: "{n} mil" },
};
