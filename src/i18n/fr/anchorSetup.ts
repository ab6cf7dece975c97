/*
 * Provides the French messages for placing an anchor and correcting its position. They cover
 * finding it from marks around the swing, using a device or boat position, entering a bearing and
 * distance, and working out when the anchor was dropped and reached the bottom. Some strings are
 * whole sentences that refuse or ask, while others are short fragments that label a point or fill
 * another string. Slots such as {dist} and {radius} take values formatted beforehand, so the
 * caller decides their units and rounding.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * Some units belong to the text and others to the value. {sec} is followed by "s", {arc} by "°"
 * and {scope} by ":1", so those take bare numbers, but {dist}, {radius}, {rode} and {accuracy}
 * must bring their own unit. The span strings fit into {span}: 2 and 5 give "2 min 5 s", which
 * then makes "2 min 5 s avant l’appui sur « Mouiller »". The "far" entries end in a question and
 * need an answer, whereas the "warn" entries only state the problem. "marksCentre" has no
 * singular, which suits the minimum of 3 marks stated in "marksNeed3".
 */
export const frAnchorSetup: Translation<"fr", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Ancre trouvée : « Placer l’ancre » la met sur la carte",
  "anchorSetup.marksNoAccuracy": "Un point n’a pas de précision GPS — défaites-le et marquez de nouveau.",
  "anchorSetup.marksNeed3": "Il faut au moins 3 points, répartis le plus largement possible sur l’évitage.",
  "anchorSetup.marksUncertain":
    "L’ancre n’est connue qu’à ±{uncertainty} près, et ±{limit} est le maximum. Vos points couvrent {arc}° de l’évitage : marquez d’autres points, plus loin sur le tour.",
  "anchorSetup.marksLine": "Les points sont alignés. Marquez de nouveau quand le bateau est d’un autre côté.",
  "anchorSetup.marksSmall":
    "Les points ne sont qu’à {radius} de leur centre, et cette position est prise à {fromBow} de l’étrave. Laissez d’abord le bateau reculer sur sa chaîne.",
  "anchorSetup.ownNoFix": "Cet appareil n’a pas encore de position GPS — impossible de placer l’ancre d’ici.",
  "anchorSetup.ownFixOld": "La position GPS de cet appareil date de {sec} s — attendez-en une actuelle.",
  "anchorSetup.tooCoarse":
    "Cette position peut être fausse de {accuracy} : c’est trop pour placer l’ancre. Attendez-en une meilleure, ou placez l’ancre sur la carte.",
  "anchorSetup.ownGpsHeldWait":
    "Le GPS de cet appareil garde une même position au lieu de mesurer — attendez qu’elle bouge.",
  "anchorSetup.noPositionFrom": "Pas de position de {source}",
  "anchorSetup.previousLost": "L’ancre précédente n’a pas pu être rétablie. Fixez-en une nouvelle.",
  "anchorSetup.previousTooFar":
    "Le bateau est trop loin de l’ancre précédente pour la rétablir. Fixez-en une nouvelle.",
  "anchorSetup.watchRefused": "La surveillance du mouillage n’a pas accepté cette ancre.",
  "anchorSetup.titleDropTiming": "Moment du mouillage",
  "anchorSetup.chainOutsideAsk":
    "Le bateau est à {dist} de l’ancre, hors d’un cercle de {radius} : l’alarme d’ancre sonne s’il reste dehors.",
  "anchorSetup.draggedCapped":
    "Plus loin que la portée de vos {rode} de ligne de mouillage : l’ancre a sans doute chassé de ~{dragged} pendant la manœuvre",
  "anchorSetup.dragged": "L’ancre a sans doute chassé de ~{dragged} pendant la manœuvre",
  "anchorSetup.scopeBelowMin": "Chaîne/fond ~{scope}:1, sous les {min}:1 souhaités",
  "anchorSetup.bearingSource": "{bearing} · {dist} depuis {source}",
  "anchorSetup.marksCentre": "Centre de vos {count} points",
  "anchorSetup.farOwnHeld":
    "Le GPS de cet appareil garde une même position au lieu de mesurer : la distance à votre bateau est inconnue. Fixer l’ancre ici quand même ?",
  "anchorSetup.farNoFix":
    "Pas encore de position GPS : la distance à votre bateau est inconnue. Fixer l’ancre ici quand même ?",
  "anchorSetup.farOutside":
    "Votre bateau est à {dist} de ce point, hors du cercle de {radius}. L’alarme sonnera en quelques secondes. La fixer quand même ?",
  "anchorSetup.farBeyondRode":
    "Votre bateau est à {dist} de ce point, plus loin que la portée de vos {rode} de ligne de mouillage. Votre ancre est-elle vraiment ici ?",
  "anchorSetup.warnOutside": "Votre bateau est hors de ce cercle — l’alarme sonnerait",
  "anchorSetup.warnBeyondRode": "Plus loin de votre bateau que la portée de vos {rode} de ligne de mouillage",
  "anchorSetup.enterBearing": "Entrez le relèvement de l’ancre, de 0 à 359°.",
  "anchorSetup.enterDistance": "Entrez la distance de l’ancre.",
  "anchorSetup.variationExpired":
    "La déclinaison magnétique n’est pas connue à la date d’aujourd’hui — entrez un relèvement vrai.",
  "anchorSetup.variationPole":
    "Trop près d’un pôle magnétique pour un relèvement au compas — entrez un relèvement vrai.",
  "anchorSetup.ownNoAccuracy":
    "La position GPS de cet appareil n’a pas de précision exploitable — attendez-en une meilleure.",
  "anchorSetup.sourceNoAccuracy":
    "{source} n’indique pas sa précision — impossible de placer l’ancre d’après cette position",
  "anchorSetup.dropTapMark": "Appui sur « Mouiller »",
  "anchorSetup.dropMark": "Mouillage",
  "anchorSetup.dropStartAsk": "Quand l’ancre a-t-elle commencé à descendre ?",
  "anchorSetup.noFixHere": "Pas de position GPS ici",
  "anchorSetup.noFixAtLanding": "Pas de position GPS à l’arrivée au fond",
  "anchorSetup.anchorInUse": "L’ancre actuelle",
  "anchorSetup.anchorMoves": "L’ancre se déplace de {moved} · cercle {radius}",
  "anchorSetup.atDropTap": "À l’appui sur « Mouiller »",
  "anchorSetup.beforeDropTap": "{span} avant l’appui sur « Mouiller »",
  "anchorSetup.afterDropTap": "{span} après l’appui sur « Mouiller »",
  "anchorSetup.spanSeconds": "{sec} s",
  "anchorSetup.spanMinutes": "{min} min {sec} s",
  "anchorSetup.depthUnknown": "Profondeur inconnue ; pas de temps de descente",
  "anchorSetup.payOutUnknown": "Vitesse de filage inconnue ; pas de temps de descente",
  "anchorSetup.landsAfterDrop": "Au fond ~{sec} s après avoir mouillé",
  "anchorSetup.landsAfterDropTrackEnds": "Au fond ~{sec} s après avoir mouillé · la trace s’arrête avant",
  "anchorSetup.anchorMoved": "Ancre déplacée de {moved}",
  "anchorSetup.next": "Suivant",
  "anchorSetup.placeOnChartInstead": "Plutôt la placer sur la carte",
  "anchorSetup.backedDownAsk": "Quand aviez-vous fini de reculer ?",
  "anchorSetup.noFixAtDrop": "Pas de position GPS au moment du mouillage",
  "anchorSetup.agoSeconds": "il y a {sec} s",
  "anchorSetup.agoMinutes": "il y a {min} min",
  "anchorSetup.setPutsAnchor": "« Fixer » met l’ancre au point ambré, cercle {radius}",
  "anchorSetup.backFromDrop": "{dist} en arrière du point de mouillage",
  "anchorSetup.noPositionFromBoatGps": "Pas de position du GPS du bateau",
  "anchorSetup.noBoatFixFor": "Pas de position du GPS du bateau pendant {span} après le mouillage",
  "anchorSetup.noHeadingFor": "Pas de cap des instruments pendant {span} après le mouillage",
};
