/*
 * Gives the Norwegian messages for placing an anchor and for pinning down afterwards when it
 * dropped and set. One group guides finding the anchor from points marked around the swing.
 * Another refuses or questions a position that is missing, old, too coarse or too far from the
 * boat. The rest labels the choice of the drop and backing-down moments along the track. Names in
 * braces mark where measured values go, and the text around each one shows whether its unit is
 * already written. The table is plain data: choosing between similar messages is left to the code
 * that asks for a key.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * Values with a unit already in the text, such as {sec} s, {arc}° and {scope}:1, must come as bare
 * numbers, while {dist}, {radius} and {rode} have to bring their own unit. With min 1 and sec 20,
 * spanMinutes reads "1 min 20 s", which fits before "før trykket på Kast". In scopeBelowMin,
 * though, {min} is the wanted ratio: scope 4 and min 5 give "~4:1, under ønsket 5:1". {radius}
 * shifts as well: in marksSmall it is how far the marked points lie from their centre, elsewhere
 * the size of the anchor circle. Kast is the button's name in the drop-tap labels, so keep them
 * alike.
 */
export const nbAnchorSetup: Translation<"nb", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Anker funnet: «Plasser ankeret» setter det i kartet",
  "anchorSetup.marksNoAccuracy": "Et punkt mangler GPS-nøyaktighet: angre det og marker på nytt.",
  "anchorSetup.marksNeed3": "Det trengs minst 3 punkter, så langt rundt i svaien som mulig.",
  "anchorSetup.marksUncertain":
    "Ankeret er bare kjent på ±{uncertainty}, og ±{limit} er det meste. Punktene dine dekker {arc}° av svaien: marker flere, lenger rundt.",
  "anchorSetup.marksLine": "Punktene ligger på en linje. Marker igjen når båten ligger til en annen side.",
  "anchorSetup.marksSmall":
    "Punktene ligger bare {radius} fra midten sin, og denne posisjonen tas {fromBow} fra baugen. La båten falle bakover først.",
  "anchorSetup.ownNoFix": "Denne enheten har ingen GPS-posisjon ennå: ankeret kan ikke plasseres herfra.",
  "anchorSetup.ownFixOld": "GPS-posisjonen til denne enheten er {sec} s gammel: vent på en ny.",
  "anchorSetup.tooCoarse":
    "Denne posisjonen kan bomme med {accuracy}: for mye til å plassere ankeret etter. Vent på en bedre, eller plasser det i kartet.",
  "anchorSetup.ownGpsHeldWait":
    "GPS-en på denne enheten holder fast på én posisjon og måler ikke: vent til den beveger seg.",
  "anchorSetup.noPositionFrom": "Ingen posisjon fra {source}",
  "anchorSetup.previousLost": "Det forrige ankeret kunne ikke hentes tilbake. Plasser et nytt.",
  "anchorSetup.previousTooFar": "Båten er for langt fra det forrige ankeret til å hente det tilbake. Plasser et nytt.",
  "anchorSetup.watchRefused": "Ankervakten tok ikke imot dette ankeret.",
  "anchorSetup.titleDropTiming": "Kastetidspunkt",
  "anchorSetup.chainOutsideAsk":
    "Båten er {dist} fra ankeret, utenfor en sirkel på {radius}: ankeralarmen går hvis den blir utenfor.",
  "anchorSetup.draggedCapped":
    "Lenger enn dine {rode} ankertau rekker: ankeret slepte trolig ~{dragged} da du bakket det fast",
  "anchorSetup.dragged": "Ankeret slepte trolig ~{dragged} da du bakket det fast",
  "anchorSetup.scopeBelowMin": "Kjettingforhold ~{scope}:1, under ønsket {min}:1",
  "anchorSetup.bearingSource": "{bearing} · {dist} fra {source}",
  "anchorSetup.marksCentre": "Midten av de {count} punktene dine",
  "anchorSetup.farOwnHeld":
    "GPS-en på denne enheten holder fast på én posisjon og måler ikke, så avstanden til båten din er ukjent. Plassere ankeret her likevel?",
  "anchorSetup.farNoFix":
    "Ingen GPS-posisjon ennå, så avstanden til båten din er ukjent. Plassere ankeret her likevel?",
  "anchorSetup.farOutside":
    "Båten din er {dist} fra dette stedet, utenfor sirkelen på {radius}. Alarmen går innen få sekunder. Plassere det likevel?",
  "anchorSetup.farBeyondRode":
    "Båten din er {dist} fra dette stedet, lenger enn dine {rode} ankertau rekker. Ligger ankeret virkelig her?",
  "anchorSetup.warnOutside": "Båten din er utenfor denne sirkelen: alarmen ville gått",
  "anchorSetup.warnBeyondRode": "Lenger fra båten din enn dine {rode} ankertau rekker",
  "anchorSetup.enterBearing": "Oppgi peilingen til ankeret, 0 til 359°.",
  "anchorSetup.enterDistance": "Oppgi avstanden til ankeret.",
  "anchorSetup.variationExpired": "Misvisningen er ikke kjent for i dag: oppgi en rettvisende peiling.",
  "anchorSetup.variationPole": "For nær en magnetisk pol for en kompasspeiling: oppgi en rettvisende peiling.",
  "anchorSetup.ownNoAccuracy": "GPS-posisjonen til denne enheten har ingen brukbar nøyaktighet: vent på en bedre.",
  "anchorSetup.sourceNoAccuracy": "{source} oppgir ingen nøyaktighet: ankeret kan ikke plasseres etter den",
  "anchorSetup.dropTapMark": "Trykket på Kast",
  "anchorSetup.dropMark": "Kast",
  "anchorSetup.dropStartAsk": "Når begynte ankeret å falle?",
  "anchorSetup.noFixHere": "Ingen GPS-posisjon her",
  "anchorSetup.noFixAtLanding": "Ingen GPS-posisjon da ankeret nådde bunnen",
  "anchorSetup.anchorInUse": "Ankeret i bruk",
  "anchorSetup.anchorMoves": "Ankeret flyttes {moved} · sirkel {radius}",
  "anchorSetup.atDropTap": "Ved trykket på Kast",
  "anchorSetup.beforeDropTap": "{span} før trykket på Kast",
  "anchorSetup.afterDropTap": "{span} etter trykket på Kast",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Dybden er ukjent; synketiden er ikke regnet med",
  "anchorSetup.payOutUnknown": "Utløpsfarten er ukjent; synketiden er ikke regnet med",
  "anchorSetup.landsAfterDrop": "Når bunnen ~{sec} s etter kastet",
  "anchorSetup.landsAfterDropTrackEnds": "Når bunnen ~{sec} s etter kastet · sporet slutter før det",
  "anchorSetup.anchorMoved": "Ankeret flyttet {moved}",
  "anchorSetup.next": "Neste",
  "anchorSetup.placeOnChartInstead": "Plasser det i kartet i stedet",
  "anchorSetup.backedDownAsk": "Når var ankeret bakket helt fast?",
  "anchorSetup.noFixAtDrop": "Ingen GPS-posisjon ved kastet",
  "anchorSetup.agoSeconds": "for {sec} s siden",
  "anchorSetup.agoMinutes": "for {min} min siden",
  "anchorSetup.setPutsAnchor": "«Sitter» plasserer ankeret ved den gule prikken, sirkel {radius}",
  "anchorSetup.backFromDrop": "{dist} bakket siden kastet",
  "anchorSetup.noPositionFromBoatGps": "Ingen posisjon fra båt-GPS-en",
  "anchorSetup.noBoatFixFor": "Ingen posisjon fra båt-GPS-en på {span} etter kastet",
  "anchorSetup.noHeadingFor": "Ingen kompasskurs fra instrumentene på {span} etter kastet",
};
