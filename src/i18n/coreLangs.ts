// The watch core's switch between languages and between voices.
import type { Table } from "./catalogue.ts";
import { CORE } from "./coreTables.ts";
import { lang, setLang, setVoice, voiceLang } from "./index.ts";
import { type Lang, langOf, primarySubtag } from "./languages.ts";

const tableOf = (lang: Lang): Table | undefined => (lang === "en" || lang === "xx" ? undefined : CORE[lang]);

/** The device's speech voice: its language, and the tag to ask for it by. */
let deviceVoice: Lang | null = null;
let deviceTag: string | null = null;

/** Words everything in that tag's language, English if there is none. Answers whether the language changed. */
export function useCoreLang(tag: string | null | undefined): boolean {
  const next = langOf(tag) ?? "en";
  if (next === lang()) return false;
  setLang(next, tableOf(next));
  speakIn(deviceVoice);
  return true;
}

/** Takes the device's speech voice. Answers whether what is spoken, or the voice asked for, changed. */
export function useVoiceLang(tag: string | null | undefined): boolean {
  const before = [voiceLang(), deviceTag];
  const found = langOf(tag);
  deviceVoice = found === "xx" ? null : found;
  deviceTag = !tag || deviceVoice === null ? null : primarySubtag(tag) === deviceVoice ? tag : deviceVoice;
  speakIn(deviceVoice);
  return voiceLang() !== before[0] || deviceTag !== before[1];
}

/** Speaks in that language; where it is the shown one, spoken words are the shown ones in the device's voice. */
export function speakIn(voice: Lang | null): void {
  if (voice === null) setVoice(null);
  else setVoice(voice === lang() ? null : voice, tableOf(voice), deviceTag ?? voice);
}

/** The tag that the core's snapshot keeps for the device's voice. */
export const savedVoice = (): string | null => deviceTag;
