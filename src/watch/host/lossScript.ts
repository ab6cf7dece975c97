// A phone's guard over its watch as a script: it publishes these exports as the global `QuillomarnWatchCore`.
export { GUARDS } from "./guardTimings.ts";
export { createWatchLoss } from "./loss/watchLoss.ts";
