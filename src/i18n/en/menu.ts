export const menu = {
  // the question, on the boat's page and beside messages, whether this device may notify, and its two answers
  "menu.notify.ask.boat": "Let this device notify you of your boat’s crew and messages?",
  "menu.notify.ask.messages": "Let this device notify you of new messages?",
  "menu.notify.ask.notNow": "Not now",
  "menu.notify.ask.allow": "Allow",
  // the names of pages
  "menu.sharing": "Sharing",
  "menu.myBoat": "My boat",
  "menu.yourPlaces": "Your places",
  "menu.blockedPeople": "Blocked people",
  "menu.vessels": "Vessels",
  "menu.onBoard": "On board",
} as const;
