// What the page itself says of a connection, as codes: the user reads the words that `instrumentStatusText` has for them.

/** The Signal K server waits for somebody to approve this device. */
export const ACCESS_WAITS = "signalk-access-waits";
export const ACCESS_DENIED = "signalk-access-denied";
/** The browser lets a secure page reach no plain server. */
export const SECURE_PAGE = "signalk-secure-page";
/** The connection could not be started, for a reason that has no words. */
export const START_FAILED = "instruments-start-failed";
/** Such a connection needs the phone's or the desktop's application. */
export const NEEDS_APP = "instruments-need-app";
