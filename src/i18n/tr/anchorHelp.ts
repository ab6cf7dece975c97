/*
 * Turkish help for anchoring, in topics that go from choosing a place through dropping and setting
 * to the watch, its siren, lost or stuck positions, mooring stern to a quay and watching from
 * shore. A topic is a title and an explanation, whose key adds Text to the title's key. The
 * explanations build on one sequence: “Tuttu” draws the circle and starts the watch, leaving the
 * circle sounds the siren, and “Vira” ends it.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Button names in “ ” are followed by a noun that takes the case ending, as in “Funda” düğmesine,
 * so the quoted word stays exactly as on the button; keep that pattern when rewording. “Rıhtımda”
 * is both the title of stern-tied and the button it names, so the two change together. The siren's
 * two minutes, the two or three before the chime and its one repeat are written as words, and must
 * follow the watch's real timing.
 */
export const trAnchorHelp: Translation<"tr", typeof anchorHelp> = {
  "anchorHelp.set-start": "Yerinizi seçin",
  "anchorHelp.set-startText":
    "Pruva rüzgâra, yavaşça yaklaşın ve “Demir” düğmesine basın. Harita, salınacak yer olup olmadığını söyler.",
  "anchorHelp.set-drop": "Funda",
  "anchorHelp.set-dropText": "Demir inerken “Funda” düğmesine basın: yeri böyle bilinir. Henüz nöbet yok.",
  "anchorHelp.set-set": "Tornistan, sonra “Tuttu”",
  "anchorHelp.set-setText":
    "Kaloma verin ve demir tutana kadar tornistan yapın. “Tuttu” teknenin salınabileceği çemberi çizer ve nöbeti başlatır.",
  "anchorHelp.circle": "Çemberin içinde",
  "anchorHelp.circleText":
    "Nöbet, teknenin demirden ne kadar uzakta durduğunu izler. İçeride kaldığı sürece ses çıkmaz.",
  "anchorHelp.source": "Kimin GPS’i",
  "anchorHelp.sourceText":
    "Teknenin yerini bu cihaz, teknenin göstergeleri ya da mürettebatın bir cihazı bildirebilir. “Konum kaynağı” bölümünden seçin.",
  "anchorHelp.sounds": "Demir tarıyor",
  "anchorHelp.soundsText":
    "Tekne çemberden çıkınca siren çalar. Kimse yanıt vermezse iki dakika sonra susar, tekne daha da uzaklaşınca yeniden çalar.",
  "anchorHelp.silence": "Sustur",
  "anchorHelp.silenceText": "Siren susar, nöbet sürer: tekne daha da uzaklaşınca yeniden çalar. “Vira” nöbeti bitirir.",
  "anchorHelp.quiet": "Konum yok",
  "anchorHelp.quietText":
    "Konum olmadan demirin tarayıp taramadığını kimse bilemez. Uzaklık eski olarak işaretlenir, iki üç dakika sonra bir çan uyarır. En çok bir kez yinelenir.",
  "anchorHelp.gps-quiet": "Yerinde duran GPS",
  "anchorHelp.gps-quietText":
    "Bazı cihazlar uzun süre tek bir konumda takılır. Tarama ancak konum yeniden değişince görünür: harita ne zamandan beri takılı olduğunu yazar.",
  "anchorHelp.boat-quiet": "Susan göstergeler",
  "anchorHelp.boat-quietText":
    "Teknenin GPS’i kapalı ya da ulaşılamıyor. Yeniden açın ya da nöbet için başka bir konum seçin.",
  "anchorHelp.stern-tight": "Kıçtankara",
  "anchorHelp.stern-tightText":
    "Rıhtımda iki noktaya dokunun: harita teknenin nasıl duracağını ve demirin nereye düşmesi gerektiğini gösterir. Yavaş tornistanla yanaşın, bir ses fundaya kadar geri sayar.",
  "anchorHelp.stern-tied": "Rıhtımda",
  "anchorHelp.stern-tiedText":
    "Halatlar tutunca “Rıhtımda” düğmesine basın. Tekne yerinden ayrılırsa alarm çalar: demir ya da bir halat boşalmıştır.",
  "anchorHelp.remote": "Karadan",
  "anchorHelp.remoteText":
    "Mürettebatın cihazları tek bir demiri paylaşır. Birini teknede bırakın, ötekini yanınıza alın.",
};
