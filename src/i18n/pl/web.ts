/*
 * Polish texts of a person's web page: its loading and failure states, the profile with boats,
 * trips and logbook photos, and the closing lines about the app.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * Names follow a colon, as in "Zdjęcie: {name}", because a Polish name inside the phrase would
 * need a case ending that a placeholder cannot supply. For trips, 1 gives "rejs", 3 "rejsy", 5
 * "rejsów" and 1.5 "rejsu".
 */
export const plWeb: Translation<"pl", typeof web> = {
  "web.person.reading": "Odczyt…",
  "web.person.failed": "Nie udało się odczytać tego profilu. Spróbuj za minutę.",
  "web.person.none": "Pod tym adresem nie ma profilu do pokazania.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Żeglarz",
  "web.person.photo": "Zdjęcie: {name}",
  "web.person.aboard": "Na pokładzie: {boat}",
  "web.person.boat": "Jacht",
  "web.person.map": "Mapa świata z rejsami: {name}",
  "web.person.trips": { one: "{n} rejs", few: "{n} rejsy", many: "{n} rejsów", other: "{n} rejsu" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Jachty z rejsów",
  "web.person.log": "Dziennik",
  "web.person.more": "Więcej",
  "web.person.entryPhoto": "Zdjęcie z tego wpisu w dzienniku",
  "web.person.photosOf": "Zdjęcia: {name}",
  "web.person.follow": "Obserwuj w Quillomarn: {name}",
  "web.person.close": "Zamknij",
  "web.person.blurb": "Quillomarn to mapa i alarm kotwiczny dla żeglarzy.",
  "web.person.aboutLink": "O Quillomarn",
};
