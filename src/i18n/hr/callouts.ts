/*
 * Names the spoken depth and distance announcements in Croatian, with distance units in three
 * plural forms.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * Croatian chooses the form by the last digits: 1 and 21 take "one", 2 to 4 and 22 take "few", and
 * 5 or 11 take "other". "milja" is correct for both "one" and "other".
 */
export const hrCallouts: Translation<"hr", typeof callouts> = {
  "callouts.title": "Glasovne objave",
  "callouts.needs": "Za glasovne objave trebaju eholot i položaj s GPS-a ovog uređaja",
  "callouts.sounder": "Eholot",
  "callouts.distance": "Udaljenost",
  "callouts.sounderOn": "Glasovne objave eholota",
  "callouts.distanceOn": "Glasovne objave udaljenosti",
  "callouts.unit.nm": { one: "{n} nautička milja", few: "{n} nautičke milje", other: "{n} nautičkih milja" },
  "callouts.unit.km": { one: "{n} kilometar", few: "{n} kilometra", other: "{n} kilometara" },
  "callouts.unit.mi": { one: "{n} milja", few: "{n} milje", other: "{n} milja" },
};
