/*
 * Supplies the French wording for system permissions, speech checks, the anchor alarm when it runs
 * in a browser tab, and the instrument link. Messages about tabs separate the cases a user must
 * act on differently: another tab is running the alarm, another tab holds it but has stopped
 * answering, or this tab must be in front to receive positions. The lookup and the filling of
 * slots are left to the caller.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * The "noStorage" and "storageFailed" texts are lower-case clauses made to complete "cannotRun"
 * after its colon; their "il" stands for "ce navigateur", so a feminine noun there would break the
 * agreement. "keepInFront" asks the user to keep the tab visible, while "bringTabBack" asks for a
 * hidden tab to be shown again, so they are not interchangeable. The "needsVessel" text also
 * starts with a verb and needs its subject from the surrounding screen.
 */
export const frNative: Translation<"fr", typeof native> = {
  "native.openSettings": "Ouvrir les réglages Android",
  "native.fullScreenOff":
    "Les appels et alarmes ne peuvent pas allumer l’écran verrouillé : touchez pour autoriser les notifications en plein écran.",
  "native.quietCalls": "Laisser sonner les appels de l’équipage en mode Ne pas déranger",
  "native.speech.browserCannotSpeak": "Ce navigateur ne peut pas parler",
  "native.speech.browserNoVolume": "Ce navigateur ne peut pas lire le volume",
  "native.speech.engineNotReady": "La synthèse vocale de cet appareil n’est pas prête",
  "native.speech.mediaVolumeOff": "Le volume multimédia est coupé",
  "native.speech.couldNotCheck": "La voix de cet appareil n’a pas pu être vérifiée",
  "native.core.cannotRun": "L’alarme de mouillage ne peut pas tourner dans ce navigateur : {why}",
  "native.core.noStorage": "il n’a pas de stockage privé de fichiers (navigation privée, ou navigateur ancien)",
  "native.core.storageFailed": "il n’a pas pu ouvrir son stockage ({error})",
  "native.core.otherTab":
    "L’alarme de mouillage tourne dans votre autre onglet Quillomarn. Cet onglet ne montre que la carte ; fermez l’autre et celui-ci prend le relais",
  "native.core.silentTab":
    "Votre autre onglet Quillomarn a l’alarme de mouillage et ne répond plus. Fermez-le et celui-ci prend le relais",
  "native.core.keepInFront":
    "Gardez cet onglet au premier plan : un onglet caché ne reçoit pas de position, et personne ne veille.",
  "native.core.bringTabBack":
    "Remettez cet onglet au premier plan : le navigateur ne donne pas de position à un onglet caché.",
  "native.core.storageFull":
    "Le stockage de cet appareil est plein : recharger la page met fin à la surveillance du mouillage",
  "native.restartLocation":
    "Pour que l’alarme de mouillage continue de veiller après une mise à jour ou un redémarrage, autorisez la localisation en permanence.",
  "native.allow": "Autoriser",
  "native.nmea.needsVessel": "démarre dès que cet appareil est sur un bateau",
  "native.nmea.plotterViaApp": "un traceur se connecte avec l’application pour ordinateur",
  "native.nmea.exportLog": "Exporter le journal des instruments",
};
