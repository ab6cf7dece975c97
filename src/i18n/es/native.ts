/*
 * Spanish texts for what the device or browser allows: Android settings, speech, and the anchor
 * alarm running in a browser tab. One message is built from two parts: cannotRun ends in {why},
 * which noStorage or storageFailed fills, the latter carrying {error} inside its own brackets.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * The two reasons start in lower case and have no full stop because they continue the sentence
 * after the colon, with the browser as their unspoken subject: "…en este navegador: no tiene
 * almacenamiento privado de archivos…". otherTab and silentTab both end with this tab taking over
 * once the other is closed, but only silentTab says that the other has stopped answering.
 * keepInFront must keep "nadie vigila", since it tells the user that hiding the tab leaves the
 * boat unwatched.
 */
export const esNative: Translation<"es", typeof native> = {
  "native.openSettings": "Abrir ajustes de Android",
  "native.fullScreenOff":
    "Las llamadas y alarmas no pueden encender la pantalla bloqueada: toca para permitir notificaciones a pantalla completa.",
  "native.quietCalls": "Dejar que las llamadas de la tripulación suenen en No molestar",
  "native.speech.browserCannotSpeak": "Este navegador no puede hablar",
  "native.speech.browserNoVolume": "Este navegador no puede leer el volumen",
  "native.speech.engineNotReady": "La voz de este dispositivo no está lista",
  "native.speech.mediaVolumeOff": "El volumen multimedia está apagado",
  "native.speech.couldNotCheck": "No se pudo comprobar la voz de este dispositivo",
  "native.core.cannotRun": "La alarma del ancla no puede funcionar en este navegador: {why}",
  "native.core.noStorage": "no tiene almacenamiento privado de archivos (navegación privada o navegador antiguo)",
  "native.core.storageFailed": "no pudo abrir su almacenamiento ({error})",
  "native.core.otherTab":
    "La alarma del ancla funciona en tu otra pestaña de Quillomarn. Esta solo muestra la carta; cierra la otra y esta toma el relevo",
  "native.core.silentTab":
    "Tu otra pestaña de Quillomarn tiene la alarma del ancla y ya no responde. Ciérrala y esta toma el relevo",
  "native.core.keepInFront": "Mantén esta pestaña delante: una pestaña oculta no recibe posición, y nadie vigila.",
  "native.core.bringTabBack": "Vuelve a poner esta pestaña delante: el navegador no da posición a una pestaña oculta.",
  "native.core.storageFull":
    "El almacenamiento de este dispositivo está lleno: recargar la página termina la vigilancia del ancla",
  "native.restartLocation":
    "Para que la alarma del ancla siga vigilando tras una actualización o un reinicio, permite la ubicación todo el tiempo.",
  "native.allow": "Permitir",
  "native.nmea.needsVessel": "empieza cuando este dispositivo esté en un barco",
  "native.nmea.plotterViaApp": "un plotter se conecta con la aplicación de escritorio",
  "native.nmea.exportLog": "Exportar registro de instrumentos",
};
