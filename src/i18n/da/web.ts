/*
 * Holds the Danish text of a sailor's profile page, from loading and failure messages through
 * trips, logbook and photos to the link about the app.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * trips carries two forms chosen by count: 1 gives "1 tur", 3 gives "3 ture". tripLine has no
 * words of its own, only separators, so its three values must arrive already worded.
 */
export const daWeb: Translation<"da", typeof web> = {
  "web.person.reading": "Læser…",
  "web.person.failed": "Kunne ikke læse profilen. Prøv igen om et minut.",
  "web.person.none": "Der er ingen profil at vise på denne adresse.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "En sejler",
  "web.person.photo": "Billede af {name}",
  "web.person.aboard": "Om bord på {boat}",
  "web.person.boat": "En båd",
  "web.person.map": "Verdenskort med ture af {name}",
  "web.person.trips": { one: "{n} tur", other: "{n} ture" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Har sejlet på",
  "web.person.log": "Logbog",
  "web.person.more": "Mere",
  "web.person.entryPhoto": "Et billede fra dette logbogsnotat",
  "web.person.photosOf": "Billeder af {name}",
  "web.person.follow": "Følg {name} på Quillomarn",
  "web.person.close": "Luk",
  "web.person.blurb": "Quillomarn er en app med søkort og ankeralarm til sejlere.",
  "web.person.aboutLink": "Om Quillomarn",
};
