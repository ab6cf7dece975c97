/*
 * Holds the Swedish texts for what the phone or browser permits: lock-screen alarms, crew calls,
 * speech, the anchor alarm in a browser tab, location and the instrument link. Most of the tab
 * messages pair a fact with its remedy, for example that a hidden tab gets no position, so this
 * one has to be kept in front. storageFull is a warning instead: reloading the page would end the
 * watch.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * The reasons that can follow cannotRun as {why} begin with "den", which points back to
 * "webbläsaren" in that sentence. If the noun there changes gender, both reasons must change too.
 * They stay in lower case without a full stop because they continue after a colon. needsVessel and
 * plotterViaApp are fragments in the same style.
 */
export const svNative: Translation<"sv", typeof native> = {
  "native.openSettings": "Öppna Android-inställningar",
  "native.fullScreenOff":
    "Samtal och larm kan inte tända skärmen när den är låst: tryck för att tillåta notiser i helskärm.",
  "native.quietCalls": "Låt besättningssamtal ringa under Stör ej",
  "native.speech.browserCannotSpeak": "Den här webbläsaren kan inte tala",
  "native.speech.browserNoVolume": "Den här webbläsaren kan inte läsa volymen",
  "native.speech.engineNotReady": "Den här enhetens tal är inte klart",
  "native.speech.mediaVolumeOff": "Medievolymen är av",
  "native.speech.couldNotCheck": "Den här enhetens tal kunde inte kontrolleras",
  "native.core.cannotRun": "Ankarlarmet kan inte köras i den här webbläsaren: {why}",
  "native.core.noStorage": "den har ingen egen fillagring (privat surfning, eller en gammal webbläsare)",
  "native.core.storageFailed": "den kunde inte öppna sin lagring ({error})",
  "native.core.otherTab":
    "Ankarlarmet körs i din andra Quillomarn-flik. Den här fliken visar bara sjökortet; stäng den andra så tar den här över",
  "native.core.silentTab":
    "Din andra Quillomarn-flik har ankarlarmet och svarar inte längre. Stäng den så tar den här över",
  "native.core.keepInFront": "Håll den här fliken främst: en dold flik får ingen position, och då vaktar ingen.",
  "native.core.bringTabBack": "Ta fram den här fliken igen: webbläsaren ger en dold flik ingen position.",
  "native.core.storageFull": "Den här enhetens lagring är full: en omladdning avslutar ankarvakten",
  "native.restartLocation":
    "Tillåt plats hela tiden, så att ankarlarmet fortsätter att vakta efter en appuppdatering eller omstart.",
  "native.allow": "Tillåt",
  "native.nmea.needsVessel": "startar när den här enheten är på ett fartyg",
  "native.nmea.plotterViaApp": "en plotter ansluts via skrivbordsappen",
  "native.nmea.exportLog": "Exportera instrumentlogg",
};
