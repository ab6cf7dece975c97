// What vessels are called where several stand side by side: those of one name, or without any, by what else is known of them.
import { t } from "../../../src/i18n/index.ts";
import type { Vessel } from "../../../src/settings/vessels/vessel.ts";
import { fmtLen } from "../../../src/units.ts";

type Named = Pick<Vessel, "id" | "name"> & Partial<Pick<Vessel, "crew" | "settings">>;

/** By their ids. `unnamed`: the words for one without a name. */
export function vesselNames(
  vessels: readonly Named[],
  unnamed = t("account.vessel.unnamed"),
): ReadonlyMap<string, string> {
  const nameOf = ({ name }: Named) => name.trim() || unnamed;
  const known: readonly ((vessel: Named) => string)[] = [
    ({ settings }) => (settings?.loa ? fmtLen(settings.loa) : ""),
    ({ settings }) => (settings?.draft ? `${t("settings.draft")} ${fmtLen(settings.draft)}` : ""),
    ({ crew }) => crew?.captain ?? "",
  ];
  return new Map(
    vessels.map((vessel) => {
      const alike = vessels.filter((other) => nameOf(other) === nameOf(vessel));
      const apart = known.flatMap((factOf) => {
        const fact = factOf(vessel);
        return fact !== "" && alike.some((other) => factOf(other) !== fact) ? [fact] : [];
      });
      return [vessel.id, [nameOf(vessel), ...apart].join(" · ")];
    }),
  );
}
