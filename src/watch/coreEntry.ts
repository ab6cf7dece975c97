// The watch core as a script: loaded by a host, it publishes these exports as the global `QuillomarnWatchCore`.
import { CORE_ENGLISH } from "../i18n/coreEnglish.ts";
import { useEnglish } from "../i18n/index.ts";

export { create, version } from "./core/idleWatchCore.ts";

useEnglish(CORE_ENGLISH);
