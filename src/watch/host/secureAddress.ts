// Where a sign-in may be sent.
import { RELAY_URL } from "./net.ts";

/** A build whose own relay is on this machine also takes a server there. */
const IS_LOCAL_BUILD = /^ws:\/\/127\.0\.0\.1:\d/.test(RELAY_URL);
const LOCAL_URL = /^http:\/\/127\.0\.0\.1:\d{1,5}(\/|$)/;

/** Over any other address whoever shares the network could read it. */
export const isSecureAddress = (url: string): boolean =>
  url.startsWith("https://") || (IS_LOCAL_BUILD && LOCAL_URL.test(url));
