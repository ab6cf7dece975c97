/*
 * Holds the Finnish messages for placing an anchor and checking the result: too few or badly
 * spread marks, positions that are absent, old, repeated or too coarse, a boat too far from the
 * chosen point, and the questions that reconstruct the drop. Where the fall time can't be worked
 * out, depthUnknown and payOutUnknown say which value is lacking; otherwise 12 for {sec} gives
 * "Pohjassa ~12 s laskun jälkeen". Lengths such as {dist}, {rode} and {radius} bring their own
 * unit, while seconds, degrees and the :1 of a ratio are written in the text.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * Finnish marks case by endings, which an inserted value can't take, so the sentences are built
 * around it. In "lähteestä {source}" the ending sits on the word before, and "mitattu: {source}"
 * puts the name after a colon, so both accept it in its basic form. Likewise {span} and {radius}
 * stand in brackets where a genitive would be due, as in "laskun jälkeen (1 min 15 s)".
 * Placeholders are found by name, so they may move within a sentence but must keep their spelling.
 * {min} is a ratio in scopeBelowMin and minutes in spanMinutes and agoMinutes.
 */
export const fiAnchorSetup: Translation<"fi", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Ankkuri löytyi: ”Aseta ankkuri” vie sen kartalle",
  "anchorSetup.marksNoAccuracy": "Yhdestä pisteestä puuttuu GPS-tarkkuus — kumoa se ja merkitse uudelleen.",
  "anchorSetup.marksNeed3": "Tarvitaan vähintään 3 pistettä, mahdollisimman laajalta kääntöympyrän kaarelta.",
  "anchorSetup.marksUncertain":
    "Ankkurin paikka tunnetaan vain tarkkuudella ±{uncertainty}, ja enintään ±{limit} kelpaa. Pisteesi kattavat {arc}° kääntöympyrästä: merkitse lisää pisteitä laajemmalta.",
  "anchorSetup.marksLine":
    "Pisteet ovat samalla suoralla. Merkitse uudelleen, kun vene on kääntynyt toiselle puolelle.",
  "anchorSetup.marksSmall":
    "Pisteet ovat vain {radius} päässä keskipisteestään, ja tämä sijainti mitataan {fromBow} päästä keulasta. Anna veneen ensin asettua taaksepäin.",
  "anchorSetup.ownNoFix": "Tällä laitteella ei ole vielä GPS-sijaintia — ankkuria ei voi asettaa sen avulla.",
  "anchorSetup.ownFixOld": "Tämän laitteen GPS-sijainti on {sec} s vanha — odota tuoretta sijaintia.",
  "anchorSetup.tooCoarse":
    "Tämä sijainti voi heittää {accuracy}: liikaa ankkurin asettamiseen. Odota parempaa tai aseta ankkuri kartalle.",
  "anchorSetup.ownGpsHeldWait":
    "Tämän laitteen GPS pitää kiinni yhdestä sijainnista eikä mittaa — odota, kunnes se liikkuu.",
  "anchorSetup.noPositionFrom": "Ei sijaintia lähteestä {source}",
  "anchorSetup.previousLost": "Edellistä ankkuria ei voitu palauttaa. Aseta uusi.",
  "anchorSetup.previousTooFar": "Vene on liian kaukana edellisestä ankkurista, eikä sitä voi palauttaa. Aseta uusi.",
  "anchorSetup.watchRefused": "Ankkurivahti ei hyväksynyt tätä ankkuria.",
  "anchorSetup.titleDropTiming": "Ankkurin laskuhetki",
  "anchorSetup.chainOutsideAsk":
    "Vene on {dist} päässä ankkurista, ympyrän ({radius}) ulkopuolella: laahaushälytys soi, jos se jää sinne.",
  "anchorSetup.draggedCapped":
    "Kauempana kuin {rode} ankkuriköyttäsi yltää: ankkuri laahasi peruuttaessa luultavasti ~{dragged}",
  "anchorSetup.dragged": "Ankkuri laahasi peruuttaessa luultavasti ~{dragged}",
  "anchorSetup.scopeBelowMin": "Kettinkisuhde ~{scope}:1, alle toivomasi {min}:1",
  "anchorSetup.bearingSource": "{bearing} · {dist}, mitattu: {source}",
  "anchorSetup.marksCentre": "{count} pisteesi keskipiste",
  "anchorSetup.farOwnHeld":
    "Tämän laitteen GPS pitää kiinni yhdestä sijainnista eikä mittaa, joten etäisyyttä veneeseesi ei tiedetä. Asetetaanko ankkuri silti tähän?",
  "anchorSetup.farNoFix":
    "GPS-sijaintia ei vielä ole, joten etäisyyttä veneeseesi ei tiedetä. Asetetaanko ankkuri silti tähän?",
  "anchorSetup.farOutside":
    "Veneesi on {dist} päässä tästä paikasta, ympyrän ({radius}) ulkopuolella. Hälytys soi muutaman sekunnin kuluttua. Asetetaanko silti?",
  "anchorSetup.farBeyondRode":
    "Veneesi on {dist} päässä tästä paikasta, kauempana kuin {rode} ankkuriköyttäsi yltää. Onko ankkurisi todella tässä?",
  "anchorSetup.warnOutside": "Veneesi on tämän ympyrän ulkopuolella — hälytys soisi",
  "anchorSetup.warnBeyondRode": "Kauempana veneestäsi kuin {rode} ankkuriköyttäsi yltää",
  "anchorSetup.enterBearing": "Anna suuntima ankkuriin, 0–359°.",
  "anchorSetup.enterDistance": "Anna etäisyys ankkuriin.",
  "anchorSetup.variationExpired": "Erantoa ei tiedetä tälle päivälle — anna tosisuuntima.",
  "anchorSetup.variationPole": "Liian lähellä magneettista napaa kompassisuuntimaa varten — anna tosisuuntima.",
  "anchorSetup.ownNoAccuracy": "Tämän laitteen GPS-sijainnilla ei ole kelvollista tarkkuutta — odota parempaa.",
  "anchorSetup.sourceNoAccuracy": "{source} ei ilmoita tarkkuutta — ankkuria ei voi asettaa sen mukaan",
  "anchorSetup.dropTapMark": "Laske-painallus",
  "anchorSetup.dropMark": "Lasku",
  "anchorSetup.dropStartAsk": "Milloin ankkurin lasku alkoi?",
  "anchorSetup.noFixHere": "Tässä ei GPS-sijaintia",
  "anchorSetup.noFixAtLanding": "Ei GPS-sijaintia pohjakosketuksen hetkellä",
  "anchorSetup.anchorInUse": "Käytössä oleva ankkuri",
  "anchorSetup.anchorMoves": "Ankkuri siirtyy {moved} · ympyrä {radius}",
  "anchorSetup.atDropTap": "Laske-painalluksen hetkellä",
  "anchorSetup.beforeDropTap": "{span} ennen Laske-painallusta",
  "anchorSetup.afterDropTap": "{span} Laske-painalluksen jälkeen",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Syvyyttä ei tiedetä; ei vajoamisviivettä",
  "anchorSetup.payOutUnknown": "Kettingin laskunopeutta ei tiedetä; ei vajoamisviivettä",
  "anchorSetup.landsAfterDrop": "Pohjassa ~{sec} s laskun jälkeen",
  "anchorSetup.landsAfterDropTrackEnds": "Pohjassa ~{sec} s laskun jälkeen · reitti päättyy ennen sitä",
  "anchorSetup.anchorMoved": "Ankkuri siirtyi {moved}",
  "anchorSetup.next": "Seuraava",
  "anchorSetup.placeOnChartInstead": "Aseta se sen sijaan kartalle",
  "anchorSetup.backedDownAsk": "Milloin olit peruuttanut loppuun asti?",
  "anchorSetup.noFixAtDrop": "Ei GPS-sijaintia laskuhetkellä",
  "anchorSetup.agoSeconds": "{sec} s sitten",
  "anchorSetup.agoMinutes": "{min} min sitten",
  "anchorSetup.setPutsAnchor": "”Pitää” asettaa ankkurin keltaiseen pisteeseen, ympyrä {radius}",
  "anchorSetup.backFromDrop": "{dist} taaksepäin laskupaikasta",
  "anchorSetup.noPositionFromBoatGps": "Ei sijaintia veneen GPS:stä",
  "anchorSetup.noBoatFixFor": "Ei sijaintia veneen GPS:stä laskun jälkeen ({span})",
  "anchorSetup.noHeadingFor": "Ei keulasuuntaa mittareilta laskun jälkeen ({span})",
};
