/*
 * Swedish texts of a person's web page: its loading, failure and empty states, the profile with
 * trips, boats and logbook, and the lines about the app.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * "Foto av {name}" and "resor av {name}" use a preposition, so the name needs no genitive ending.
 * The sv plural falls back to wholeOne: 1 gives "resa", while 0, 2 and 1.5 give "resor".
 */
export const svWeb: Translation<"sv", typeof web> = {
  "web.person.reading": "Läser…",
  "web.person.failed": "Kunde inte läsa profilen. Försök igen om en minut.",
  "web.person.none": "Det finns ingen profil att visa på den här adressen.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "En seglare",
  "web.person.photo": "Foto av {name}",
  "web.person.aboard": "Ombord på {boat}",
  "web.person.boat": "En båt",
  "web.person.map": "Världskarta med resor av {name}",
  "web.person.trips": { one: "{n} resa", other: "{n} resor" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Har seglat på",
  "web.person.log": "Loggbok",
  "web.person.more": "Mer",
  "web.person.entryPhoto": "Ett foto från loggboksnoteringen",
  "web.person.photosOf": "Foton av {name}",
  "web.person.follow": "Följ {name} på Quillomarn",
  "web.person.close": "Stäng",
  "web.person.blurb": "Quillomarn är en app med sjökort och ankarlarm för seglare.",
  "web.person.aboutLink": "Om Quillomarn",
};
