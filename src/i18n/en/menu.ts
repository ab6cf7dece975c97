export const menu = {
  "menu.sharing": "Sharing",
  "menu.myBoat": "My boat",
  "menu.yourPlaces": "Your places",
  "menu.blockedPeople": "Blocked people",
  "menu.vessels": "Vessels",
  "menu.onBoard": "On board",
} as const;
