/*
 * Supplies the Croatian wording for Android settings, speech checks, the anchor alarm in a browser
 * tab and the instrument link. Most entries are ready to show; "cannotRun" and "storageFailed"
 * carry slots that the caller must replace before display.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * The storage reasons have no subject of their own: "nema" and the masculine "nije mogao" agree
 * with "pregledniku" in "cannotRun", which they complete after the colon. Replacing that noun with
 * one of another gender would mean rewording them. "otherTab" describes an alarm that is still
 * running elsewhere, while "silentTab" is for a tab that holds the alarm but no longer answers; in
 * both, closing the other tab lets this one take over.
 */
export const hrNative: Translation<"hr", typeof native> = {
  "native.openSettings": "Otvori postavke Androida",
  "native.fullScreenOff":
    "Pozivi i alarmi ne mogu upaliti zaključan zaslon: dodirnite da dopustite obavijesti preko cijelog zaslona.",
  "native.quietCalls": "Neka pozivi posade zvone i uz „Ne uznemiravaj”",
  "native.speech.browserCannotSpeak": "Ovaj preglednik ne može govoriti",
  "native.speech.browserNoVolume": "Ovaj preglednik ne može očitati glasnoću",
  "native.speech.engineNotReady": "Govor ovog uređaja nije spreman",
  "native.speech.mediaVolumeOff": "Glasnoća medija je isključena",
  "native.speech.couldNotCheck": "Govor ovog uređaja nije se mogao provjeriti",
  "native.core.cannotRun": "Alarm sidra ne može raditi u ovom pregledniku: {why}",
  "native.core.noStorage": "nema vlastitu pohranu datoteka (privatno pregledavanje ili stari preglednik)",
  "native.core.storageFailed": "nije mogao otvoriti svoju pohranu ({error})",
  "native.core.otherTab":
    "Alarm sidra radi u drugoj Quillomarn kartici. Ova prikazuje samo kartu; zatvorite onu i ova preuzima",
  "native.core.silentTab": "Druga Quillomarn kartica ima alarm sidra i više ne odgovara. Zatvorite je i ova preuzima",
  "native.core.keepInFront": "Držite ovu karticu sprijeda: skrivena kartica ne dobiva položaj i nitko ne nadzire.",
  "native.core.bringTabBack": "Vratite ovu karticu naprijed: skrivenoj kartici preglednik ne daje položaj.",
  "native.core.storageFull": "Pohrana ovog uređaja je puna: ponovno učitavanje završava nadzor sidra",
  "native.restartLocation":
    "Da alarm sidra nadzire i nakon ažuriranja ili ponovnog pokretanja, dopustite lokaciju stalno.",
  "native.allow": "Dopusti",
  "native.nmea.needsVessel": "pokreće se čim je ovaj uređaj na plovilu",
  "native.nmea.plotterViaApp": "ploter se povezuje preko aplikacije za računalo",
  "native.nmea.exportLog": "Izvezi zapis instrumenata",
};
