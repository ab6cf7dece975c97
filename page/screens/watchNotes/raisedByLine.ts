// Says who on the crew raised the anchor, where no console does: whoever slept by its alarm must learn that it is off.
import { t } from "../../../src/i18n/index.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import type { PageAnchorWatch } from "../../model/anchor/pageAnchorWatch.ts";

const LINE = "raised anchor";

export function followRaises(watch: Pick<PageAnchorWatch, "onEvent">, status: Pick<StatusStack, "show">): void {
  const clear = () => status.show(LINE, null);
  watch.onEvent(({ type, action, by }) => {
    if (type !== "anchor") return;
    if (action === "raise" && typeof by === "string") {
      const press = { title: () => t("anchorConsole.noted"), run: clear };
      status.show(LINE, () => `${t("anchorConsole.raised")} · ${by}`, "warn", press);
    } else if (action === "drop" || action === "restore") clear();
  });
}
