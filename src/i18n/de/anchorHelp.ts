/*
 * Gives the German help for anchoring, roughly in the order things happen: choosing a place,
 * dropping, backing down, the watch and its siren, lost positions, mooring stern-to and watching
 * from ashore. Entries go in pairs, a short title and, under the same key with Text added, its
 * explanation. They are fixed strings without placeholders, looked up by key.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Words in German quotation marks repeat what the reader has to press or look for, such as
 * „Fallen“, „Hält“ and „Lichten“, so a renamed control needs the same change here. Times are
 * written into the sentences: the siren falls silent after two minutes, and the bell for missing
 * positions comes after two to three. Nothing fills these in, so a change to the alarm's timing
 * has to be carried over by hand.
 */
export const deAnchorHelp: Translation<"de", typeof anchorHelp> = {
  "anchorHelp.set-start": "Such dir einen Platz",
  "anchorHelp.set-startText":
    "Fahr langsam hin, den Bug im Wind, und drücke „Ankern“. Die Karte sagt, ob Platz zum Schwojen ist.",
  "anchorHelp.set-drop": "Fallen",
  "anchorHelp.set-dropText": "Drücke „Fallen“, wenn der Anker fällt: Das merkt sich seinen Ort. Noch wacht nichts.",
  "anchorHelp.set-set": "Eindampfen, dann „Hält“",
  "anchorHelp.set-setText":
    "Steck die Kette und dampf rückwärts ein, bis der Anker hält. „Hält“ zeichnet den Kreis, in dem das Boot schwojen darf, und beginnt die Wache.",
  "anchorHelp.circle": "Im Kreis",
  "anchorHelp.circleText":
    "Die Wache verfolgt, wie weit das Boot vom Anker liegt. Solange es im Kreis bleibt, ist sie still.",
  "anchorHelp.source": "Wessen GPS",
  "anchorHelp.sourceText":
    "Dieses Gerät, die Instrumente des Boots oder ein Gerät der Crew kann sagen, wo das Boot ist. Wähle es bei „Position von“.",
  "anchorHelp.sounds": "Der Anker slippt",
  "anchorHelp.soundsText":
    "Die Sirene ertönt, wenn das Boot den Kreis verlassen hat. Antwortet niemand, verstummt sie nach zwei Minuten und ertönt wieder, wenn das Boot weiter abtreibt.",
  "anchorHelp.silence": "Ton aus",
  "anchorHelp.silenceText":
    "Die Sirene verstummt, die Wache geht weiter: Sie ertönt wieder, wenn das Boot weiter abtreibt. „Lichten“ beendet die Wache.",
  "anchorHelp.quiet": "Keine Positionen",
  "anchorHelp.quietText":
    "Ohne Positionen weiß niemand, ob der Anker slippt. Die Entfernung ist als veraltet markiert, und nach zwei bis drei Minuten warnt dich ein Glockenton. Er wird höchstens einmal wiederholt.",
  "anchorHelp.gps-quiet": "Ein GPS, das stillsteht",
  "anchorHelp.gps-quietText":
    "Manche Geräte halten lange eine Position fest. Ein Slippen zeigt sich erst, wenn sie sich wieder bewegt: Die Karte sagt, seit wann sie hängt.",
  "anchorHelp.boat-quiet": "Stumme Instrumente",
  "anchorHelp.boat-quietText":
    "Das GPS des Boots ist ausgeschaltet oder nicht erreichbar. Schalte es wieder ein oder wähle eine andere Position für die Wache.",
  "anchorHelp.stern-tight": "Heck zum Kai",
  "anchorHelp.stern-tightText":
    "Tippe auf zwei Punkte am Kai: Die Karte zeigt, wie das Boot liegen wird und wo sein Anker fallen muss. Fahr langsam rückwärts ein, und eine Stimme zählt bis zum Ankerwurf herunter.",
  "anchorHelp.stern-tied": "Festgemacht",
  "anchorHelp.stern-tiedText":
    "Drücke „Festgemacht“, sobald die Leinen halten. Die Wache ertönt dann, wenn das Boot seinen Liegeplatz verlässt: Der Anker oder eine Leine hat nachgegeben.",
  "anchorHelp.remote": "Von Land aus",
  "anchorHelp.remoteText":
    "Die Geräte einer Crew teilen sich einen Anker. Lass eines an Bord und nimm ein anderes mit.",
};
