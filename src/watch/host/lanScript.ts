// The crew's local line as a script for a phone: it publishes these exports as the global `QuillomarnWatchCore`.
export { GUARDS } from "./guardTimings.ts";
export { createLanPolicy } from "./lan.ts";
