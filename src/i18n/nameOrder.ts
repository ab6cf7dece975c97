// Names in the order of the shown language. Keys, ids and files never follow it.
import { lang } from "./index.ts";

let order: { readonly lang: string; readonly compare: (a: string, b: string) => number } | null = null;

/** For sorting. Not in the watch core: a phone's script engine has no collator. */
export function compareNames(a: string, b: string): number {
  const shown = lang();
  if (order?.lang !== shown) order = { lang: shown, compare: new Intl.Collator(shown, { numeric: true }).compare };
  return order.compare(a, b);
}
