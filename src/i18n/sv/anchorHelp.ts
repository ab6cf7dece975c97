/*
 * Swedish help for anchoring, in short topics that follow the work: choosing a spot, dropping,
 * backing in, the guarded circle and its siren, positions that stop or freeze, mooring stern to a
 * quay, and checking from land. A topic has a title and, under the same key with Text added, its
 * explanation. Later topics assume earlier ones: silencing and leaving the circle make sense only
 * once setting has drawn the circle and started the watch.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Control names appear in two ways, as plain capitalised words (Ankare, Fäll, Förtöjd) and between
 * ” marks (”Sitter”, ”Lätta”); either way they must match the labels the user sees. Swedish uses ”
 * on both sides, and that character does not end the string as a straight quote would. The two
 * minutes of siren, the two or three minutes before the chime and its single repeat are plain
 * words, to be kept in step with the watch by hand.
 */
export const svAnchorHelp: Translation<"sv", typeof anchorHelp> = {
  "anchorHelp.set-start": "Välj din plats",
  "anchorHelp.set-startText":
    "Gå sakta fram till den, fören mot vinden, och tryck på Ankare. Sjökortet säger om det finns plats att svaja.",
  "anchorHelp.set-drop": "Fäll",
  "anchorHelp.set-dropText": "Tryck på Fäll när ankaret går ner: det sparar platsen. Inget vaktas än.",
  "anchorHelp.set-set": "Backa fast, sedan Sitter",
  "anchorHelp.set-setText":
    "Släpp ut kättingen och backa tills ankaret håller. ”Sitter” ritar cirkeln som båten får svaja i och startar vakten.",
  "anchorHelp.circle": "Inom cirkeln",
  "anchorHelp.circleText":
    "Vakten följer hur långt båten ligger från ankaret. Så länge den är inom cirkeln är det tyst.",
  "anchorHelp.source": "Vems GPS det är",
  "anchorHelp.sourceText":
    "Den här enheten, båtens instrument eller en besättningsenhet kan säga var båten är. Välj det vid ”Position från”.",
  "anchorHelp.sounds": "Ankaret släpar",
  "anchorHelp.soundsText":
    "Sirenen ljuder när båten har lämnat cirkeln. Om ingen svarar tystnar den efter två minuter, och ljuder igen när båten driver längre ut.",
  "anchorHelp.silence": "Tysta",
  "anchorHelp.silenceText":
    "Sirenen tystnar och vakten fortsätter: den ljuder igen när båten driver längre ut. ”Lätta” avslutar vakten.",
  "anchorHelp.quiet": "Inga positioner",
  "anchorHelp.quietText":
    "Utan positioner kan ingen veta om ankaret släpar. Avståndet märks som gammalt, och ett klockspel varnar dig efter två eller tre minuter. Det upprepas högst en gång.",
  "anchorHelp.gps-quiet": "En GPS som står stilla",
  "anchorHelp.gps-quietText":
    "Vissa enheter håller fast en position länge. Att ankaret släpar syns först när den rör sig igen: sjökortet säger sedan när den har fastnat.",
  "anchorHelp.boat-quiet": "Tysta instrument",
  "anchorHelp.boat-quietText":
    "Båtens GPS är avstängd eller utom räckhåll. Slå på den igen, eller välj en annan position att vakta efter.",
  "anchorHelp.stern-tight": "Akter mot kaj",
  "anchorHelp.stern-tightText":
    "Tryck på två punkter på kajen: sjökortet visar hur båten kommer att ligga och var ankaret ska falla. Backa in sakta, så räknar en röst ner till fällningen.",
  "anchorHelp.stern-tied": "Förtöjd",
  "anchorHelp.stern-tiedText":
    "Tryck på Förtöjd när linorna håller. Vakten ljuder sedan om båten lämnar sin kajplats: ankaret eller en lina har gett efter.",
  "anchorHelp.remote": "Från land",
  "anchorHelp.remoteText": "En besättnings enheter delar ett ankare. Lämna en ombord och ta med en annan.",
};
