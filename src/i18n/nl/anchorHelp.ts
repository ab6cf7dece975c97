/*
 * Takes a Dutch reader through dropping, setting and watching an anchor, then through the
 * situations in which a quiet watch can be misread. A heading key is followed by its "Text" key,
 * and the two are best edited as a pair because the body continues the thought of the heading.
 * Nothing is filled in at run time, so the sentences appear exactly as written.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Three entries about silence must stay distinct: quiet means no positions arrive at all,
 * gps-quiet means one position is held for a long time, and boat-quiet means the boat's own GPS is
 * off or out of range. Stopping the sound and “Lichten” also differ, since the first leaves the
 * watch running and the second ends it; blurring them could make someone end the watch when they
 * only want quiet. Button names in curly quotes do not close the double-quoted string, as straight
 * ones would without an escape.
 */
export const nlAnchorHelp: Translation<"nl", typeof anchorHelp> = {
  "anchorHelp.set-start": "Kies je plek",
  "anchorHelp.set-startText":
    "Vaar er langzaam heen, boeg in de wind, en druk op Ankeren. De kaart zegt of er ruimte is om te zwaaien.",
  "anchorHelp.set-drop": "Vallen",
  "anchorHelp.set-dropText":
    "Druk op Vallen als het anker naar beneden gaat: dat legt de plek vast. Er wordt nog niets bewaakt.",
  "anchorHelp.set-set": "Vasttrekken, dan Houdt",
  "anchorHelp.set-setText":
    "Steek ketting en vaar achteruit tot het anker houdt. “Houdt” tekent de cirkel waarin de boot mag zwaaien en start de wacht.",
  "anchorHelp.circle": "Binnen de cirkel",
  "anchorHelp.circleText":
    "De wacht volgt hoe ver de boot van zijn anker ligt. Zolang hij erbinnen blijft, is het stil.",
  "anchorHelp.source": "Wiens GPS het is",
  "anchorHelp.sourceText":
    "Dit apparaat, de instrumenten van de boot of een apparaat van de bemanning kan zeggen waar de boot is. Kies het bij “Positie van”.",
  "anchorHelp.sounds": "Het anker krabt",
  "anchorHelp.soundsText":
    "De sirene gaat als de boot de cirkel heeft verlaten. Reageert niemand, dan stopt hij na twee minuten, en hij gaat weer als de boot verder wegdrijft.",
  "anchorHelp.silence": "Geluid uit",
  "anchorHelp.silenceText":
    "De sirene stopt en de wacht gaat door: hij gaat weer als de boot verder wegdrijft. “Lichten” beëindigt de wacht.",
  "anchorHelp.quiet": "Geen posities",
  "anchorHelp.quietText":
    "Zonder posities weet niemand of het anker krabt. De afstand krijgt het merk “verouderd”, en na twee of drie minuten waarschuwt een belletje je. Dat wordt hooguit één keer herhaald.",
  "anchorHelp.gps-quiet": "Een GPS die stilstaat",
  "anchorHelp.gps-quietText":
    "Sommige apparaten houden lang één positie vast. Krabben zie je pas als die weer beweegt: de kaart zegt sinds wanneer hij vastzit.",
  "anchorHelp.boat-quiet": "Stille instrumenten",
  "anchorHelp.boat-quietText":
    "De GPS van de boot staat uit of is buiten bereik. Zet hem weer aan, of kies een andere positie om mee te waken.",
  "anchorHelp.stern-tight": "Hek aan kade",
  "anchorHelp.stern-tightText":
    "Tik twee punten op de kade aan: de kaart toont hoe de boot komt te liggen en waar het anker moet vallen. Vaar langzaam achteruit in, en een stem telt af tot het vallen.",
  "anchorHelp.stern-tied": "Afgemeerd",
  "anchorHelp.stern-tiedText":
    "Druk op Afgemeerd zodra de lijnen houden. De wacht slaat dan alarm als de boot zijn ligplaats verlaat: het anker of een lijn heeft het begeven.",
  "anchorHelp.remote": "Vanaf de wal",
  "anchorHelp.remoteText":
    "De apparaten van een bemanning delen één anker. Laat er een aan boord en neem een ander mee.",
};
