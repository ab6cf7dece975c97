/*
 * Turkish texts of a sailor's profile page, from loading and failure to trips, photos and the
 * closing lines about the app, typed by `Translation` against the English `web` texts.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * A name behind a colon needs no case ending, which in Turkish would change with the sounds of the
 * name. `{boat} teknesinde` gets round the same thing by putting the ending on the noun behind the
 * boat.
 */
export const trWeb: Translation<"tr", typeof web> = {
  "web.person.reading": "Okunuyor…",
  "web.person.failed": "Bu profil okunamadı. Bir dakika sonra yeniden deneyin.",
  "web.person.none": "Bu adreste gösterilecek profil yok.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Bir denizci",
  "web.person.photo": "Fotoğraf: {name}",
  "web.person.aboard": "{boat} teknesinde",
  "web.person.boat": "Bir tekne",
  "web.person.map": "Seyirlerin dünya haritası: {name}",
  "web.person.trips": { one: "{n} seyir", other: "{n} seyir" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Seyir yapılan tekneler",
  "web.person.log": "Seyir defteri",
  "web.person.more": "Diğer",
  "web.person.entryPhoto": "Bu defter kaydından bir fotoğraf",
  "web.person.photosOf": "Fotoğraflar: {name}",
  "web.person.follow": "Quillomarn’de takip edin: {name}",
  "web.person.close": "Kapat",
  "web.person.blurb": "Quillomarn, denizciler için harita ve demir alarmı uygulamasıdır.",
  "web.person.aboutLink": "Quillomarn hakkında",
};
