// What a phone asks about its logs, as a script: it publishes these exports as the global `QuillomarnWatchCore`. The
// script's first line holds the limits.
import { CORE_ENGLISH } from "../../i18n/coreEnglish.ts";
import { useEnglish } from "../../i18n/index.ts";

export { GUARDS } from "./guardTimings.ts";
export { LOG_LIMITS } from "./log/logLimits.ts";
export { createLogPolicy } from "./log/logPolicy.ts";

useEnglish(CORE_ENGLISH);
