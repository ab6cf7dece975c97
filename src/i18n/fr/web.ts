/*
 * Holds the French text of a person's profile page, covering its loading states, trips, logbook,
 * photos and links. Names, boats, dates and distances arrive through slots, and only the trip
 * count varies by number.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * "failed" invites another try in a minute, while "none" says the address has no profile to show,
 * so a read error must not use the second. Zero is singular in French: 0 gives "0 voyage", and 2
 * gives "2 voyages".
 */
export const frWeb: Translation<"fr", typeof web> = {
  "web.person.reading": "Lecture…",
  "web.person.failed": "Ce profil n’a pas pu être lu. Réessayez dans une minute.",
  "web.person.none": "Il n’y a pas de profil à montrer à cette adresse.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Un marin",
  "web.person.photo": "Photo de {name}",
  "web.person.aboard": "À bord de {boat}",
  "web.person.boat": "Un bateau",
  "web.person.map": "Carte du monde des voyages de {name}",
  "web.person.trips": { one: "{n} voyage", many: "{n} voyages", other: "{n} voyages" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "A navigué sur",
  "web.person.log": "Journal",
  "web.person.more": "Plus",
  "web.person.entryPhoto": "Une photo de cette page de journal",
  "web.person.photosOf": "Photos de {name}",
  "web.person.follow": "Suivre {name} sur Quillomarn",
  "web.person.close": "Fermer",
  "web.person.blurb": "Quillomarn est une app de cartes et d’alarme de mouillage pour les marins.",
  "web.person.aboutLink": "À propos de Quillomarn",
};
