// The choice of a phone's way to the internet as a script: it publishes these exports as the global `QuillomarnWatchCore`.
export { GUARDS } from "./guardTimings.ts";
export { createInternetPolicy } from "./internet.ts";
