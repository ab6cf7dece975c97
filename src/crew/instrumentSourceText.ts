// How a reading names the device of the crew that relayed it.
import { t } from "../i18n/index.ts";

export function crewInstrumentSourceText(label: string, source?: { readonly name: string } | null): string {
  return source ? t("crewCore.name.via", { label, name: source.name || t("crewCore.name.crew") }) : label;
}
