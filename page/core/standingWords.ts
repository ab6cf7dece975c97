// Why this page's watch core does not run, in words.
import { t } from "../../src/i18n/index.ts";
import type { CoreStanding } from "./coreHandle.ts";

/** Nothing while it runs, or starts in good time. */
export function standingWords(standing: CoreStanding): string | null {
  switch (standing.state) {
    case "other-tab":
      return t("native.core.otherTab");
    case "silent-tab":
      return t("native.core.silentTab");
    case "failed": {
      const { error } = standing;
      const why = error === null ? t("native.core.noStorage") : t("native.core.storageFailed", { error });
      return t("native.core.cannotRun", { why });
    }
    case "starting":
      return standing.silentS === undefined ? null : t("core.coreLagLine", { s: standing.silentS });
    default:
      return null;
  }
}
