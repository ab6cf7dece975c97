/*
 * Provides the Dutch side of placing an anchor: what to do next, why a position cannot be used,
 * and what a chosen moment means for where the anchor lies. Refusals tell the user what to wait
 * for or enter instead, while questions describe a risk and leave the decision to the user.
 * Further labels give times around the drop and how far the anchor or the boat has moved. Values
 * are marked by name, so a sentence may put {span}, {source} or {rode} wherever Dutch grammar
 * wants it, as long as the names keep their spelling.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * farOutside and farBeyondRode ask for a decision, while warnOutside and warnBeyondRode state the
 * same two conditions without asking. draggedCapped is dragged with a reason in front: the
 * distance is more than the rode can reach. variationExpired and variationPole both ask for a true
 * bearing, because a compass bearing cannot be corrected without a usable variation. Bearings run
 * from 0 to 359, so north is entered as 0, not 360. landsAfterDropTrackEnds repeats landsAfterDrop
 * and adds that the track ends sooner, so change both together. With min 2, agoMinutes reads "2
 * min geleden"; unlike spanMinutes it shows no seconds.
 */
export const nlAnchorSetup: Translation<"nl", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Anker gevonden: “Anker plaatsen” zet het op de kaart",
  "anchorSetup.marksNoAccuracy": "Een punt heeft geen GPS-nauwkeurigheid: maak het ongedaan en zet het opnieuw.",
  "anchorSetup.marksNeed3": "Er zijn minstens 3 punten nodig, zo ver mogelijk rond de zwaai.",
  "anchorSetup.marksUncertain":
    "Het anker is maar op ±{uncertainty} bekend, en ±{limit} is het maximum. Je punten beslaan {arc}° van de zwaai: zet er meer, verder rond.",
  "anchorSetup.marksLine": "De punten liggen op één lijn. Zet er nog een als de boot naar een andere kant ligt.",
  "anchorSetup.marksSmall":
    "De punten liggen maar {radius} van hun midden, en deze positie wordt {fromBow} achter de boeg gemeten. Laat de boot eerst achteruit uitliggen.",
  "anchorSetup.ownNoFix": "Dit apparaat heeft nog geen GPS-positie: het anker is van hieruit niet te plaatsen.",
  "anchorSetup.ownFixOld": "De GPS-positie van dit apparaat is {sec} s oud: wacht op een actuele.",
  "anchorSetup.tooCoarse":
    "Deze positie kan er {accuracy} naast zitten: te veel om het anker mee te plaatsen. Wacht op een betere, of plaats het op de kaart.",
  "anchorSetup.ownGpsHeldWait": "De GPS van dit apparaat houdt één positie vast en meet niet: wacht tot hij beweegt.",
  "anchorSetup.noPositionFrom": "Geen positie van {source}",
  "anchorSetup.previousLost": "Het vorige anker kon niet worden teruggezet. Plaats een nieuw anker.",
  "anchorSetup.previousTooFar":
    "De boot is te ver van het vorige anker om het terug te zetten. Plaats een nieuw anker.",
  "anchorSetup.watchRefused": "De ankerwacht heeft dit anker niet aangenomen.",
  "anchorSetup.titleDropTiming": "Valmoment",
  "anchorSetup.chainOutsideAsk":
    "De boot is {dist} van het anker, buiten een cirkel van {radius}: blijft hij erbuiten, dan gaat het ankeralarm af.",
  "anchorSetup.draggedCapped":
    "Verder dan je {rode} ankerlijn reikt: het anker heeft bij het vasttrekken waarschijnlijk ~{dragged} gekrabd",
  "anchorSetup.dragged": "Het anker heeft bij het vasttrekken waarschijnlijk ~{dragged} gekrabd",
  "anchorSetup.scopeBelowMin": "Kettingverhouding ~{scope}:1, minder dan de {min}:1 die je wilt",
  "anchorSetup.bearingSource": "{bearing} · {dist} van {source}",
  "anchorSetup.marksCentre": "Midden van je {count} punten",
  "anchorSetup.farOwnHeld":
    "De GPS van dit apparaat houdt één positie vast en meet niet, dus de afstand tot je boot is onbekend. Het anker toch hier plaatsen?",
  "anchorSetup.farNoFix": "Nog geen GPS-positie, dus de afstand tot je boot is onbekend. Het anker toch hier plaatsen?",
  "anchorSetup.farOutside":
    "Je boot is {dist} van deze plek, buiten de cirkel van {radius}. Het alarm gaat binnen enkele seconden af. Toch plaatsen?",
  "anchorSetup.farBeyondRode":
    "Je boot is {dist} van deze plek, verder dan je {rode} ankerlijn reikt. Ligt je anker echt hier?",
  "anchorSetup.warnOutside": "Je boot is buiten deze cirkel: het alarm zou afgaan",
  "anchorSetup.warnBeyondRode": "Verder van je boot dan je {rode} ankerlijn reikt",
  "anchorSetup.enterBearing": "Voer de peiling naar het anker in, 0 tot 359°.",
  "anchorSetup.enterDistance": "Voer de afstand tot het anker in.",
  "anchorSetup.variationExpired": "De magnetische variatie voor vandaag is niet bekend: voer een ware peiling in.",
  "anchorSetup.variationPole": "Te dicht bij een magnetische pool voor een kompaspeiling: voer een ware peiling in.",
  "anchorSetup.ownNoAccuracy":
    "De GPS-positie van dit apparaat heeft geen bruikbare nauwkeurigheid: wacht op een betere.",
  "anchorSetup.sourceNoAccuracy": "{source} meldt geen nauwkeurigheid: het anker is er niet mee te plaatsen",
  "anchorSetup.dropTapMark": "Getikt op Vallen",
  "anchorSetup.dropMark": "Vallen",
  "anchorSetup.dropStartAsk": "Wanneer begon het anker te vallen?",
  "anchorSetup.noFixHere": "Hier geen GPS-positie",
  "anchorSetup.noFixAtLanding": "Geen GPS-positie toen het anker de bodem raakte",
  "anchorSetup.anchorInUse": "Het anker in gebruik",
  "anchorSetup.anchorMoves": "Anker verschuift {moved} · cirkel {radius}",
  "anchorSetup.atDropTap": "Bij de tik op Vallen",
  "anchorSetup.beforeDropTap": "{span} voor de tik op Vallen",
  "anchorSetup.afterDropTap": "{span} na de tik op Vallen",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Diepte onbekend; zinktijd niet meegerekend",
  "anchorSetup.payOutUnknown": "Uitloopsnelheid onbekend; zinktijd niet meegerekend",
  "anchorSetup.landsAfterDrop": "Raakt de bodem ~{sec} s na het vallen",
  "anchorSetup.landsAfterDropTrackEnds": "Raakt de bodem ~{sec} s na het vallen · de track eindigt eerder",
  "anchorSetup.anchorMoved": "Anker {moved} verschoven",
  "anchorSetup.next": "Volgende",
  "anchorSetup.placeOnChartInstead": "Liever op de kaart plaatsen",
  "anchorSetup.backedDownAsk": "Wanneer was het anker helemaal vastgetrokken?",
  "anchorSetup.noFixAtDrop": "Geen GPS-positie bij het vallen",
  "anchorSetup.agoSeconds": "{sec} s geleden",
  "anchorSetup.agoMinutes": "{min} min geleden",
  "anchorSetup.setPutsAnchor": "“Houdt” zet het anker op de oranje stip, cirkel {radius}",
  "anchorSetup.backFromDrop": "{dist} achteruit sinds het vallen",
  "anchorSetup.noPositionFromBoatGps": "Geen positie van de boot-GPS",
  "anchorSetup.noBoatFixFor": "Geen positie van de boot-GPS gedurende {span} na het vallen",
  "anchorSetup.noHeadingFor": "Geen stuurkoers van de instrumenten gedurende {span} na het vallen",
};
