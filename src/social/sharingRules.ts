// Who may see whom, how far, how long and how often: the rules that page and backend both go by.

const DAY_MS = 86_400_000;

export const SHARES = ["crew", "friends", "nearby", "everyone"] as const;
/** Who sees a boat; each one includes those before it. */
export type Share = (typeof SHARES)[number];

/** The choices under which they see the boat. */
export const sharesSeenBy = (audience: Share): readonly Share[] => SHARES.slice(SHARES.indexOf(audience));
export const isSeenBy = (audience: Share, share: Share): boolean => SHARES.indexOf(share) >= SHARES.indexOf(audience);

export const SHARING = {
  /** Boats within this distance are "nearby". */
  nearbyM: 5000,
  /** No boat is faster. One that seems to be shows herself to nobody, and sees no others, until she was slower for a while. */
  fastestMps: 40,
  doubtedMs: 300_000,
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
  /** From here on the words are counted while one writes. */
  wordsCountedFrom: 3600,
  logPhotos: 10,
  tagsOfPhoto: 20,
  requestsADay: 20,
  openRequests: 50,
  follows: 500,
  postsADay: 10,
  entriesADay: 30,
  tagsADay: 100,
} as const;
