/*
 * Supplies the Italian wording of a sailor's profile page, from its loading and failure messages
 * to trips, photos and links. Only types are imported, so the table loads no other module at run
 * time.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * Unicode's plural rules give Italian a "many" form, used for round millions, beside "one" and
 * "other": 1 reads "1 viaggio", 3 reads "3 viaggi". photo and photosOf have the same text because
 * "foto" does not change in the plural.
 */
export const itWeb: Translation<"it", typeof web> = {
  "web.person.reading": "Lettura…",
  "web.person.failed": "Impossibile leggere questo profilo. Riprova tra un minuto.",
  "web.person.none": "A questo indirizzo non c’è nessun profilo da mostrare.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Un velista",
  "web.person.photo": "Foto di {name}",
  "web.person.aboard": "A bordo di {boat}",
  "web.person.boat": "Una barca",
  "web.person.map": "Mappa del mondo con i viaggi di {name}",
  "web.person.trips": { one: "{n} viaggio", many: "{n} viaggi", other: "{n} viaggi" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Barche su cui ha navigato",
  "web.person.log": "Diario",
  "web.person.more": "Altro",
  "web.person.entryPhoto": "Una foto di questa pagina di diario",
  "web.person.photosOf": "Foto di {name}",
  "web.person.follow": "Segui {name} su Quillomarn",
  "web.person.close": "Chiudi",
  "web.person.blurb": "Quillomarn è un’app di carte e allarme dell’ancora per chi va in barca.",
  "web.person.aboutLink": "Informazioni su Quillomarn",
};
