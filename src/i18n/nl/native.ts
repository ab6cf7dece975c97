/*
 * Tells a Dutch reader why alarms, crew calls, speech or instrument links are held back on this
 * device, and often which step puts that right. Some texts are complete sentences, while others
 * are fragments without a capital or full stop that need a sentence or label around them.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * storageFull is a warning against reloading: with storage full, a reload ends the anchor watch.
 * keepInFront and bringTabBack both give the reason that a hidden tab gets no position, without
 * which the request would seem arbitrary. With noStorage as {why}, cannotRun runs on after its
 * colon as "hij heeft geen eigen bestandsopslag", where "hij" is the browser. "Niet storen" is the
 * phone's own Dutch name for that mode, so a freer wording would be harder to find in the
 * settings.
 */
export const nlNative: Translation<"nl", typeof native> = {
  "native.openSettings": "Android-instellingen openen",
  "native.fullScreenOff":
    "Gesprekken en alarmen kunnen het vergrendelde scherm niet aanzetten: tik om meldingen op volledig scherm toe te staan.",
  "native.quietCalls": "Bemanningsgesprekken laten overgaan tijdens Niet storen",
  "native.speech.browserCannotSpeak": "Deze browser kan niet spreken",
  "native.speech.browserNoVolume": "Deze browser kan het volume niet lezen",
  "native.speech.engineNotReady": "De spraak van dit apparaat is nog niet klaar",
  "native.speech.mediaVolumeOff": "Het mediavolume staat uit",
  "native.speech.couldNotCheck": "De spraak van dit apparaat kon niet worden gecontroleerd",
  "native.core.cannotRun": "Het ankeralarm kan in deze browser niet draaien: {why}",
  "native.core.noStorage": "hij heeft geen eigen bestandsopslag (privévenster of een oude browser)",
  "native.core.storageFailed": "hij kon zijn opslag niet openen ({error})",
  "native.core.otherTab":
    "Het ankeralarm draait in je andere Quillomarn-tabblad. Dit tabblad toont alleen de kaart; sluit dat tabblad en dit neemt het over",
  "native.core.silentTab":
    "Je andere Quillomarn-tabblad heeft het ankeralarm en antwoordt niet meer. Sluit dat tabblad en dit neemt het over",
  "native.core.keepInFront":
    "Houd dit tabblad vooraan: een verborgen tabblad krijgt geen positie, en dan waakt er niemand.",
  "native.core.bringTabBack": "Haal dit tabblad weer naar voren: de browser geeft een verborgen tabblad geen positie.",
  "native.core.storageFull": "De opslag van dit apparaat is vol: opnieuw laden beëindigt de ankerwacht",
  "native.restartLocation":
    "Sta locatie altijd toe, zodat het ankeralarm blijft waken na een app-update of een herstart.",
  "native.allow": "Toestaan",
  "native.nmea.needsVessel": "start zodra dit apparaat bij een schip aan boord is",
  "native.nmea.plotterViaApp": "een plotter verbind je via de desktop-app",
  "native.nmea.exportLog": "Instrumentenlog exporteren",
};
