/*
 * Explains the anchor watch in Croatian, topic by topic, from setting the anchor and what the
 * alarm means to missing positions, stern-to mooring and leaving a device aboard. Every topic has
 * a title key and a body key that adds "Text", so a new or renamed topic needs both. The strings
 * are complete sentences or headings with nothing to fill in.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Quoted words such as „Baci”, „Drži” and „Vezani” tell the user what to press, so they have to
 * change together with the control labels. „Digni” ends the watch, whereas silencing leaves it
 * running and the siren can sound again if the boat moves farther off; the text must keep that
 * difference clear. The two-minute siren and the single repeat of the chime are stated in words,
 * not taken from a setting.
 */
export const hrAnchorHelp: Translation<"hr", typeof anchorHelp> = {
  "anchorHelp.set-start": "Odaberite mjesto",
  "anchorHelp.set-startText":
    "Priđite polako, pramcem u vjetar, i pritisnite „Sidro”. Karta kaže ima li mjesta za okretanje broda.",
  "anchorHelp.set-drop": "Baci",
  "anchorHelp.set-dropText": "Pritisnite „Baci” kad sidro ide dolje: tako se zna gdje je. Još se ništa ne nadzire.",
  "anchorHelp.set-set": "Krmom, zatim „Drži”",
  "anchorHelp.set-setText":
    "Ispustite lanac i vozite krmom dok sidro ne uhvati. „Drži” crta krug u kojem se brod smije okretati i počinje nadzor.",
  "anchorHelp.circle": "Unutar kruga",
  "anchorHelp.circleText": "Nadzor prati koliko je brod udaljen od svoga sidra. Dok je unutra, sve je tiho.",
  "anchorHelp.source": "Čiji GPS",
  "anchorHelp.sourceText":
    "Gdje je brod može javljati ovaj uređaj, brodski instrumenti ili uređaj posade. Odaberite pod „Položaj”.",
  "anchorHelp.sounds": "Sidro ne drži",
  "anchorHelp.soundsText":
    "Sirena se oglasi kad brod izađe iz kruga. Ako nitko ne reagira, utihne nakon dvije minute i oglasi se opet kad se brod još udalji.",
  "anchorHelp.silence": "Utišaj",
  "anchorHelp.silenceText":
    "Sirena staje, a nadzor se nastavlja: oglasi se opet kad se brod još udalji. „Digni” završava nadzor.",
  "anchorHelp.quiet": "Nema položaja",
  "anchorHelp.quietText":
    "Bez položaja nitko ne zna drži li sidro. Udaljenost je označena kao stara, a nakon dvije ili tri minute upozori vas zvono. Ponovi se najviše jednom.",
  "anchorHelp.gps-quiet": "GPS koji stoji",
  "anchorHelp.gps-quietText":
    "Neki uređaji dugo drže isti položaj. Da sidro ne drži vidi se tek kad se opet pomakne: karta kaže otkad stoji.",
  "anchorHelp.boat-quiet": "Instrumenti šute",
  "anchorHelp.boat-quietText":
    "GPS broda je isključen ili izvan dosega. Ponovno ga uključite ili odaberite drugi položaj za nadzor.",
  "anchorHelp.stern-tight": "Vez krmom uz rivu",
  "anchorHelp.stern-tightText":
    "Dodirnite dvije točke na rivi: karta pokazuje kako će brod ležati i gdje treba pasti sidro. Vozite polako krmom, a glas odbrojava do bacanja.",
  "anchorHelp.stern-tied": "Vezani",
  "anchorHelp.stern-tiedText":
    "Pritisnite „Vezani” kad konopi drže. Nadzor se otad oglasi kad brod napusti svoj vez: popustilo je sidro ili konop.",
  "anchorHelp.remote": "S kopna",
  "anchorHelp.remoteText":
    "Uređaji jedne posade dijele jedno sidro. Jedan ostavite na brodu, a drugi ponesite sa sobom.",
};
