/*
 * Greek wording for a sailor's profile page on the web, from its loading and failure messages to
 * its trips, photos and logbook.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * Names follow a colon or a noun, as in "Φωτογραφία: {name}", so they can be inserted unchanged; a
 * Greek genitive would need an article and ending that vary with the name. The trip count has two
 * plural forms: 1 gives "1 ταξίδι", 3 gives "3 ταξίδια".
 */
export const elWeb: Translation<"el", typeof web> = {
  "web.person.reading": "Ανάγνωση…",
  "web.person.failed": "Αυτό το προφίλ δεν διαβάστηκε. Δοκιμάστε ξανά σε ένα λεπτό.",
  "web.person.none": "Σε αυτή τη διεύθυνση δεν υπάρχει προφίλ.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Ένας ιστιοπλόος",
  "web.person.photo": "Φωτογραφία: {name}",
  "web.person.aboard": "Στο σκάφος {boat}",
  "web.person.boat": "Ένα σκάφος",
  "web.person.map": "Παγκόσμιος χάρτης ταξιδιών: {name}",
  "web.person.trips": { one: "{n} ταξίδι", other: "{n} ταξίδια" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Σκάφη ταξιδιών",
  "web.person.log": "Ημερολόγιο",
  "web.person.more": "Περισσότερα",
  "web.person.entryPhoto": "Μια φωτογραφία από αυτή τη σελίδα ημερολογίου",
  "web.person.photosOf": "Φωτογραφίες: {name}",
  "web.person.follow": "Ακολουθήστε στο Quillomarn: {name}",
  "web.person.close": "Κλείσιμο",
  "web.person.blurb": "Το Quillomarn είναι εφαρμογή χαρτών και συναγερμού άγκυρας για ιστιοπλόους.",
  "web.person.aboutLink": "Σχετικά με το Quillomarn",
};
