/*
 * Spanish wording of a person's public page, where {name}, {boat}, {dates} and {distance} are put
 * into whole sentences or joined by middle dots.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * "Seguir a {name}" needs its "a", which Spanish puts before a person as object. The trip count is
 * chosen by plural form: 1 gives "1 viaje" and 4 gives "4 viajes"; many, used for whole millions,
 * repeats other.
 */
export const esWeb: Translation<"es", typeof web> = {
  "web.person.reading": "Leyendo…",
  "web.person.failed": "No se pudo leer este perfil. Inténtalo dentro de un minuto.",
  "web.person.none": "No hay ningún perfil que mostrar en esta dirección.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Un navegante",
  "web.person.photo": "Foto de {name}",
  "web.person.aboard": "A bordo de {boat}",
  "web.person.boat": "Un barco",
  "web.person.map": "Mapamundi de los viajes de {name}",
  "web.person.trips": { one: "{n} viaje", many: "{n} viajes", other: "{n} viajes" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Barcos en los que ha navegado",
  "web.person.log": "Bitácora",
  "web.person.more": "Más",
  "web.person.entryPhoto": "Una foto de esta entrada de bitácora",
  "web.person.photosOf": "Fotos de {name}",
  "web.person.follow": "Seguir a {name} en Quillomarn",
  "web.person.close": "Cerrar",
  "web.person.blurb": "Quillomarn es una app de cartas y alarma del ancla para navegantes.",
  "web.person.aboutLink": "Sobre Quillomarn",
};
