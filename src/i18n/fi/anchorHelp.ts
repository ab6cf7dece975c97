/*
 * Words the anchor help in Finnish, with a title under one key and its explanation under the same
 * key plus Text. The order is that of an anchoring: approach, drop, back down and set, then the
 * watch and its siren, what happens when positions fail, the stern mooring and the view from
 * ashore. The type-only imports tie it to the English table without loading that table at run
 * time.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Labels stand in Finnish quotation marks, the same ” on both sides. They are needed because the
 * labels are ordinary verbs: in the set-setText entry "kunnes ankkuri pitää" means until the
 * anchor holds, while ”Pitää” right after it is the button that draws the circle and starts the
 * watch. A label changed on its button has to change here too. ”Nosta” ends the watch, whereas
 * silencing leaves it running, and the text must keep that difference. The durations, two minutes
 * of siren and two or three until the bell, describe the alarm's behaviour and hold only as long
 * as it does.
 */
export const fiAnchorHelp: Translation<"fi", typeof anchorHelp> = {
  "anchorHelp.set-start": "Valitse paikka",
  "anchorHelp.set-startText":
    "Lähesty hitaasti keula tuuleen ja paina ”Ankkuri”. Kartta kertoo, onko veneellä tilaa kääntyä.",
  "anchorHelp.set-drop": "Laske",
  "anchorHelp.set-dropText":
    "Paina ”Laske”, kun ankkuri lähtee alas: siitä tiedetään sen paikka. Mitään ei vielä valvota.",
  "anchorHelp.set-set": "Peruuta kiinni, sitten ”Pitää”",
  "anchorHelp.set-setText":
    "Laske kettinkiä ja peruuta, kunnes ankkuri pitää. ”Pitää” piirtää ympyrän, jossa vene saa kääntyä, ja aloittaa vahdin.",
  "anchorHelp.circle": "Ympyrän sisällä",
  "anchorHelp.circleText": "Vahti seuraa, kuinka kaukana vene on ankkuristaan. Ympyrän sisällä on hiljaista.",
  "anchorHelp.source": "Kenen GPS",
  "anchorHelp.sourceText":
    "Veneen paikan voi kertoa tämä laite, veneen mittarit tai miehistön laite. Valitse se kohdassa ”Sijainnin lähde”.",
  "anchorHelp.sounds": "Ankkuri laahaa",
  "anchorHelp.soundsText":
    "Sireeni soi, kun vene on poistunut ympyrästä. Jos kukaan ei vastaa, se vaikenee kahden minuutin kuluttua ja soi uudelleen, kun vene siirtyy kauemmas.",
  "anchorHelp.silence": "Hiljennä",
  "anchorHelp.silenceText":
    "Sireeni vaikenee ja vahti jatkuu: se soi uudelleen, kun vene siirtyy kauemmas. ”Nosta” lopettaa vahdin.",
  "anchorHelp.quiet": "Ei sijaintia",
  "anchorHelp.quietText":
    "Ilman sijaintia kukaan ei tiedä, laahaako ankkuri. Etäisyys merkitään vanhentuneeksi, ja kellonsoitto varoittaa kahden tai kolmen minuutin kuluttua. Se toistetaan enintään kerran.",
  "anchorHelp.gps-quiet": "Paikallaan pysyvä GPS",
  "anchorHelp.gps-quietText":
    "Jotkin laitteet pitävät kauan kiinni yhdestä sijainnista. Laahaus näkyy vasta, kun sijainti taas liikkuu: kartta kertoo, mistä alkaen se on ollut jumissa.",
  "anchorHelp.boat-quiet": "Mittarit vaiti",
  "anchorHelp.boat-quietText":
    "Veneen GPS on pois päältä tai sitä ei tavoiteta. Kytke se takaisin päälle tai valitse vahdille toinen sijainti.",
  "anchorHelp.stern-tight": "Perä laituriin",
  "anchorHelp.stern-tightText":
    "Napauta kahta pistettä laiturilla: kartta näyttää, miten vene asettuu ja mihin ankkuri on laskettava. Peruuta hitaasti, niin ääni laskee sekunnit ankkurin laskuun.",
  "anchorHelp.stern-tied": "Kiinnitetty",
  "anchorHelp.stern-tiedText":
    "Paina ”Kiinnitetty”, kun köydet pitävät. Vahti soi, jos vene lähtee paikaltaan: ankkuri tai köysi on pettänyt.",
  "anchorHelp.remote": "Maista käsin",
  "anchorHelp.remoteText": "Miehistön laitteilla on yhteinen ankkuri. Jätä yksi laite veneeseen ja ota toinen mukaasi.",
};
