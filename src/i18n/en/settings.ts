/**
 * English settings texts: {draft} and {length} stand for the sizes assumed until set, and {unit}
 * goes inside both field labels.
 */
export const settings = {
  "settings.gpsAntennaNotSet": "Set the GPS antenna position (Vessels) for Boat GPS",
  "settings.boatSize.ask":
    "How deep is your keel, and how long is your boat? The alarms need them. Until you set them they assume {draft} and {length}.",
  "settings.boatSize.draft": "Draft ({unit})",
  "settings.boatSize.length": "Length ({unit})",
} as const;
