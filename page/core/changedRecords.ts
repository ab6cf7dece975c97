// Hears that another device of the account changed records, or that it may have.
import { isRecord } from "../../src/json.ts";
import type { AccountChanges } from "../../src/watch/crew/account/accountInbox.ts";
import type { Release } from "../../storage/listeners.ts";
import type { CoreHandle } from "./coreHandle.ts";

/** `tables`: whose records count. */
export function onChangedRecords(
  core: Pick<CoreHandle, "onWatchState">,
  tables: readonly string[],
  hear: () => void,
): Release {
  let seen: AccountChanges | undefined;
  const isOurs = (frame: unknown) =>
    isRecord(frame) && frame.family === "records" && tables.some((table) => table === frame.stream);
  return core.onWatchState(({ inbox }) => {
    if (!inbox || inbox === seen) return;
    const isNewLink = inbox.generation !== seen?.generation;
    seen = inbox;
    if (isNewLink || inbox.frames.some(isOurs)) hear();
  });
}
