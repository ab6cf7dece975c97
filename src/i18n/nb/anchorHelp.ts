/*
 * Explains in Norwegian how to anchor and what the anchor watch does, as a series of short help
 * entries. Keys come in pairs: a heading, and the same key with "Text" added for its body. They
 * run from dropping and setting the anchor, through the siren and missing positions, to mooring
 * stern-to and watching from land. The texts take no placeholders, so the times and counts in them
 * are fixed wording.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Several bodies tell the reader to press a button by name. Kast and Fortøyd are also headings
 * here, while Anker, «Sitter», «Posisjon fra» and «Lett anker» are named within longer text. If a
 * button is renamed, these sentences must change with it, or the help sends the reader to a button
 * that is not there. The two minutes before the siren stops and the two or three before the chime
 * are written out in words, so a new timing in the watch needs an edit here too.
 */
export const nbAnchorHelp: Translation<"nb", typeof anchorHelp> = {
  "anchorHelp.set-start": "Velg plassen din",
  "anchorHelp.set-startText":
    "Gå sakte frem til den med baugen mot vinden, og trykk på Anker. Kartet sier om det er plass til å svaie.",
  "anchorHelp.set-drop": "Kast",
  "anchorHelp.set-dropText": "Trykk på Kast når ankeret går ned: det lagrer stedet. Ingenting overvåkes ennå.",
  "anchorHelp.set-set": "Bakk fast, så Sitter",
  "anchorHelp.set-setText":
    "Stikk ut kjettingen, og bakk til ankeret holder. «Sitter» tegner sirkelen båten får svaie i, og starter vakten.",
  "anchorHelp.circle": "Innenfor sirkelen",
  "anchorHelp.circleText":
    "Vakten følger hvor langt båten ligger fra ankeret. Så lenge den er innenfor sirkelen, er det stille.",
  "anchorHelp.source": "Hvem sin GPS det er",
  "anchorHelp.sourceText":
    "Denne enheten, båtens instrumenter eller en mannskapsenhet kan si hvor båten er. Velg det ved «Posisjon fra».",
  "anchorHelp.sounds": "Ankeret sleper",
  "anchorHelp.soundsText":
    "Sirenen går når båten har forlatt sirkelen. Svarer ingen, stilner den etter to minutter, og den går igjen når båten driver lenger ut.",
  "anchorHelp.silence": "Stopp lyd",
  "anchorHelp.silenceText":
    "Sirenen stilner, og vakten fortsetter: den går igjen når båten driver lenger ut. «Lett anker» avslutter vakten.",
  "anchorHelp.quiet": "Ingen posisjoner",
  "anchorHelp.quietText":
    "Uten posisjoner kan ingen vite om ankeret sleper. Avstanden merkes som gammel, og et klokkespill varsler deg etter to eller tre minutter. Det gjentas høyst én gang.",
  "anchorHelp.gps-quiet": "En GPS som står stille",
  "anchorHelp.gps-quietText":
    "Noen enheter holder fast på én posisjon lenge. At ankeret sleper, vises først når den beveger seg igjen: kartet sier siden når den har sittet fast.",
  "anchorHelp.boat-quiet": "Tause instrumenter",
  "anchorHelp.boat-quietText":
    "Båtens GPS er slått av eller utenfor rekkevidde. Slå den på igjen, eller velg en annen posisjon å holde vakt etter.",
  "anchorHelp.stern-tight": "Hekk mot kai",
  "anchorHelp.stern-tightText":
    "Trykk på to punkter på kaien: kartet viser hvordan båten kommer til å ligge, og hvor ankeret må falle. Rygg sakte inn, så teller en stemme ned til kastet.",
  "anchorHelp.stern-tied": "Fortøyd",
  "anchorHelp.stern-tiedText":
    "Trykk på Fortøyd når tauene holder. Da varsler vakten hvis båten forlater kaiplassen: ankeret eller et tau har gitt etter.",
  "anchorHelp.remote": "Fra land",
  "anchorHelp.remoteText": "Enhetene til et mannskap deler ett anker. La én bli om bord, og ta med en annen.",
};
