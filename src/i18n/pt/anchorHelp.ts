/*
 * Portuguese help for anchoring, told as short topics in the order a skipper meets them: choosing
 * a place, dropping, setting, then the watch and its siren, missing or frozen positions, mooring
 * stern to a quay, and watching from ashore. A topic is a pair of messages, a title under its key
 * and an explanation under the same key with Text added. The explanations lean on each other: the
 * circle drawn on setting is the one whose crossing sounds the siren.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Words in «» such as «Fundear», «Largar», «Fixar» and «Içar» name controls the reader has to
 * find, so they must stay the same as the labels on those controls. Some behaviour is written out
 * as prose: the siren stops after two minutes, the chime for missing positions comes after two or
 * three and repeats at most once. If that timing changes, these sentences have to change with it,
 * because no placeholder carries the numbers.
 */
export const ptAnchorHelp: Translation<"pt", typeof anchorHelp> = {
  "anchorHelp.set-start": "Escolha o seu sítio",
  "anchorHelp.set-startText":
    "Aproxime-se devagar, proa ao vento, e prima «Fundear». A carta diz se há espaço para bornear.",
  "anchorHelp.set-drop": "Largar",
  "anchorHelp.set-dropText":
    "Prima «Largar» quando a âncora descer: assim sabe-se onde ela está. Ainda nada é vigiado.",
  "anchorHelp.set-set": "Dê à ré, depois «Fixar»",
  "anchorHelp.set-setText":
    "Arrie a corrente e dê à ré até a âncora unhar. «Fixar» traça o círculo em que o barco pode bornear e começa a vigilância.",
  "anchorHelp.circle": "Dentro do círculo",
  "anchorHelp.circleText":
    "A vigilância segue a distância do barco à sua âncora. Enquanto ele ficar dentro, está em silêncio.",
  "anchorHelp.source": "De quem é o GPS",
  "anchorHelp.sourceText":
    "Este dispositivo, os instrumentos do barco ou um dispositivo da tripulação podem dizer onde está o barco. Escolha-o em «Posição de».",
  "anchorHelp.sounds": "A âncora garra",
  "anchorHelp.soundsText":
    "A sirene toca quando o barco saiu do círculo. Se ninguém responder, cala-se ao fim de dois minutos e volta a tocar quando o barco se afastar mais.",
  "anchorHelp.silence": "Silenciar",
  "anchorHelp.silenceText":
    "A sirene cala-se e a vigilância continua: volta a tocar quando o barco se afastar mais. «Içar» termina a vigilância.",
  "anchorHelp.quiet": "Sem posições",
  "anchorHelp.quietText":
    "Sem posições ninguém pode dizer se a âncora garra. A distância é marcada como desatualizada, e uma campainha avisa-o ao fim de dois ou três minutos. Repete-se uma vez no máximo.",
  "anchorHelp.gps-quiet": "Um GPS parado",
  "anchorHelp.gps-quietText":
    "Alguns dispositivos mantêm a mesma posição durante muito tempo. Se a âncora garrar, só se vê quando a posição voltar a mover-se: a carta diz desde quando está bloqueada.",
  "anchorHelp.boat-quiet": "Instrumentos calados",
  "anchorHelp.boat-quietText":
    "O GPS do barco está desligado ou fora de alcance. Ligue-o de novo, ou escolha outra posição para a vigilância.",
  "anchorHelp.stern-tight": "Popa ao cais",
  "anchorHelp.stern-tightText":
    "Toque em dois pontos do cais: a carta mostra como o barco vai ficar e onde a âncora deve cair. Entre à ré devagar, e uma voz faz a contagem até largar.",
  "anchorHelp.stern-tied": "Amarrado",
  "anchorHelp.stern-tiedText":
    "Prima «Amarrado» quando os cabos aguentarem. A vigilância toca então se o barco deixar o seu lugar: a âncora ou um cabo cedeu.",
  "anchorHelp.remote": "A partir de terra",
  "anchorHelp.remoteText":
    "Os dispositivos de uma tripulação partilham a mesma âncora. Deixe um a bordo e leve outro consigo.",
};
