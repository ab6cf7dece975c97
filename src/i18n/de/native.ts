/*
 * Gives German wording for what a device or browser allows or refuses: Android permissions, speech
 * output, the anchor alarm in a browser tab, and instrument connections. The entries are fixed
 * strings or patterns with names in braces, looked up by key; no code runs here beyond building
 * the table.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * cannotRun ends in {why}, and noStorage or storageFailed supplies the clause after its colon,
 * hence their lower-case start and lack of a full stop. Their "ihm" and "er" stand for the
 * browser, a masculine noun in German, so they depend on the wording of cannotRun. otherTab and
 * silentTab must stay distinct: in the first the other tab is running the alarm, in the second it
 * holds the alarm but no longer answers.
 */
export const deNative: Translation<"de", typeof native> = {
  "native.openSettings": "Android-Einstellungen öffnen",
  "native.fullScreenOff":
    "Anrufe und Alarme können den gesperrten Bildschirm nicht einschalten: Tippe, um Benachrichtigungen im Vollbild zu erlauben.",
  "native.quietCalls": "Crew-Anrufe auch bei „Nicht stören“ klingeln lassen",
  "native.speech.browserCannotSpeak": "Dieser Browser kann nicht sprechen",
  "native.speech.browserNoVolume": "Dieser Browser kann die Lautstärke nicht lesen",
  "native.speech.engineNotReady": "Die Sprachausgabe dieses Geräts ist nicht bereit",
  "native.speech.mediaVolumeOff": "Die Medienlautstärke ist aus",
  "native.speech.couldNotCheck": "Die Sprachausgabe dieses Geräts ließ sich nicht prüfen",
  "native.core.cannotRun": "Der Ankeralarm kann in diesem Browser nicht laufen: {why}",
  "native.core.noStorage": "ihm fehlt ein eigener Dateispeicher (privater Modus oder alter Browser)",
  "native.core.storageFailed": "er konnte seinen Speicher nicht öffnen ({error})",
  "native.core.otherTab":
    "Der Ankeralarm läuft in deinem anderen Quillomarn-Tab. Dieser Tab zeigt nur die Karte; schließe jenen, dann übernimmt dieser",
  "native.core.silentTab":
    "Dein anderer Quillomarn-Tab hat den Ankeralarm und antwortet nicht mehr. Schließe ihn, dann übernimmt dieser",
  "native.core.keepInFront": "Lass diesen Tab vorn: Ein verdeckter Tab bekommt keine Position, und niemand wacht.",
  "native.core.bringTabBack": "Hol diesen Tab wieder nach vorn: Einem verdeckten Tab gibt der Browser keine Position.",
  "native.core.storageFull": "Der Speicher dieses Geräts ist voll: Neu laden beendet die Ankerwache",
  "native.restartLocation":
    "Damit der Ankeralarm nach einem Update oder Neustart weiterwacht, erlaube den Standort immer.",
  "native.allow": "Erlauben",
  "native.nmea.needsVessel": "startet, sobald dieses Gerät auf einem Schiff ist",
  "native.nmea.plotterViaApp": "ein Plotter verbindet sich über die Desktop-Anwendung",
  "native.nmea.exportLog": "Instrumentenprotokoll exportieren",
};
