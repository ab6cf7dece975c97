// How far, how long and how often people show themselves to one another: what page and backend both go by.

const DAY_MS = 86_400_000;

export const SHARES = ["crew", "friends", "nearby", "everyone"] as const;
/** Who sees a boat; each one includes those before it. */
export type Share = (typeof SHARES)[number];

export const SHARING = {
  /** Boats within this distance are "nearby". */
  nearbyM: 5000,
  /** A boat is live for so long after her last position. */
  liveMs: 300_000,
  /** Silent, she stays where she was for so long. */
  staysMs: 28 * DAY_MS,
  /** A log entry's spot shows to others after this. */
  spotAfterMs: DAY_MS,
  friendLinkMs: 7 * DAY_MS,
  /** After the boat last sent her position. */
  liveLinkMs: 7 * DAY_MS,
} as const;

export const POST_LIFE = {
  /** After the last comment. */
  quietMs: 7 * DAY_MS,
  longestMs: 30 * DAY_MS,
  /** For its author, and for who wrote a comment. */
  remembersMs: 30 * DAY_MS,
} as const;

export const POST_KINDS = ["warning", "question", "event", "crew_wanted", "crew_available"] as const;
export type PostKind = (typeof POST_KINDS)[number];

export const SOCIAL_LIMITS = {
  titleLength: 80,
  wordsLength: 4000,
  logPhotos: 10,
  tagsOfPhoto: 20,
  requestsADay: 20,
  openRequests: 50,
  follows: 500,
  postsADay: 10,
  entriesADay: 30,
  tagsADay: 100,
} as const;
