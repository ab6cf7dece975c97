// The watch core as a script: loaded by a host, it publishes these exports as the global `QuillomarnWatchCore`.
import { CORE_ENGLISH } from "../i18n/coreEnglish.ts";
import { useEnglish } from "../i18n/index.ts";

export { nativeLoop } from "../phone/nativeLoop.ts";
// For a phone's program, which steps the core by turns.
export { openNativeTurns as nativeHost } from "../phone/openNativeTurns.ts";
export { create, version } from "./core/idleWatchCore.ts";
// For a host that runs this script alone: what to sound, say and show by itself when the core falls silent.
export { DeadCoreGuard } from "./host/guards.ts";
export { GUARDS } from "./host/guardTimings.ts";
export { SMOKE_CYCLE, TIMBRE } from "./present/alarmSound.ts";
export { LOST, VOICE } from "./present/alarmWords.ts";
export { DEADMAN } from "./present/deadman.ts";

useEnglish(CORE_ENGLISH);
