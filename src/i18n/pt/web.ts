/*
 * Portuguese texts of a person's web page: loading, failure and empty states, then the profile
 * with its boats, trips, logbook and photos, and a few words about the app.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * noName and boat are stand-alone phrases with an article, "Um velejador" and "Um barco", for use
 * where no name is known. For trips, 1 gives "viagem", while 0, 2 and 1,000,000 give "viagens",
 * the last through many.
 */
export const ptWeb: Translation<"pt", typeof web> = {
  "web.person.reading": "A ler…",
  "web.person.failed": "Não foi possível ler este perfil. Tente de novo dentro de um minuto.",
  "web.person.none": "Não há nenhum perfil para mostrar neste endereço.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Um velejador",
  "web.person.photo": "Foto de {name}",
  "web.person.aboard": "A bordo de {boat}",
  "web.person.boat": "Um barco",
  "web.person.map": "Mapa-múndi das viagens de {name}",
  "web.person.trips": { one: "{n} viagem", many: "{n} viagens", other: "{n} viagens" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Barcos em que navegou",
  "web.person.log": "Diário",
  "web.person.more": "Mais",
  "web.person.entryPhoto": "Uma foto desta entrada do diário",
  "web.person.photosOf": "Fotos de {name}",
  "web.person.follow": "Seguir {name} no Quillomarn",
  "web.person.close": "Fechar",
  "web.person.blurb": "O Quillomarn é uma app de cartas e alarme da âncora para velejadores.",
  "web.person.aboutLink": "Sobre o Quillomarn",
};
