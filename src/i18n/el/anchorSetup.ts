/*
 * Supplies the Greek wording for setting an anchor from marks taken around it, a GPS position, a
 * bearing or the chart, and for settling later when it fell and reached the bottom. Refusals say
 * why and often what to try next, questions ask before an anchor goes somewhere doubtful, and
 * short labels name moments around the drop. The reader is addressed in the polite plural. A text
 * is picked by key and its braces are filled by name, so the order of values can follow Greek and
 * differ from other languages.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorSetup } from "../en/anchorSetup.ts";

/**
 * A ";" at the end of a sentence is the Greek question mark, as in dropStartAsk and farNoFix, and
 * not stray punctuation. {source} stands first, before a colon, in noPositionFrom, bearingSource
 * and sourceNoAccuracy, so the name needs no article or case ending. {min} has two meanings:
 * minutes in spanMinutes and agoMinutes, but the smallest wanted chain ratio in scopeBelowMin,
 * where scope 3 and min 4 read "~3:1, κάτω από το 4:1". «Φούντο» in guillemets is the control to
 * press; without them the word means the drop itself.
 */
export const elAnchorSetup: Translation<"el", typeof anchorSetup> = {
  "anchorSetup.marksFound": "Η άγκυρα βρέθηκε: το «Τοποθέτηση άγκυρας» τη βάζει στον χάρτη",
  "anchorSetup.marksNoAccuracy": "Σε ένα σημείο λείπει η ακρίβεια GPS: αναιρέστε το και πάρτε το ξανά.",
  "anchorSetup.marksNeed3": "Χρειάζονται τουλάχιστον 3 σημεία, όσο πιο απλωμένα γύρω από την άγκυρα γίνεται.",
  "anchorSetup.marksUncertain":
    "Η θέση της άγκυρας είναι γνωστή μόνο κατά ±{uncertainty}, ενώ το όριο είναι ±{limit}. Τα σημεία σας καλύπτουν {arc}° του κύκλου: πάρτε κι άλλα, πιο πέρα γύρω.",
  "anchorSetup.marksLine": "Τα σημεία είναι σε ευθεία. Πάρτε νέο σημείο όταν το σκάφος γυρίσει σε άλλη πλευρά.",
  "anchorSetup.marksSmall":
    "Τα σημεία απέχουν μόνο {radius} από το κέντρο τους, και αυτή η θέση μετριέται {fromBow} από την πλώρη. Αφήστε πρώτα το σκάφος να τεντώσει την καδένα.",
  "anchorSetup.ownNoFix": "Αυτή η συσκευή δεν έχει ακόμη θέση GPS: η άγκυρα δεν μπορεί να τοποθετηθεί από εδώ.",
  "anchorSetup.ownFixOld": "Η θέση GPS αυτής της συσκευής είναι {sec} δευτ. παλιά: περιμένετε την τρέχουσα.",
  "anchorSetup.tooCoarse":
    "Αυτή η θέση μπορεί να πέφτει έξω κατά {accuracy}: πάρα πολύ για να τοποθετηθεί η άγκυρα. Περιμένετε καλύτερη ή βάλτε την στον χάρτη.",
  "anchorSetup.ownGpsHeldWait": "Το GPS αυτής της συσκευής κρατά την ίδια θέση χωρίς να μετρά: περιμένετε να κινηθεί.",
  "anchorSetup.noPositionFrom": "{source}: καμία θέση",
  "anchorSetup.previousLost": "Η προηγούμενη άγκυρα δεν μπόρεσε να επανέλθει. Ορίστε νέα.",
  "anchorSetup.previousTooFar": "Το σκάφος είναι πολύ μακριά από την προηγούμενη άγκυρα για να επανέλθει. Ορίστε νέα.",
  "anchorSetup.watchRefused": "Η επιτήρηση άγκυρας δεν δέχτηκε αυτή την άγκυρα.",
  "anchorSetup.titleDropTiming": "Ώρα του φούντου",
  "anchorSetup.chainOutsideAsk":
    "Το σκάφος είναι {dist} από την άγκυρα, έξω από κύκλο {radius}: αν μείνει έξω, ηχεί ο συναγερμός άγκυρας.",
  "anchorSetup.draggedCapped":
    "Πιο μακριά από όσο φτάνουν τα {rode} καδένα και σχοινί που έχετε: μάλλον σύρατε την άγκυρα ~{dragged} ώσπου να πιάσει",
  "anchorSetup.dragged": "Μάλλον σύρατε την άγκυρα ~{dragged} ώσπου να πιάσει",
  "anchorSetup.scopeBelowMin": "Αναλογία καδένας ~{scope}:1, κάτω από το {min}:1 που θέλετε",
  "anchorSetup.bearingSource": "{source}: {bearing} · {dist}",
  "anchorSetup.marksCentre": "Κέντρο των {count} σημείων σας",
  "anchorSetup.farOwnHeld":
    "Το GPS αυτής της συσκευής κρατά την ίδια θέση χωρίς να μετρά, οπότε η απόσταση από το σκάφος είναι άγνωστη. Να τοποθετηθεί η άγκυρα εδώ παρ’ όλα αυτά;",
  "anchorSetup.farNoFix":
    "Δεν υπάρχει ακόμη θέση GPS, οπότε η απόσταση από το σκάφος είναι άγνωστη. Να τοποθετηθεί η άγκυρα εδώ παρ’ όλα αυτά;",
  "anchorSetup.farOutside":
    "Το σκάφος σας είναι {dist} από αυτό το σημείο, έξω από τον κύκλο {radius}. Ο συναγερμός θα ηχήσει σε δευτερόλεπτα. Να τοποθετηθεί παρ’ όλα αυτά;",
  "anchorSetup.farBeyondRode":
    "Το σκάφος σας είναι {dist} από αυτό το σημείο, πιο μακριά από όσο φτάνουν τα {rode} καδένα και σχοινί που έχετε. Είναι σίγουρα εδώ η άγκυρα;",
  "anchorSetup.warnOutside": "Το σκάφος σας είναι έξω από αυτόν τον κύκλο: ο συναγερμός θα ηχούσε",
  "anchorSetup.warnBeyondRode": "Πιο μακριά από το σκάφος από όσο φτάνουν τα {rode} καδένα και σχοινί που έχετε",
  "anchorSetup.enterBearing": "Δώστε τη διόπτευση της άγκυρας, 0 έως 359°.",
  "anchorSetup.enterDistance": "Δώστε την απόσταση από την άγκυρα.",
  "anchorSetup.variationExpired":
    "Η μαγνητική απόκλιση δεν είναι γνωστή για τη σημερινή ημερομηνία: δώστε αληθή διόπτευση.",
  "anchorSetup.variationPole": "Πολύ κοντά σε μαγνητικό πόλο για διόπτευση πυξίδας: δώστε αληθή διόπτευση.",
  "anchorSetup.ownNoAccuracy": "Η θέση GPS αυτής της συσκευής δεν έχει αξιοποιήσιμη ακρίβεια: περιμένετε καλύτερη.",
  "anchorSetup.sourceNoAccuracy": "{source}: δεν δίνει ακρίβεια, οπότε η άγκυρα δεν μπορεί να τοποθετηθεί από εκεί",
  "anchorSetup.dropTapMark": "Πάτημα «Φούντο»",
  "anchorSetup.dropMark": "Φούντο",
  "anchorSetup.dropStartAsk": "Πότε άρχισε να πέφτει η άγκυρα;",
  "anchorSetup.noFixHere": "Εδώ χωρίς θέση GPS",
  "anchorSetup.noFixAtLanding": "Χωρίς θέση GPS όταν η άγκυρα έφτασε στον βυθό",
  "anchorSetup.anchorInUse": "Η άγκυρα σε χρήση",
  "anchorSetup.anchorMoves": "Η άγκυρα μετακινείται {moved} · κύκλος {radius}",
  "anchorSetup.atDropTap": "Στο πάτημα «Φούντο»",
  "anchorSetup.beforeDropTap": "{span} πριν από το πάτημα «Φούντο»",
  "anchorSetup.afterDropTap": "{span} μετά το πάτημα «Φούντο»",
  "anchorSetup.spanSeconds": "{sec} δευτ.",
  "anchorSetup.spanMinutes": "{min} λ. {sec} δευτ.",
  "anchorSetup.depthUnknown": "Άγνωστο βάθος: χωρίς χρόνο καθόδου",
  "anchorSetup.payOutUnknown": "Άγνωστη ταχύτητα καδένας: χωρίς χρόνο καθόδου",
  "anchorSetup.landsAfterDrop": "Στον βυθό ~{sec} δευτ. μετά το φούντο",
  "anchorSetup.landsAfterDropTrackEnds": "Στον βυθό ~{sec} δευτ. μετά το φούντο · το ίχνος τελειώνει πιο πριν",
  "anchorSetup.anchorMoved": "Η άγκυρα μετακινήθηκε {moved}",
  "anchorSetup.next": "Επόμενο",
  "anchorSetup.placeOnChartInstead": "Τοποθέτηση στον χάρτη",
  "anchorSetup.backedDownAsk": "Πότε τελειώσατε τα ανάποδα;",
  "anchorSetup.noFixAtDrop": "Χωρίς θέση GPS στο φούντο",
  "anchorSetup.agoSeconds": "πριν από {sec} δευτ.",
  "anchorSetup.agoMinutes": "πριν από {min} λ.",
  "anchorSetup.setPutsAnchor": "Το «Έπιασε» βάζει την άγκυρα στην πορτοκαλί κουκκίδα, κύκλος {radius}",
  "anchorSetup.backFromDrop": "{dist} πίσω από το φούντο",
  "anchorSetup.noPositionFromBoatGps": "Καμία θέση από το GPS σκάφους",
  "anchorSetup.noBoatFixFor": "Καμία θέση από το GPS σκάφους για {span} μετά το φούντο",
  "anchorSetup.noHeadingFor": "Καμία κατεύθυνση πλώρης από τα όργανα για {span} μετά το φούντο",
};
