/*
 * Supplies the Finnish wording for Android notification settings, speech checks, the browser
 * anchor alarm and the instrument link. The table holds constant strings and runs no logic, so a
 * caller looks up a key and fills the {why} or {error} slot itself. Both imports are type-only and
 * vanish when compiled, so loading the Finnish text does not load the English module.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * "native.core.noStorage" and "native.core.storageFailed" start in lower case and have no full
 * stop because they are reasons written to follow the colon in "native.core.cannotRun". With a
 * reason of "se ei saanut tallennustilaansa auki ({error})", {error} goes into the reason and the
 * reason goes into {why}. Their "siinä" and "se" refer back to the browser, so the outer sentence
 * must keep naming it.
 */
export const fiNative: Translation<"fi", typeof native> = {
  "native.openSettings": "Avaa Android-asetukset",
  "native.fullScreenOff":
    "Puhelut ja hälytykset eivät voi sytyttää lukittua näyttöä: salli koko näytön ilmoitukset napauttamalla.",
  "native.quietCalls": "Anna miehistön puheluiden soida Älä häiritse -tilassa",
  "native.speech.browserCannotSpeak": "Tämä selain ei osaa puhua",
  "native.speech.browserNoVolume": "Tämä selain ei pysty lukemaan äänenvoimakkuutta",
  "native.speech.engineNotReady": "Tämän laitteen puhetoiminto ei ole valmis",
  "native.speech.mediaVolumeOff": "Median äänenvoimakkuus on nollassa",
  "native.speech.couldNotCheck": "Tämän laitteen puhetta ei voitu tarkistaa",
  "native.core.cannotRun": "Ankkurihälytys ei voi toimia tässä selaimessa: {why}",
  "native.core.noStorage": "siinä ei ole omaa tiedostotilaa (yksityinen selaus tai vanha selain)",
  "native.core.storageFailed": "se ei saanut tallennustilaansa auki ({error})",
  "native.core.otherTab":
    "Ankkurihälytys toimii toisessa Quillomarn-välilehdessäsi. Tämä välilehti näyttää vain kartan; sulje se toinen, niin tämä jatkaa",
  "native.core.silentTab":
    "Toisella Quillomarn-välilehdelläsi on ankkurihälytys, mutta se ei enää vastaa. Sulje se välilehti, niin tämä jatkaa",
  "native.core.keepInFront":
    "Pidä tämä välilehti edessä: piilossa oleva välilehti ei saa sijaintia, eikä kukaan valvo.",
  "native.core.bringTabBack":
    "Tuo tämä välilehti takaisin eteen: selain ei anna sijaintia piilossa olevalle välilehdelle.",
  "native.core.storageFull": "Tämän laitteen tallennustila on täynnä: uudelleenlataus lopettaa ankkurivahdin",
  "native.restartLocation":
    "Salli sijainti koko ajan, jotta ankkurihälytys valvoo myös sovelluksen päivityksen tai uudelleenkäynnistyksen jälkeen.",
  "native.allow": "Salli",
  "native.nmea.needsVessel": "käynnistyy, kun tämä laite on aluksessa",
  "native.nmea.plotterViaApp": "karttaplotteriin yhdistetään työpöytäsovelluksella",
  "native.nmea.exportLog": "Vie mittariloki",
};
