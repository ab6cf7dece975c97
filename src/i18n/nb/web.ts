/*
 * Words a sailor's profile page in Norwegian, including what it says while loading, after a
 * failure and when there is no profile.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * The name follows "til" or "av" instead of taking a genitive ending, so no name has to be
 * inflected. Norwegian needs two plural forms: 1 gives "1 tur", while 0 and 5 give "0 turer" and
 * "5 turer".
 */
export const nbWeb: Translation<"nb", typeof web> = {
  "web.person.reading": "Leser…",
  "web.person.failed": "Kunne ikke lese profilen. Prøv igjen om et minutt.",
  "web.person.none": "Det er ingen profil å vise på denne adressen.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "En seiler",
  "web.person.photo": "Bilde av {name}",
  "web.person.aboard": "Om bord i {boat}",
  "web.person.boat": "En båt",
  "web.person.map": "Verdenskart med turene til {name}",
  "web.person.trips": { one: "{n} tur", other: "{n} turer" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Har seilt med",
  "web.person.log": "Loggbok",
  "web.person.more": "Mer",
  "web.person.entryPhoto": "Et bilde fra dette loggboknotatet",
  "web.person.photosOf": "Bilder av {name}",
  "web.person.follow": "Følg {name} på Quillomarn",
  "web.person.close": "Lukk",
  "web.person.blurb": "Quillomarn er en app med sjøkart og ankeralarm for seilere.",
  "web.person.aboutLink": "Om Quillomarn",
};
