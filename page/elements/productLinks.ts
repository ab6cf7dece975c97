// The product's own links: what they open, how they are written, and how a scanned or pasted text is read as one.
// What a link carries stands behind the "#", which no server is told.
import { siteRoot } from "../backend/buildSettings.ts";

/** The page of the site that opens each kind. Those that need the application go through the join page. */
const PAGES = {
  crew: "join.html",
  flotilla: "join.html",
  friend: "join.html",
  person: "join.html",
  trip: "join.html",
  live: "live.html",
  profile: "profile.html",
  track: "track.html",
} as const;

export type ProductLinkKind = keyof typeof PAGES;

/** What opens each kind of link in the application. */
export type LinkOpeners = { [Kind in ProductLinkKind]?: (code: string, link: ProductLink) => void };

export interface ProductLink {
  readonly kind: ProductLinkKind;
  /** The invite, join code, token or id that the link carries. */
  readonly code: string;
  /** Whoever opens a person's link also wants to follow them. */
  readonly follow: boolean;
}

/** Longer texts than a crew's invite are no links of ours. */
const MAX_LENGTH = 8192;

const isKind = (name: string): name is ProductLinkKind => Object.hasOwn(PAGES, name);

function productLink(kind: ProductLinkKind, code: string, follow = false): string {
  return `${siteRoot}/${PAGES[kind]}#${kind}=${encodeURIComponent(code)}${follow ? "&follow=1" : ""}`;
}

/** Invites to a crew, a flotilla or a friendship. */
export const joinLink = (kind: "crew" | "flotilla" | "friend", code: string): string => productLink(kind, code);

/** Where anybody can follow a boat, without an account. */
export const liveLinkAddress = (token: string): string => productLink("live", token);

/** Where anybody reads what somebody shows to all. `handle`: the name that the person chose for it. */
export const profileLinkAddress = (handle: string): string => productLink("profile", handle);

export const trackLinkAddress = (token: string): string => productLink("track", token);

export const personLink = (id: string, follow: boolean): string => productLink("person", id, follow);

export const tripLink = (id: string): string => productLink("trip", id);

/** Reads the part behind the "#", as the join page hands it to the application. */
export function readLinkFragment(fragment: string): ProductLink | null {
  const fields = new URLSearchParams(fragment.replace(/^#/, "").replaceAll("+", "%2B"));
  for (const [kind, code] of fields) {
    if (isKind(kind) && code !== "") return { kind, code, follow: fields.get("follow") === "1" };
  }
  return null;
}

/** Nothing for any other text, also for a link to another site that looks like ours. */
export function readProductLink(text: string): ProductLink | null {
  const address = text.trim();
  if (address.length > MAX_LENGTH || !address.startsWith(`${siteRoot}/`)) return null;
  const hash = address.indexOf("#");
  const link = hash < 0 ? null : readLinkFragment(address.slice(hash));
  return link && address.slice(siteRoot.length + 1, hash) === PAGES[link.kind] ? link : null;
}
