/*
 * Holds the Danish help texts for anchoring, from choosing a spot and setting the anchor to the
 * alarm, lost positions, mooring stern to a quay and watching from ashore. The entries come in
 * pairs: a key holds the heading, and the same key ending in "Text" holds its explanation. Both
 * imports are types only, so the English table is used to check this one and is not loaded by it.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * A key that is missing here, or that the English table does not have, fails the type check, but
 * the meaning of a text is not checked. Several texts name a control to press, such as Kast,
 * Sidder or Fortøjet, and must keep the wording of its label. Others state how the watch behaves,
 * such as a siren that falls silent after two minutes and a chime that repeats at most once, so
 * they have to change together with that behaviour.
 */
export const daAnchorHelp: Translation<"da", typeof anchorHelp> = {
  "anchorHelp.set-start": "Vælg din plads",
  "anchorHelp.set-startText":
    "Sejl langsomt hen til den med stævnen mod vinden, og tryk på Anker. Kortet siger, om der er plads til at svaje.",
  "anchorHelp.set-drop": "Kast",
  "anchorHelp.set-dropText": "Tryk på Kast, når ankeret går ned: det gemmer stedet. Intet overvåges endnu.",
  "anchorHelp.set-set": "Bak fast, så Sidder",
  "anchorHelp.set-setText":
    "Stik kæden ud, og bak, til ankeret holder. »Sidder« tegner den cirkel, båden må svaje i, og starter vagten.",
  "anchorHelp.circle": "Inden for cirklen",
  "anchorHelp.circleText":
    "Vagten følger, hvor langt båden ligger fra ankeret. Så længe den bliver inden for cirklen, er der stille.",
  "anchorHelp.source": "Hvis GPS det er",
  "anchorHelp.sourceText":
    "Denne enhed, bådens instrumenter eller en besætningsenhed kan sige, hvor båden er. Vælg det ved »Position fra«.",
  "anchorHelp.sounds": "Ankeret slæber",
  "anchorHelp.soundsText":
    "Sirenen lyder, når båden har forladt cirklen. Svarer ingen, tier den efter to minutter og lyder igen, når båden driver længere ud.",
  "anchorHelp.silence": "Stop lyd",
  "anchorHelp.silenceText":
    "Sirenen tier, og vagten fortsætter: den lyder igen, når båden driver længere ud. »Let anker« afslutter vagten.",
  "anchorHelp.quiet": "Ingen positioner",
  "anchorHelp.quietText":
    "Uden positioner kan ingen vide, om ankeret slæber. Afstanden mærkes som forældet, og et klokkespil advarer dig efter to eller tre minutter. Det gentages højst én gang.",
  "anchorHelp.gps-quiet": "En GPS, der står stille",
  "anchorHelp.gps-quietText":
    "Nogle enheder holder fast i én position længe. At ankeret slæber, ses først, når den flytter sig igen: kortet siger, hvornår den satte sig fast.",
  "anchorHelp.boat-quiet": "Tavse instrumenter",
  "anchorHelp.boat-quietText":
    "Bådens GPS er slukket eller uden for rækkevidde. Tænd den igen, eller vælg en anden position at holde vagt efter.",
  "anchorHelp.stern-tight": "Hæk mod kaj",
  "anchorHelp.stern-tightText":
    "Tryk på to punkter på kajen: kortet viser, hvordan båden kommer til at ligge, og hvor ankeret skal falde. Bak langsomt ind, så tæller en stemme ned til kastet.",
  "anchorHelp.stern-tied": "Fortøjet",
  "anchorHelp.stern-tiedText":
    "Tryk på Fortøjet, når linerne holder. Så lyder vagten, hvis båden forlader sin plads: ankeret eller en line har givet efter.",
  "anchorHelp.remote": "Fra land",
  "anchorHelp.remoteText": "En besætnings enheder deler ét anker. Lad en blive om bord, og tag en anden med.",
};
