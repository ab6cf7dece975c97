// The browser's caches that the page and its offline worker share, and how a kept answer is told from a fresh one.

export const PAGE_CACHES = {
  /** The names index. */
  data: "quillomarn-data",
  places: "quillomarn-places",
  photos: "quillomarn-photos",
  /** The beginning of the names of the shared tracks' caches. */
  trackPages: "quillomarn-track-",
} as const;

/** "1" on an answer that the offline worker gave from its kept copy because the request asked for that one first. */
export const KEPT_HEADER = "X-Quillomarn-Kept";

/** The names index as it is now, and the files that it names: by search key and hash, so that they never change. */
export const NAMES_INDEX = /\/names\/v1\/search\/index\.json$/;
export const NAMES_FILE = /\/names\/v1\/search\/c\/[^/]+\.tsv\.gz$/;
