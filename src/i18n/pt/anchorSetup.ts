/*
 * Portuguese texts for telling the app where the anchor lies, by several routes: marks taken
 * around the swing, the device's own GPS, a bearing and distance, a point on the chart, or the
 * moment of the drop found again afterwards. Along each route some messages say why a position
 * cannot be used and what to do instead, such as waiting for a better fix. Others ask for
 * confirmation when the boat seems too far from the chosen point. The last group describes the
 * drop in time and distance, so that the user can pick the right moment.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * Whether a unit belongs to the text or to the value differs by placeholder. {sec} and {min} are
 * bare numbers, since "s" and "min" follow them, and {arc} and {scope} get their "°" and ":1"
 * here. {dist}, {radius}, {accuracy} and {bearing} have nothing after them, so their values must
 * bring the unit. spanSeconds and spanMinutes are shaped to fill {span}: 40 seconds gives "40 s",
 * which reads well in "40 s antes de tocar em «Largar»". The 3 in marksNeed3 and the 0 to 359° in
 * enterBearing are fixed text and must follow the checks they describe.
 */
export const ptAnchorSetup: Translation<"pt", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Âncora encontrada: «Pôr âncora» coloca-a na carta",
  "anchorSetup.marksNoAccuracy": "Um ponto não tem precisão GPS — anule-o e marque de novo.",
  "anchorSetup.marksNeed3": "São precisos pelo menos 3 pontos, o mais espalhados possível pelo borneio.",
  "anchorSetup.marksUncertain":
    "A âncora só se conhece a ±{uncertainty}, e o máximo é ±{limit}. Os seus pontos cobrem {arc}° do borneio: marque mais pontos, mais à volta.",
  "anchorSetup.marksLine": "Os pontos estão em linha. Marque de novo quando o barco estiver para outro lado.",
  "anchorSetup.marksSmall":
    "Os pontos ficam só a {radius} do seu centro, e esta posição é tomada a {fromBow} da proa. Deixe primeiro o barco descair.",
  "anchorSetup.ownNoFix": "Este dispositivo ainda não tem posição GPS — não é possível pôr a âncora a partir daqui.",
  "anchorSetup.ownFixOld": "A posição GPS deste dispositivo tem {sec} s — espere por uma atual.",
  "anchorSetup.tooCoarse":
    "Esta posição pode ter um erro de {accuracy}: é demasiado para pôr a âncora. Espere por uma melhor, ou ponha-a na carta.",
  "anchorSetup.ownGpsHeldWait":
    "O GPS deste dispositivo repete uma posição em vez de a medir — espere até que se mova.",
  "anchorSetup.noPositionFrom": "Sem posição de {source}",
  "anchorSetup.previousLost": "Não foi possível recuperar a âncora anterior. Fixe uma nova.",
  "anchorSetup.previousTooFar": "O barco está demasiado longe da âncora anterior para a recuperar. Fixe uma nova.",
  "anchorSetup.watchRefused": "A vigilância da âncora não aceitou esta âncora.",
  "anchorSetup.titleDropTiming": "Momento de largar",
  "anchorSetup.chainOutsideAsk":
    "O barco está a {dist} da âncora, fora de um círculo de {radius}: o alarme de garrar toca se continuar fora.",
  "anchorSetup.draggedCapped":
    "Mais longe do que alcançam os seus {rode} de linha de fundeio: provavelmente garrou ~{dragged} ao fixar a âncora",
  "anchorSetup.dragged": "Provavelmente garrou ~{dragged} ao fixar a âncora",
  "anchorSetup.scopeBelowMin": "Corrente/fundo ~{scope}:1, abaixo do {min}:1 que deseja",
  "anchorSetup.bearingSource": "{bearing} · {dist} desde {source}",
  "anchorSetup.marksCentre": "Centro dos seus {count} pontos",
  "anchorSetup.farOwnHeld":
    "O GPS deste dispositivo repete uma posição em vez de a medir, por isso a distância ao seu barco é desconhecida. Fixar a âncora aqui mesmo assim?",
  "anchorSetup.farNoFix":
    "Ainda sem posição GPS, por isso a distância ao seu barco é desconhecida. Fixar a âncora aqui mesmo assim?",
  "anchorSetup.farOutside":
    "O seu barco está a {dist} deste ponto, fora do círculo de {radius}. O alarme tocará dentro de segundos. Fixá-la mesmo assim?",
  "anchorSetup.farBeyondRode":
    "O seu barco está a {dist} deste ponto, mais longe do que alcançam os seus {rode} de linha de fundeio. A sua âncora está mesmo aqui?",
  "anchorSetup.warnOutside": "O seu barco está fora deste círculo — o alarme tocaria",
  "anchorSetup.warnBeyondRode": "Mais longe do seu barco do que alcançam os seus {rode} de linha de fundeio",
  "anchorSetup.enterBearing": "Introduza a marcação da âncora, de 0 a 359°.",
  "anchorSetup.enterDistance": "Introduza a distância à âncora.",
  "anchorSetup.variationExpired":
    "A declinação magnética não é conhecida para a data de hoje — introduza uma marcação verdadeira.",
  "anchorSetup.variationPole":
    "Demasiado perto de um polo magnético para uma marcação de bússola — introduza uma marcação verdadeira.",
  "anchorSetup.ownNoAccuracy": "A posição GPS deste dispositivo não tem precisão utilizável — espere por uma melhor.",
  "anchorSetup.sourceNoAccuracy": "{source} não indica a precisão — não é possível pôr a âncora a partir dela",
  "anchorSetup.dropTapMark": "Toque em «Largar»",
  "anchorSetup.dropMark": "Largar",
  "anchorSetup.dropStartAsk": "Quando começou a âncora a descer?",
  "anchorSetup.noFixHere": "Sem posição GPS aqui",
  "anchorSetup.noFixAtLanding": "Sem posição GPS ao tocar no fundo",
  "anchorSetup.anchorInUse": "A âncora em uso",
  "anchorSetup.anchorMoves": "A âncora move-se {moved} · círculo {radius}",
  "anchorSetup.atDropTap": "Ao tocar em «Largar»",
  "anchorSetup.beforeDropTap": "{span} antes de tocar em «Largar»",
  "anchorSetup.afterDropTap": "{span} depois de tocar em «Largar»",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Profundidade desconhecida; sem tempo de descida",
  "anchorSetup.payOutUnknown": "Velocidade de saída da corrente desconhecida; sem tempo de descida",
  "anchorSetup.landsAfterDrop": "Chega ao fundo ~{sec} s depois de largar",
  "anchorSetup.landsAfterDropTrackEnds": "Chega ao fundo ~{sec} s depois de largar · o trajeto acaba antes",
  "anchorSetup.anchorMoved": "Âncora movida {moved}",
  "anchorSetup.next": "Seguinte",
  "anchorSetup.placeOnChartInstead": "Antes pô-la na carta",
  "anchorSetup.backedDownAsk": "Quando acabou de dar à ré?",
  "anchorSetup.noFixAtDrop": "Sem posição GPS ao largar",
  "anchorSetup.agoSeconds": "há {sec} s",
  "anchorSetup.agoMinutes": "há {min} min",
  "anchorSetup.setPutsAnchor": "«Fixar» põe a âncora no ponto âmbar, círculo {radius}",
  "anchorSetup.backFromDrop": "{dist} para ré desde que largou",
  "anchorSetup.noPositionFromBoatGps": "Sem posição do GPS do barco",
  "anchorSetup.noBoatFixFor": "Sem posição do GPS do barco durante {span} depois de largar",
  "anchorSetup.noHeadingFor": "Sem proa dos instrumentos durante {span} depois de largar",
};
