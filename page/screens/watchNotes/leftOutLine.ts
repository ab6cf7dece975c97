// Says which anchorings no track's log has: there was no page to put them there, for too many nights.
import { dayRange } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import { timeHere } from "../../model/timeHere.ts";

export function followLeftOut(core: Pick<CoreHandle, "onWatchState" | "command">, status: Pick<StatusStack, "show">) {
  // Starts at 0, so a core that has nothing left out never touches the status line.
  let shown = 0;
  core.onWatchState(({ drag }) => {
    // A missing `drag` or `marksLeftOut` counts as 0: after a count of 3 such a state takes the
    // line away.
    const { count = 0, from = 0, to = 0 } = drag?.marksLeftOut ?? {};
    if (count === shown) return;
    shown = count;
    // Worked out when the line is read, so the dates follow the present day and language.
    const when = () => dayRange(timeHere(from), timeHere(to), timeHere(Date.now()));
    const words = () => t("anchorConsole.notInLog", { n: count, when: when() });
    const press = {
      title: () => t("anchorConsole.noted"),
      // Pressing only tells the core; the line goes when a later state brings the count 0.
      run: () => core.command({ type: "anchor.left-out-seen" }),
    };
    status.show("anchors left out", count > 0 ? words : null, "warn", press);
  });
}
