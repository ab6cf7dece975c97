/*
 * Turkish texts for what depends on the device or browser: Android permissions, speech, the
 * storage and tabs that the anchor alarm needs, and instrument data. The object is plain data,
 * typed by `Translation` against the English `native` texts.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * Placeholders such as `{why}` and `{error}` are names, not words, and stay untranslated. The
 * texts for `noStorage` and `storageFailed` begin in lower case and have no full stop, so they can
 * read on after the colon of `cannotRun`. `otherTab` and `silentTab` differ in whether the other
 * tab still answers; both ask the user to close it so that this one takes over.
 */
export const trNative: Translation<"tr", typeof native> = {
  "native.openSettings": "Android ayarlarını aç",
  "native.fullScreenOff":
    "Aramalar ve alarmlar kilitli ekranı aydınlatamıyor: tam ekran bildirimlere izin vermek için dokunun.",
  "native.quietCalls": "Mürettebat aramaları Rahatsız Etme modunda çalsın",
  "native.speech.browserCannotSpeak": "Bu tarayıcı konuşamaz",
  "native.speech.browserNoVolume": "Bu tarayıcı ses düzeyini okuyamaz",
  "native.speech.engineNotReady": "Bu cihazın konuşma motoru hazır değil",
  "native.speech.mediaVolumeOff": "Medya sesi kapalı",
  "native.speech.couldNotCheck": "Bu cihazın konuşması kontrol edilemedi",
  "native.core.cannotRun": "Demir alarmı bu tarayıcıda çalışamaz: {why}",
  "native.core.noStorage": "kendine ait dosya deposu yok (gizli gezinme ya da eski bir tarayıcı)",
  "native.core.storageFailed": "deposunu açamadı ({error})",
  "native.core.otherTab":
    "Demir alarmı diğer Quillomarn sekmenizde çalışıyor. Bu sekme yalnızca haritayı gösterir; o sekmeyi kapatın, bu devralır",
  "native.core.silentTab":
    "Demir alarmı diğer Quillomarn sekmenizde ve o sekme artık yanıt vermiyor. Onu kapatın, bu devralır",
  "native.core.keepInFront": "Bu sekmeyi önde tutun: gizli sekme konum almaz ve kimse nöbet tutmaz.",
  "native.core.bringTabBack": "Bu sekmeyi yeniden öne getirin: tarayıcı gizli sekmeye konum vermez.",
  "native.core.storageFull": "Bu cihazın deposu dolu: sayfa yenilenirse demir nöbeti biter",
  "native.restartLocation":
    "Demir alarmı uygulama güncellemesinden veya yeniden başlatmadan sonra da nöbet tutsun diye konuma her zaman izin verin.",
  "native.allow": "İzin ver",
  "native.nmea.needsVessel": "bu cihaz bir teknede olunca başlar",
  "native.nmea.plotterViaApp": "plotter masaüstü uygulamasıyla bağlanır",
  "native.nmea.exportLog": "Gösterge kaydını dışa aktar",
};
