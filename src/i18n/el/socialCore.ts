/*
 * Greek wording for the labels of four post kinds and the post label, typed against the English
 * table, which is imported for its type alone.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

export const elSocial: Translation<"el", typeof socialCore> = {
  "socialCore.kind.question": "Ερώτηση",
  "socialCore.kind.warning": "Προειδοποίηση",
  "socialCore.kind.event": "Εκδήλωση",
  "socialCore.kind.crewWanted": "Ζητείται πλήρωμα",
  "socialCore.kind.crewAvailable": "Διαθέσιμος για πλήρωμα",
  "socialCore.post": "Ανάρτηση",
};
