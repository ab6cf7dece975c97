/*
 * Supplies the German wording for setting an anchor: finding it from marks, placing it by GPS,
 * bearing or chart, and working out afterwards when it fell and where it landed. The texts range
 * from refusals that say what to do next, through warnings and yes-or-no questions, to short
 * labels and fragments meant to stand inside other texts. Values come in by name through braces,
 * so a sentence can put them in whatever order suits German. It is data only, and the type-only
 * imports load nothing.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * Whether a unit stands in the text tells what a value must bring. {sec}, {arc} and {scope} are
 * bare numbers, as "s", "°" and ":1" follow them; {dist}, {radius}, {rode} and {accuracy} have no
 * unit here and need it in the value. {span} is a finished piece too: min 1 and sec 20 make "1 min
 * 20 s" through spanMinutes, and beforeDropTap then reads "1 min 20 s vor dem Drücken von
 * „Fallen“". marksCentre has no singular, which fits the minimum of 3 marks that marksNeed3
 * states.
 */
export const deAnchorSetup: Translation<"de", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Anker gefunden: „Anker setzen“ bringt ihn auf die Karte",
  "anchorSetup.marksNoAccuracy": "Einem Punkt fehlt die GPS-Genauigkeit — mach ihn rückgängig und markiere neu.",
  "anchorSetup.marksNeed3": "Es braucht mindestens 3 Punkte, so weit wie möglich über den Schwojkreis verteilt.",
  "anchorSetup.marksUncertain":
    "Der Anker ist nur auf ±{uncertainty} bekannt, höchstens ±{limit} sind erlaubt. Deine Punkte decken {arc}° des Schwojkreises ab: Markiere weitere Punkte, weiter herum.",
  "anchorSetup.marksLine":
    "Die Punkte liegen auf einer Linie. Markiere wieder, wenn das Boot zu einer anderen Seite liegt.",
  "anchorSetup.marksSmall":
    "Die Punkte liegen nur {radius} von ihrer Mitte, und diese Position wird {fromBow} hinter dem Bug gemessen. Lass das Boot erst zurücksacken.",
  "anchorSetup.ownNoFix": "Dieses Gerät hat noch keine GPS-Position — von hier lässt sich der Anker nicht setzen.",
  "anchorSetup.ownFixOld": "Die GPS-Position dieses Geräts ist {sec} s alt — warte auf eine aktuelle.",
  "anchorSetup.tooCoarse":
    "Diese Position kann um {accuracy} daneben liegen: zu viel, um den Anker danach zu setzen. Warte auf eine bessere oder setze ihn auf der Karte.",
  "anchorSetup.ownGpsHeldWait":
    "Das GPS dieses Geräts hält eine Position fest, statt zu messen — warte, bis es sich bewegt.",
  "anchorSetup.noPositionFrom": "Keine Position von {source}",
  "anchorSetup.previousLost": "Der vorige Anker ließ sich nicht zurückholen. Setze einen neuen.",
  "anchorSetup.previousTooFar":
    "Das Boot ist zu weit vom vorigen Anker entfernt, um ihn zurückzuholen. Setze einen neuen.",
  "anchorSetup.watchRefused": "Die Ankerwache hat diesen Anker nicht angenommen.",
  "anchorSetup.titleDropTiming": "Zeitpunkt des Ankerwurfs",
  "anchorSetup.chainOutsideAsk":
    "Das Boot ist {dist} vom Anker entfernt, außerhalb eines Kreises von {radius}: Bleibt es dort, ertönt der Ankeralarm.",
  "anchorSetup.draggedCapped":
    "Weiter, als deine {rode} Kette und Leine reichen: Beim Eindampfen bist du wohl ~{dragged} geslippt",
  "anchorSetup.dragged": "Beim Eindampfen bist du wohl ~{dragged} geslippt",
  "anchorSetup.scopeBelowMin": "Kettenfaktor ~{scope}:1, unter den gewünschten {min}:1",
  "anchorSetup.bearingSource": "{bearing} · {dist} von {source}",
  "anchorSetup.marksCentre": "Mitte deiner {count} Punkte",
  "anchorSetup.farOwnHeld":
    "Das GPS dieses Geräts hält eine Position fest, statt zu messen: Die Entfernung zu deinem Boot ist daher unbekannt. Den Anker trotzdem hier setzen?",
  "anchorSetup.farNoFix":
    "Noch keine GPS-Position: Die Entfernung zu deinem Boot ist daher unbekannt. Den Anker trotzdem hier setzen?",
  "anchorSetup.farOutside":
    "Dein Boot ist {dist} von hier entfernt, außerhalb des Kreises von {radius}. Der Alarm ertönt in wenigen Sekunden. Trotzdem setzen?",
  "anchorSetup.farBeyondRode":
    "Dein Boot ist {dist} von hier entfernt, weiter, als deine {rode} Kette und Leine reichen. Liegt dein Anker wirklich hier?",
  "anchorSetup.warnOutside": "Dein Boot liegt außerhalb dieses Kreises — der Alarm würde ertönen",
  "anchorSetup.warnBeyondRode": "Weiter von deinem Boot, als deine {rode} Kette und Leine reichen",
  "anchorSetup.enterBearing": "Gib die Peilung zum Anker ein, 0 bis 359°.",
  "anchorSetup.enterDistance": "Gib die Entfernung zum Anker ein.",
  "anchorSetup.variationExpired":
    "Die Missweisung ist für das heutige Datum nicht bekannt — gib eine rechtweisende Peilung ein.",
  "anchorSetup.variationPole":
    "Zu nah an einem Magnetpol für eine Kompasspeilung — gib eine rechtweisende Peilung ein.",
  "anchorSetup.ownNoAccuracy":
    "Die GPS-Position dieses Geräts hat keine brauchbare Genauigkeit — warte auf eine bessere.",
  "anchorSetup.sourceNoAccuracy": "{source} nennt keine Genauigkeit — der Anker lässt sich danach nicht setzen",
  "anchorSetup.dropTapMark": "„Fallen“ gedrückt",
  "anchorSetup.dropMark": "Ankerwurf",
  "anchorSetup.dropStartAsk": "Wann begann der Anker zu fallen?",
  "anchorSetup.noFixHere": "Hier keine GPS-Position",
  "anchorSetup.noFixAtLanding": "Keine GPS-Position beim Aufkommen am Grund",
  "anchorSetup.anchorInUse": "Der Anker in Gebrauch",
  "anchorSetup.anchorMoves": "Anker verschiebt sich um {moved} · Kreis {radius}",
  "anchorSetup.atDropTap": "Beim Drücken von „Fallen“",
  "anchorSetup.beforeDropTap": "{span} vor dem Drücken von „Fallen“",
  "anchorSetup.afterDropTap": "{span} nach dem Drücken von „Fallen“",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Tiefe unbekannt; ohne Sinkzeit",
  "anchorSetup.payOutUnknown": "Auslaufgeschwindigkeit unbekannt; ohne Sinkzeit",
  "anchorSetup.landsAfterDrop": "Am Grund ~{sec} s nach dem Fallen",
  "anchorSetup.landsAfterDropTrackEnds": "Am Grund ~{sec} s nach dem Fallen · der Track endet vorher",
  "anchorSetup.anchorMoved": "Anker um {moved} verschoben",
  "anchorSetup.next": "Weiter",
  "anchorSetup.placeOnChartInstead": "Stattdessen auf der Karte setzen",
  "anchorSetup.backedDownAsk": "Wann war der Anker ganz eingedampft?",
  "anchorSetup.noFixAtDrop": "Keine GPS-Position beim Ankerwurf",
  "anchorSetup.agoSeconds": "vor {sec} s",
  "anchorSetup.agoMinutes": "vor {min} min",
  "anchorSetup.setPutsAnchor": "„Hält“ setzt den Anker auf den gelben Punkt, Kreis {radius}",
  "anchorSetup.backFromDrop": "{dist} achteraus vom Ankerwurf",
  "anchorSetup.noPositionFromBoatGps": "Keine Position vom Boots-GPS",
  "anchorSetup.noBoatFixFor": "{span} lang keine Position vom Boots-GPS nach dem Ankerwurf",
  "anchorSetup.noHeadingFor": "{span} lang kein Steuerkurs von den Instrumenten nach dem Ankerwurf",
};
