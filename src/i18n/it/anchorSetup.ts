/*
 * Italian words for putting the anchor on the chart and for correcting where or when it went down.
 * Some texts refuse a position and say why: too few marks, marks in a line, a fix that is old,
 * coarse, frozen or without accuracy. Others ask before going on, because the boat lies outside
 * the circle or beyond the reach of its rode. The rest label the moments around the drop. Measured
 * values come in through named placeholders that `fill` replaces, so their names have to match
 * what the caller passes.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * Distances such as {dist} and {radius} carry no unit here, so the value must bring it; seconds,
 * minutes and the ± sign are in the text. {min} means minutes in `spanMinutes` but the wanted
 * scope in `scopeBelowMin`. With min 2 and sec 5, `spanMinutes` gives "2 min 5 s", which reads
 * correctly as the {span} of `beforeDropTap`: "2 min 5 s prima di premere “Cala”". `marksCentre`
 * is a plain string with a fixed plural, so {count} picks no form; that suits the minimum of three
 * marks. {source} opens its sentences, which spares the name an article.
 */
export const itAnchorSetup: Translation<"it", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Ancora trovata: “Metti l’ancora” la mette sulla carta",
  "anchorSetup.marksNoAccuracy": "A un punto manca la precisione GPS: toglilo e segnane un altro.",
  "anchorSetup.marksNeed3": "Servono almeno 3 punti, il più possibile distribuiti lungo il brandeggio.",
  "anchorSetup.marksUncertain":
    "La posizione dell’ancora è nota solo a ±{uncertainty}, e il massimo è ±{limit}. I tuoi punti coprono {arc}° del brandeggio: segna altri punti, più distanti lungo il cerchio.",
  "anchorSetup.marksLine": "I punti sono su una linea. Segnane un altro quando la barca è su un altro lato.",
  "anchorSetup.marksSmall":
    "I punti distano solo {radius} dal loro centro, e questa posizione è presa a {fromBow} dalla prua. Lascia prima che la barca si distenda sulla catena.",
  "anchorSetup.ownNoFix": "Questo dispositivo non ha ancora una posizione GPS: da qui non si può mettere l’ancora.",
  "anchorSetup.ownFixOld": "La posizione GPS di questo dispositivo è di {sec} s fa: aspettane una attuale.",
  "anchorSetup.tooCoarse":
    "Questa posizione può sbagliare di {accuracy}: troppo per metterci l’ancora. Aspettane una migliore o mettila sulla carta.",
  "anchorSetup.ownGpsHeldWait":
    "Il GPS di questo dispositivo ripete la stessa posizione senza misurare: aspetta che si muova.",
  "anchorSetup.noPositionFrom": "{source}: nessuna posizione",
  "anchorSetup.previousLost": "Non è stato possibile recuperare l’ancora precedente. Mettine una nuova.",
  "anchorSetup.previousTooFar": "La barca è troppo lontana dall’ancora precedente per recuperarla. Mettine una nuova.",
  "anchorSetup.watchRefused": "La sorveglianza dell’ancora non ha accettato quest’ancora.",
  "anchorSetup.titleDropTiming": "Momento della calata",
  "anchorSetup.chainOutsideAsk":
    "La barca è a {dist} dall’ancora, fuori da un cerchio di {radius}: se resta fuori, l’allarme dell’ancora suona.",
  "anchorSetup.draggedCapped":
    "Più lontano di quanto arrivano i tuoi {rode} di catena e cima: facendo presa hai probabilmente arato per ~{dragged}",
  "anchorSetup.dragged": "Facendo presa hai probabilmente arato per ~{dragged}",
  "anchorSetup.scopeBelowMin": "Calumo ~{scope}:1, sotto il {min}:1 che desideri",
  "anchorSetup.bearingSource": "{source}: {bearing} · {dist}",
  "anchorSetup.marksCentre": "Centro dei tuoi {count} punti",
  "anchorSetup.farOwnHeld":
    "Il GPS di questo dispositivo ripete la stessa posizione senza misurare, quindi la distanza dalla barca non è nota. Mettere comunque l’ancora qui?",
  "anchorSetup.farNoFix":
    "Per ora nessuna posizione GPS, quindi la distanza dalla barca non è nota. Mettere comunque l’ancora qui?",
  "anchorSetup.farOutside":
    "La tua barca è a {dist} da questo punto, fuori dal cerchio di {radius}. L’allarme suonerà entro pochi secondi. Metterla comunque?",
  "anchorSetup.farBeyondRode":
    "La tua barca è a {dist} da questo punto, più lontano di quanto arrivano i tuoi {rode} di catena e cima. L’ancora è davvero qui?",
  "anchorSetup.warnOutside": "La tua barca è fuori da questo cerchio: l’allarme suonerebbe",
  "anchorSetup.warnBeyondRode": "Più lontano dalla barca di quanto arrivano i tuoi {rode} di catena e cima",
  "anchorSetup.enterBearing": "Inserisci il rilevamento dell’ancora, da 0 a 359°.",
  "anchorSetup.enterDistance": "Inserisci la distanza dall’ancora.",
  "anchorSetup.variationExpired":
    "La declinazione magnetica non è nota per la data di oggi: inserisci un rilevamento vero.",
  "anchorSetup.variationPole":
    "Troppo vicino a un polo magnetico per un rilevamento bussola: inserisci un rilevamento vero.",
  "anchorSetup.ownNoAccuracy":
    "La posizione GPS di questo dispositivo non ha una precisione utilizzabile: aspettane una migliore.",
  "anchorSetup.sourceNoAccuracy": "{source} non dà la precisione: con questa posizione non si può mettere l’ancora",
  "anchorSetup.dropTapMark": "Premuto “Cala”",
  "anchorSetup.dropMark": "Calata",
  "anchorSetup.dropStartAsk": "Quando è iniziata la calata?",
  "anchorSetup.noFixHere": "Qui nessuna posizione GPS",
  "anchorSetup.noFixAtLanding": "Nessuna posizione GPS quando l’ancora tocca il fondo",
  "anchorSetup.anchorInUse": "L’ancora in uso",
  "anchorSetup.anchorMoves": "L’ancora si sposta di {moved} · cerchio {radius}",
  "anchorSetup.atDropTap": "Quando hai premuto “Cala”",
  "anchorSetup.beforeDropTap": "{span} prima di premere “Cala”",
  "anchorSetup.afterDropTap": "{span} dopo aver premuto “Cala”",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Profondità sconosciuta: tempo di discesa non contato",
  "anchorSetup.payOutUnknown": "Velocità della catena sconosciuta: tempo di discesa non contato",
  "anchorSetup.landsAfterDrop": "Tocca il fondo ~{sec} s dopo la calata",
  "anchorSetup.landsAfterDropTrackEnds": "Tocca il fondo ~{sec} s dopo la calata · la traccia finisce prima",
  "anchorSetup.anchorMoved": "Ancora spostata di {moved}",
  "anchorSetup.next": "Avanti",
  "anchorSetup.placeOnChartInstead": "Mettila invece sulla carta",
  "anchorSetup.backedDownAsk": "Quando hai finito la retromarcia?",
  "anchorSetup.noFixAtDrop": "Nessuna posizione GPS alla calata",
  "anchorSetup.agoSeconds": "{sec} s fa",
  "anchorSetup.agoMinutes": "{min} min fa",
  "anchorSetup.setPutsAnchor": "“Tiene” mette l’ancora sul punto ambra, cerchio {radius}",
  "anchorSetup.backFromDrop": "{dist} indietro dalla calata",
  "anchorSetup.noPositionFromBoatGps": "Nessuna posizione dal GPS di bordo",
  "anchorSetup.noBoatFixFor": "Nessuna posizione dal GPS di bordo per {span} dopo la calata",
  "anchorSetup.noHeadingFor": "Nessuna prua dagli strumenti per {span} dopo la calata",
};
