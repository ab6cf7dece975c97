/*
 * Labels the depth sounder and distance callouts in Greek and names their distance units.
 */
import type { Translation } from "../catalogue.ts";
import type { callouts } from "../en/callouts.ts";

/**
 * The unit nouns change with the count: 1 gives "1 μίλι", 5 gives "5 μίλια". {n} has to stay in
 * both forms, or the number would drop out.
 */
export const elCallouts: Translation<"el", typeof callouts> = {
  "callouts.title": "Εκφωνήσεις",
  "callouts.needs": "Οι εκφωνήσεις χρειάζονται βυθόμετρο και θέση από το GPS αυτής της συσκευής",
  "callouts.sounder": "Βυθόμετρο",
  "callouts.distance": "Απόσταση",
  "callouts.sounderOn": "Εκφωνήσεις βυθομέτρου",
  "callouts.distanceOn": "Εκφωνήσεις απόστασης",
  "callouts.unit.nm": { one: "{n} ναυτικό μίλι", other: "{n} ναυτικά μίλια" },
  "callouts.unit.km": { one: "{n} χιλιόμετρο", other: "{n} χιλιόμετρα" },
  "callouts.unit.mi": { one: "{n} μίλι", other: "{n} μίλια" },
};
