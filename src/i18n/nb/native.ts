/*
 * Tells a Norwegian reader what the device or browser must allow before alarms, crew calls and
 * speech can work, and what to do when it does not. It also covers the case of two open tabs,
 * where one tab has the alarm and the other shows the chart.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * noStorage and storageFailed start in lower case and end without a full stop, so they can follow
 * the colon in cannotRun as its {why}; "den" then points back to the browser. otherTab and
 * silentTab differ in one fact: the other tab is running the alarm, or it holds the alarm but no
 * longer answers. In both cases closing that tab lets this one take over. keepInFront warns before
 * the tab is hidden, and bringTabBack asks for it once it has been.
 */
export const nbNative: Translation<"nb", typeof native> = {
  "native.openSettings": "Åpne Android-innstillinger",
  "native.fullScreenOff":
    "Samtaler og alarmer kan ikke tenne skjermen når den er låst: trykk for å tillate varsler i fullskjerm.",
  "native.quietCalls": "La mannskapssamtaler ringe under Ikke forstyrr",
  "native.speech.browserCannotSpeak": "Denne nettleseren kan ikke snakke",
  "native.speech.browserNoVolume": "Denne nettleseren kan ikke lese volumet",
  "native.speech.engineNotReady": "Talen på denne enheten er ikke klar",
  "native.speech.mediaVolumeOff": "Medievolumet er av",
  "native.speech.couldNotCheck": "Talen på denne enheten kunne ikke sjekkes",
  "native.core.cannotRun": "Ankeralarmen kan ikke kjøre i denne nettleseren: {why}",
  "native.core.noStorage": "den har ikke egen fillagring (privat nettlesing, eller en gammel nettleser)",
  "native.core.storageFailed": "den kunne ikke åpne lagringen sin ({error})",
  "native.core.otherTab":
    "Ankeralarmen kjører i den andre Quillomarn-fanen din. Denne fanen viser bare kartet; lukk den andre, så tar denne over",
  "native.core.silentTab":
    "Den andre Quillomarn-fanen din har ankeralarmen og svarer ikke lenger. Lukk den, så tar denne over",
  "native.core.keepInFront": "Hold denne fanen fremst: en skjult fane får ingen posisjon, og da holder ingen vakt.",
  "native.core.bringTabBack": "Hent frem denne fanen igjen: nettleseren gir en skjult fane ingen posisjon.",
  "native.core.storageFull": "Lagringen på denne enheten er full: lastes siden på nytt, avsluttes ankervakten",
  "native.restartLocation":
    "Tillat posisjon hele tiden, så ankeralarmen fortsetter å holde vakt etter en appoppdatering eller omstart.",
  "native.allow": "Tillat",
  "native.nmea.needsVessel": "starter når denne enheten er i et fartøy",
  "native.nmea.plotterViaApp": "en kartplotter kobles til via skrivebordsappen",
  "native.nmea.exportLog": "Eksporter instrumentlogg",
};
