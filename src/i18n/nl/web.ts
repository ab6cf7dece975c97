/*
 * Words a sailor's profile page in Dutch, from the loading message to the closing link about the
 * app.
 */
import type { Translation } from "../catalogue.ts";
import type { web } from "../en/web.ts";

/**
 * follow begins with {name} because the Dutch infinitive comes after its object. failed suggests
 * trying again in a minute, but none does not, since it says the address has no profile to show.
 * tripLine has no words to translate, only three values parted by middle dots.
 */
export const nlWeb: Translation<"nl", typeof web> = {
  "web.person.reading": "Lezen…",
  "web.person.failed": "Kon dit profiel niet lezen. Probeer het over een minuut opnieuw.",
  "web.person.none": "Op dit adres is geen profiel te zien.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "Een zeiler",
  "web.person.photo": "Foto van {name}",
  "web.person.aboard": "Aan boord van {boat}",
  "web.person.boat": "Een boot",
  "web.person.map": "Wereldkaart met de tochten van {name}",
  "web.person.trips": { one: "{n} tocht", other: "{n} tochten" },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Gevaren op",
  "web.person.log": "Logboek",
  "web.person.more": "Meer",
  "web.person.entryPhoto": "Een foto uit deze logboeknotitie",
  "web.person.photosOf": "Foto’s van {name}",
  "web.person.follow": "{name} volgen op Quillomarn",
  "web.person.close": "Sluiten",
  "web.person.blurb": "Quillomarn is een app met kaart en ankeralarm voor zeilers.",
  "web.person.aboutLink": "Over Quillomarn",
};
