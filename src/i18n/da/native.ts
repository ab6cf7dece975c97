/*
 * Gives Danish wording for what a device or browser refuses or needs: settings prompts, speech
 * checks, reasons the anchor alarm cannot run in a tab, and instrument links. It is plain data,
 * looked up by key. Both imports are type-only, so the English table shapes this one during type
 * checking and is not loaded along with it.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * noStorage and storageFailed start in lower case and have no full stop because they complete
 * cannotRun after its colon, in place of {why}. Their "den" refers back to "browser", so another
 * noun there may need another pronoun. Names in braces are matched as text and must stay
 * untranslated.
 */
export const daNative: Translation<"da", typeof native> = {
  "native.openSettings": "Åbn Android-indstillinger",
  "native.fullScreenOff":
    "Opkald og alarmer kan ikke tænde skærmen, når den er låst: tryk for at tillade notifikationer i fuld skærm.",
  "native.quietCalls": "Lad besætningsopkald ringe under Forstyr ikke",
  "native.speech.browserCannotSpeak": "Denne browser kan ikke tale",
  "native.speech.browserNoVolume": "Denne browser kan ikke læse lydstyrken",
  "native.speech.engineNotReady": "Denne enheds tale er ikke klar",
  "native.speech.mediaVolumeOff": "Medielydstyrken er slået fra",
  "native.speech.couldNotCheck": "Denne enheds tale kunne ikke tjekkes",
  "native.core.cannotRun": "Ankeralarmen kan ikke køre i denne browser: {why}",
  "native.core.noStorage": "den har ikke sit eget fillager (privat browsing eller en gammel browser)",
  "native.core.storageFailed": "den kunne ikke åbne sit lager ({error})",
  "native.core.otherTab":
    "Ankeralarmen kører i din anden Quillomarn-fane. Denne fane viser kun kortet; luk den anden, så overtager denne",
  "native.core.silentTab":
    "Din anden Quillomarn-fane har ankeralarmen og svarer ikke længere. Luk den, så overtager denne",
  "native.core.keepInFront": "Hold denne fane forrest: en skjult fane får ingen position, og så holder ingen vagt.",
  "native.core.bringTabBack": "Hent denne fane frem igen: browseren giver en skjult fane ingen position.",
  "native.core.storageFull": "Denne enheds lager er fuldt: genindlæses siden, slutter ankervagten",
  "native.restartLocation":
    "Tillad placering hele tiden, så ankeralarmen bliver ved med at holde vagt efter en appopdatering eller genstart.",
  "native.allow": "Tillad",
  "native.nmea.needsVessel": "starter, når denne enhed er på et fartøj",
  "native.nmea.plotterViaApp": "en plotter forbindes via desktop-appen",
  "native.nmea.exportLog": "Eksportér instrumentlog",
};
