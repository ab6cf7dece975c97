/*
 * Gives Greek wording for the limits a device or browser sets: notifications on a locked screen,
 * speech and volume, which tab holds the anchor alarm, full storage, and instrument links. Several
 * texts pair the limit with what the reader can do about it, such as closing the other tab or
 * allowing location at all times. It is a table of strings looked up by key, with the English one
 * used only as a type.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * noStorage and storageFailed continue cannotRun after its colon, in place of {why}; an error of
 * "denied" ends the line with "δεν μπόρεσε να ανοίξει τον χώρο αποθήκευσής του (denied)". That is
 * why they start in lower case, as do the fragments needsVessel and plotterViaApp. The raised dot
 * after χάρτη in otherTab is the Greek semicolon, not a separator.
 */
export const elNative: Translation<"el", typeof native> = {
  "native.openSettings": "Άνοιγμα ρυθμίσεων Android",
  "native.fullScreenOff":
    "Οι κλήσεις και οι συναγερμοί δεν μπορούν να ανάψουν την κλειδωμένη οθόνη: πατήστε για να επιτρέψετε ειδοποιήσεις πλήρους οθόνης.",
  "native.quietCalls": "Οι κλήσεις πληρώματος να χτυπούν και στο «Μην ενοχλείτε»",
  "native.speech.browserCannotSpeak": "Αυτό το πρόγραμμα περιήγησης δεν μπορεί να μιλήσει",
  "native.speech.browserNoVolume": "Αυτό το πρόγραμμα περιήγησης δεν μπορεί να διαβάσει την ένταση",
  "native.speech.engineNotReady": "Η εκφώνηση αυτής της συσκευής δεν είναι έτοιμη",
  "native.speech.mediaVolumeOff": "Η ένταση πολυμέσων είναι κλειστή",
  "native.speech.couldNotCheck": "Η εκφώνηση αυτής της συσκευής δεν μπόρεσε να ελεγχθεί",
  "native.core.cannotRun": "Ο συναγερμός άγκυρας δεν λειτουργεί σε αυτό το πρόγραμμα περιήγησης: {why}",
  "native.core.noStorage": "δεν έχει δικό του χώρο αρχείων (ιδιωτική περιήγηση ή παλιό πρόγραμμα)",
  "native.core.storageFailed": "δεν μπόρεσε να ανοίξει τον χώρο αποθήκευσής του ({error})",
  "native.core.otherTab":
    "Ο συναγερμός άγκυρας λειτουργεί στην άλλη καρτέλα του Quillomarn. Αυτή δείχνει μόνο τον χάρτη· κλείστε την άλλη και αναλαμβάνει αυτή",
  "native.core.silentTab":
    "Η άλλη καρτέλα του Quillomarn έχει τον συναγερμό άγκυρας και δεν απαντά πια. Κλείστε την και αναλαμβάνει αυτή",
  "native.core.keepInFront":
    "Κρατήστε αυτή την καρτέλα μπροστά: μια κρυμμένη καρτέλα δεν παίρνει θέση, και κανείς δεν επιτηρεί.",
  "native.core.bringTabBack":
    "Φέρτε αυτή την καρτέλα ξανά μπροστά: σε κρυμμένη καρτέλα το πρόγραμμα περιήγησης δεν δίνει θέση.",
  "native.core.storageFull":
    "Ο χώρος αυτής της συσκευής είναι γεμάτος: αν ξαναφορτωθεί η σελίδα, η επιτήρηση άγκυρας τελειώνει",
  "native.restartLocation":
    "Για να συνεχίζει ο συναγερμός άγκυρας μετά από ενημέρωση ή επανεκκίνηση, επιτρέψτε την τοποθεσία συνεχώς.",
  "native.allow": "Να επιτρέπεται",
  "native.nmea.needsVessel": "ξεκινά μόλις αυτή η συσκευή είναι σε σκάφος",
  "native.nmea.plotterViaApp": "ένα plotter συνδέεται μέσω της εφαρμογής για υπολογιστή",
  "native.nmea.exportLog": "Εξαγωγή αρχείου οργάνων",
};
