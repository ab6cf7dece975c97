// Says that nobody is warned of other vessels, though some are heard: the own boat's speed or place is not known.
import { t } from "../../../src/i18n/index.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { StatusStack } from "../../layout/statusStack.ts";

export function followVesselWatch(
  core: Pick<CoreHandle, "onWatchState">,
  status: Pick<StatusStack, "show">,
): ReturnType<CoreHandle["onWatchState"]> {
  return core.onWatchState(({ collision }) => {
    const missing = collision && collision.judging.length > 0 ? collision.missing : undefined;
    status.show("vessels", missing ? t(`chart.vesselsUnwatched.${missing}`) : null);
  });
}
