/*
 * Holds the Finnish text of a person's profile page, from loading and failure messages to trips,
 * photos and links. Plain entries are single strings, and the trip count is a set of plural forms.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * Finnish marks case on word endings, so names stand after a colon, as in "Kuva: {name}", or after
 * an inflected noun, as in "Veneessä {boat}", and can be inserted unchanged. One trip gives "1
 * matka", while 0 or 2 take the other form, "2 matkaa".
 */
export const fiWeb: Translation<"fi", typeof web> = {
  "web.person.reading": "Luetaan…",
  "web.person.failed": "Profiilia ei voitu lukea. Yritä minuutin kuluttua uudelleen.",
  "web.person.none": "Tässä osoitteessa ei ole näytettävää profiilia.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Purjehtija",
  "web.person.photo": "Kuva: {name}",
  "web.person.aboard": "Veneessä {boat}",
  "web.person.boat": "Vene",
  "web.person.map": "Matkojen maailmankartta: {name}",
  "web.person.trips": { one: "{n} matka", other: "{n} matkaa" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Veneet, joilla purjehtinut",
  "web.person.log": "Lokikirja",
  "web.person.more": "Lisää",
  "web.person.entryPhoto": "Kuva tästä lokimerkinnästä",
  "web.person.photosOf": "Kuvat: {name}",
  "web.person.follow": "Seuraa Quillomarnissa: {name}",
  "web.person.close": "Sulje",
  "web.person.blurb": "Quillomarn on purjehtijoiden kartta- ja ankkurihälytyssovellus.",
  "web.person.aboutLink": "Tietoa Quillomarnista",
};
