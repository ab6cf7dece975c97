/*
 * Italian words for what depends on the platform under the app: Android settings and permissions,
 * whether the device can speak, and why the anchor alarm cannot run or may stop in a browser.
 * Several lines tell the user what to do to keep the watch going, such as leaving the tab in front
 * or allowing location at all times.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * `noStorage` and `storageFailed` start in lower case and have no full stop because they read as
 * the {why} of `cannotRun`, after its colon. With an error "X" the whole becomes "… in questo
 * browser: non ha potuto aprire il suo archivio (X)". Keep that shape when rewording them.
 * `otherTab` and `silentTab` differ in one point: in the first the other tab is watching, in the
 * second it holds the alarm but no longer answers.
 */
export const itNative: Translation<"it", typeof native> = {
  "native.openSettings": "Apri le impostazioni di Android",
  "native.fullScreenOff":
    "Chiamate e allarmi non possono accendere lo schermo bloccato: tocca per consentire le notifiche a schermo intero.",
  "native.quietCalls": "Fai squillare le chiamate dell’equipaggio anche in modalità Non disturbare",
  "native.speech.browserCannotSpeak": "Questo browser non può parlare",
  "native.speech.browserNoVolume": "Questo browser non può leggere il volume",
  "native.speech.engineNotReady": "La sintesi vocale di questo dispositivo non è pronta",
  "native.speech.mediaVolumeOff": "Il volume dei contenuti multimediali è a zero",
  "native.speech.couldNotCheck": "Non è stato possibile verificare la voce di questo dispositivo",
  "native.core.cannotRun": "L’allarme dell’ancora non può funzionare in questo browser: {why}",
  "native.core.noStorage": "non ha un archivio file proprio (navigazione privata o browser vecchio)",
  "native.core.storageFailed": "non ha potuto aprire il suo archivio ({error})",
  "native.core.otherTab":
    "L’allarme dell’ancora è attivo nell’altra scheda di Quillomarn. Questa scheda mostra solo la carta; chiudi l’altra e subentra questa",
  "native.core.silentTab":
    "L’altra scheda di Quillomarn ha l’allarme dell’ancora e non risponde più. Chiudila e subentra questa",
  "native.core.keepInFront":
    "Tieni questa scheda in primo piano: una scheda nascosta non riceve la posizione, e nessuno sorveglia.",
  "native.core.bringTabBack":
    "Riporta questa scheda in primo piano: a una scheda nascosta il browser non dà la posizione.",
  "native.core.storageFull":
    "La memoria di questo dispositivo è piena: ricaricando la pagina la sorveglianza dell’ancora finisce",
  "native.restartLocation":
    "Perché l’allarme dell’ancora continui a sorvegliare dopo un aggiornamento o un riavvio, consenti sempre la posizione.",
  "native.allow": "Consenti",
  "native.nmea.needsVessel": "parte quando questo dispositivo è su un’imbarcazione",
  "native.nmea.plotterViaApp": "un plotter si collega con l’applicazione desktop",
  "native.nmea.exportLog": "Esporta il registro degli strumenti",
};
