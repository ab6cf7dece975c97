// What kind of device this is, as its crew is told.

/** One that names itself otherwise counts as a laptop. */
export function deviceKind({ userAgent, maxTouchPoints }: Pick<Navigator, "userAgent" | "maxTouchPoints">): string {
  if (/iPhone|iPod/.test(userAgent)) return "iPhone";
  // A tablet of theirs asks for the pages of computers, which have no touch screens.
  if (/iPad/.test(userAgent) || (/Macintosh/.test(userAgent) && maxTouchPoints > 1)) return "iPad";
  if (/Android/.test(userAgent)) return /Mobile/.test(userAgent) ? "Android phone" : "Android tablet";
  return "laptop";
}
