/*
 * Holds the German text of a sailor's profile page: loading, failure, trips, logbook, photos and
 * the closing words about the app.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

export const deWeb: Translation<"de", typeof web> = {
  "web.person.reading": "Wird gelesen\u00a0…",
  "web.person.failed": "Dieses Profil konnte nicht gelesen werden. Versuche es in einer Minute wieder.",
  "web.person.none": "Unter dieser Adresse gibt es kein Profil zu zeigen.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Ein Segler",
  "web.person.photo": "Foto von {name}",
  "web.person.aboard": "An Bord: {boat}",
  "web.person.boat": "Ein Boot",
  "web.person.map": "Weltkarte der Fahrten von {name}",
  "web.person.trips": { one: "{n} Fahrt", other: "{n} Fahrten" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Gesegelt auf",
  "web.person.log": "Logbuch",
  "web.person.more": "Mehr",
  "web.person.entryPhoto": "Ein Foto aus diesem Eintrag",
  "web.person.photosOf": "Fotos von {name}",
  "web.person.follow": "{name} auf Quillomarn folgen",
  "web.person.close": "Schließen",
  "web.person.blurb": "Quillomarn ist eine Karten- und Ankeralarm-App für Segler.",
  "web.person.aboutLink": "Über Quillomarn",
};
