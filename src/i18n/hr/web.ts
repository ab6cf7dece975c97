/*
 * Croatian words for a sailor's page on the web: its loading and error lines, trips, boats, photos
 * and log. The English table is imported as a type, so it ties the keys at compile time without
 * being loaded by this import.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * `fill` inserts a name exactly as given, while Croatian inflects names by case. So the name
 * stands after a colon, as in "Fotografije: {name}", or after a noun that takes the case for it,
 * as in "Na brodu {boat}". The trip count needs its own `one` form because 21 counts as one: "21
 * putovanje", but "2 putovanja" and "5 putovanja".
 */
export const hrWeb: Translation<"hr", typeof web> = {
  "web.person.reading": "Čitanje…",
  "web.person.failed": "Ovaj se profil nije mogao pročitati. Pokušajte ponovno za minutu.",
  "web.person.none": "Na ovoj adresi nema profila.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Nautičar",
  "web.person.photo": "Fotografija: {name}",
  "web.person.aboard": "Na brodu {boat}",
  "web.person.boat": "Brod",
  "web.person.map": "Karta svijeta s putovanjima: {name}",
  "web.person.trips": { one: "{n} putovanje", few: "{n} putovanja", other: "{n} putovanja" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Brodovi s plovidbi",
  "web.person.log": "Dnevnik",
  "web.person.more": "Više",
  "web.person.entryPhoto": "Fotografija iz ovog zapisa u dnevniku",
  "web.person.photosOf": "Fotografije: {name}",
  "web.person.follow": "Pratite na Quillomarnu: {name}",
  "web.person.close": "Zatvori",
  "web.person.blurb": "Quillomarn je aplikacija za nautičare s kartama i alarmom sidra.",
  "web.person.aboutLink": "O Quillomarnu",
};
