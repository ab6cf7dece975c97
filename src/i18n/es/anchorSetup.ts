/*
 * Holds the Spanish messages for placing an anchor: from marks taken while the boat swings, from a
 * GPS position, by bearing and distance, or by working out afterwards when it was dropped. Texts
 * that refuse a position mostly name the way out, such as waiting for a better one or using the
 * chart. Distances like {dist} and {radius} must arrive with their unit, because the text adds
 * none: 40 m and 30 m give "El barco está a 40 m del ancla, fuera de un círculo de 30 m". By
 * contrast {sec}, {arc} and {scope} are bare numbers whose s, ° or :1 stands in the text.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * {min} has two meanings: in scopeBelowMin it is the wanted ratio, so 3 and 5 give "~3:1, por
 * debajo del 5:1", while in spanMinutes and agoMinutes it counts minutes. In spanMinutes {sec} is
 * the remainder, so 75 seconds read "1 min 15 s", a form that also fits {span}. The far texts end
 * in a question that needs an answer; the warn texts state the same two dangers, outside the
 * circle and beyond the rode, without asking. The boat's GPS has its own text, which lets Spanish
 * contract to "del GPS"; after "de {source}" no contraction can happen.
 */
export const esAnchorSetup: Translation<"es", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Ancla encontrada: Poner ancla la coloca en la carta",
  "anchorSetup.marksNoAccuracy": "Un punto no tiene precisión GPS — deshazlo y marca otra vez.",
  "anchorSetup.marksNeed3": "Hacen falta al menos 3 puntos, lo más repartidos que puedas por el borneo.",
  "anchorSetup.marksUncertain":
    "El ancla solo se conoce con ±{uncertainty}, y el máximo es ±{limit}. Tus puntos cubren {arc}° del borneo: marca más puntos, más alrededor.",
  "anchorSetup.marksLine": "Los puntos están en línea. Marca otra vez cuando el barco quede hacia otro lado.",
  "anchorSetup.marksSmall":
    "Los puntos están solo a {radius} de su centro, y esta posición se toma a {fromBow} de la proa. Deja antes que el barco se vaya atrás.",
  "anchorSetup.ownNoFix": "Este dispositivo aún no tiene posición GPS — no se puede poner el ancla desde aquí.",
  "anchorSetup.ownFixOld": "La posición GPS de este dispositivo es de hace {sec} s — espera una actual.",
  "anchorSetup.tooCoarse":
    "Esta posición puede tener un error de {accuracy}: demasiado para poner el ancla con ella. Espera una mejor o ponla en la carta.",
  "anchorSetup.ownGpsHeldWait":
    "El GPS de este dispositivo repite una posición en vez de medirla — espera a que se mueva.",
  "anchorSetup.noPositionFrom": "Sin posición de {source}",
  "anchorSetup.previousLost": "No se pudo recuperar el ancla anterior. Fija una nueva.",
  "anchorSetup.previousTooFar": "El barco está demasiado lejos del ancla anterior para recuperarla. Fija una nueva.",
  "anchorSetup.watchRefused": "La vigilancia del ancla no aceptó esta ancla.",
  "anchorSetup.titleDropTiming": "Momento de soltar",
  "anchorSetup.chainOutsideAsk":
    "El barco está a {dist} del ancla, fuera de un círculo de {radius}: la alarma de garreo suena si sigue fuera.",
  "anchorSetup.draggedCapped":
    "Más lejos de lo que alcanzan tus {rode} de línea de fondeo: seguramente garreaste ~{dragged} al fijar el ancla",
  "anchorSetup.dragged": "Seguramente garreaste ~{dragged} al fijar el ancla",
  "anchorSetup.scopeBelowMin": "Cadena/fondo ~{scope}:1, por debajo del {min}:1 que quieres",
  "anchorSetup.bearingSource": "{bearing} · {dist} desde {source}",
  "anchorSetup.marksCentre": "Centro de tus {count} puntos",
  "anchorSetup.farOwnHeld":
    "El GPS de este dispositivo repite una posición en vez de medirla, así que no se sabe a qué distancia está tu barco. ¿Fijar el ancla aquí de todos modos?",
  "anchorSetup.farNoFix":
    "Aún no hay posición GPS, así que no se sabe a qué distancia está tu barco. ¿Fijar el ancla aquí de todos modos?",
  "anchorSetup.farOutside":
    "Tu barco está a {dist} de este punto, fuera del círculo de {radius}. La alarma sonará en pocos segundos. ¿Fijarla de todos modos?",
  "anchorSetup.farBeyondRode":
    "Tu barco está a {dist} de este punto, más lejos de lo que alcanzan tus {rode} de línea de fondeo. ¿Seguro que tu ancla está aquí?",
  "anchorSetup.warnOutside": "Tu barco está fuera de este círculo — la alarma sonaría",
  "anchorSetup.warnBeyondRode": "Más lejos de tu barco de lo que alcanzan tus {rode} de línea de fondeo",
  "anchorSetup.enterBearing": "Introduce la demora al ancla, de 0 a 359°.",
  "anchorSetup.enterDistance": "Introduce la distancia al ancla.",
  "anchorSetup.variationExpired":
    "No se conoce la declinación magnética para la fecha de hoy — introduce una demora verdadera.",
  "anchorSetup.variationPole":
    "Demasiado cerca de un polo magnético para una demora de compás — introduce una demora verdadera.",
  "anchorSetup.ownNoAccuracy": "La posición GPS de este dispositivo no tiene una precisión útil — espera una mejor.",
  "anchorSetup.sourceNoAccuracy": "{source} no da su precisión — no se puede poner el ancla con ella",
  "anchorSetup.dropTapMark": "Toque en Soltar",
  "anchorSetup.dropMark": "Soltar",
  "anchorSetup.dropStartAsk": "¿Cuándo empezó a bajar el ancla?",
  "anchorSetup.noFixHere": "Sin posición GPS aquí",
  "anchorSetup.noFixAtLanding": "Sin posición GPS al llegar al fondo",
  "anchorSetup.anchorInUse": "El ancla en uso",
  "anchorSetup.anchorMoves": "El ancla se mueve {moved} · círculo {radius}",
  "anchorSetup.atDropTap": "Al tocar Soltar",
  "anchorSetup.beforeDropTap": "{span} antes de tocar Soltar",
  "anchorSetup.afterDropTap": "{span} después de tocar Soltar",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Profundidad desconocida; sin tiempo de caída",
  "anchorSetup.payOutUnknown": "Velocidad de filado desconocida; sin tiempo de caída",
  "anchorSetup.landsAfterDrop": "Llega al fondo ~{sec} s después de soltar",
  "anchorSetup.landsAfterDropTrackEnds": "Llega al fondo ~{sec} s después de soltar · el track termina antes",
  "anchorSetup.anchorMoved": "Ancla movida {moved}",
  "anchorSetup.next": "Siguiente",
  "anchorSetup.placeOnChartInstead": "Mejor ponerla en la carta",
  "anchorSetup.backedDownAsk": "¿Cuándo terminaste de dar atrás?",
  "anchorSetup.noFixAtDrop": "Sin posición GPS al soltar",
  "anchorSetup.agoSeconds": "hace {sec} s",
  "anchorSetup.agoMinutes": "hace {min} min",
  "anchorSetup.setPutsAnchor": "Fijar pone el ancla en el punto ámbar, círculo {radius}",
  "anchorSetup.backFromDrop": "{dist} atrás desde que soltaste",
  "anchorSetup.noPositionFromBoatGps": "Sin posición del GPS del barco",
  "anchorSetup.noBoatFixFor": "Sin posición del GPS del barco durante {span} después de soltar",
  "anchorSetup.noHeadingFor": "Sin rumbo de los instrumentos durante {span} después de soltar",
};
