/*
 * Holds the Polish texts about what the device or browser allows: Android permissions, speech, the
 * anchor alarm in a browser tab, and the instrument link. Some are whole sentences that ask for an
 * action, others are fragments meant to stand inside or beside another text. The tab messages
 * belong together, since they explain which tab keeps the watch and what the user must do to keep
 * it running.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * cannotRun ends in a colon and {why}, and noStorage and storageFailed are worded to follow it:
 * they start in lower case, have no full stop, and their verbs refer back to the browser. A
 * capital or a full stop there would break the joined sentence. {error} sits in brackets, so its
 * text needs no Polish ending.
 */
export const plNative: Translation<"pl", typeof native> = {
  "native.openSettings": "Otwórz ustawienia Androida",
  "native.fullScreenOff":
    "Połączenia i alarmy nie mogą podświetlić zablokowanego ekranu: dotknij, aby zezwolić na powiadomienia pełnoekranowe.",
  "native.quietCalls": "Pozwól połączeniom załogi dzwonić w trybie Nie przeszkadzać",
  "native.speech.browserCannotSpeak": "Ta przeglądarka nie umie mówić",
  "native.speech.browserNoVolume": "Ta przeglądarka nie może odczytać głośności",
  "native.speech.engineNotReady": "Mowa na tym urządzeniu nie jest gotowa",
  "native.speech.mediaVolumeOff": "Głośność multimediów jest wyłączona",
  "native.speech.couldNotCheck": "Nie udało się sprawdzić mowy na tym urządzeniu",
  "native.core.cannotRun": "Alarm kotwiczny nie może działać w tej przeglądarce: {why}",
  "native.core.noStorage": "nie ma ona własnej pamięci plików (tryb prywatny albo stara przeglądarka)",
  "native.core.storageFailed": "nie mogła otworzyć swojej pamięci ({error})",
  "native.core.otherTab":
    "Alarm kotwiczny działa w innej karcie Quillomarn. Ta karta pokazuje tylko mapę; zamknij tamtą, a ta przejmie alarm",
  "native.core.silentTab":
    "Alarm kotwiczny jest w innej karcie Quillomarn, która już nie odpowiada. Zamknij ją, a ta karta go przejmie",
  "native.core.keepInFront": "Trzymaj tę kartę na wierzchu: ukryta karta nie dostaje pozycji i nikt nie czuwa.",
  "native.core.bringTabBack": "Przywróć tę kartę na wierzch: przeglądarka nie daje pozycji ukrytej karcie.",
  "native.core.storageFull": "Pamięć tego urządzenia jest pełna: ponowne wczytanie zakończy nadzór kotwicy",
  "native.restartLocation":
    "Aby alarm kotwiczny czuwał także po aktualizacji aplikacji lub restarcie, zezwól na lokalizację przez cały czas.",
  "native.allow": "Zezwól",
  "native.nmea.needsVessel": "uruchomi się, gdy to urządzenie będzie na jednostce",
  "native.nmea.plotterViaApp": "ploter łączy się przez aplikację na komputer",
  "native.nmea.exportLog": "Eksportuj dziennik przyrządów",
};
