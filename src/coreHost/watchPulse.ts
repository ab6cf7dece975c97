// How the tab that watches tells the browser's other tabs that it does.

export const WATCH_PULSE = {
  channel: "quillomarn-watch-pulse",
  everyMs: 10_000,
  /** A tab that hears none for so long counts the watch as stopped. */
  silentMs: 60_000,
} as const;
