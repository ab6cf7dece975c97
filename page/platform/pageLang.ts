// Which language the page shows. The first-paint script asks it too.
import { firstLang, type Lang, langOf } from "../../src/i18n/languages.ts";
import { deviceTexts } from "./deviceTexts.ts";

const KEY = "quillomarn:lang";

/** The user's own choice; nothing while the page follows the device. */
export const chosenLang = (): Lang | null => langOf(deviceTexts.getItem(KEY));
export const deviceLang = (): Lang => firstLang(navigator.languages);
export const pageLang = (): Lang => chosenLang() ?? deviceLang();

/** Null follows the device. */
export function keepLang(lang: Lang | null): void {
  if (lang === null) deviceTexts.removeItem(KEY);
  else deviceTexts.setItem(KEY, lang);
}
