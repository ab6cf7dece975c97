// Keeps records that the user has on all devices in step with the account.
import { t } from "../../../src/i18n/index.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { reworded } from "../../elements/view.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import type { AccountRecords, OwnRecord } from "../../model/records/accountRecords.ts";
import type { PageParts } from "../pageParts.ts";

type Synced = Pick<AccountRecords<OwnRecord>, "setAccount" | "syncNow" | "heard" | "onChange" | "storeFails">;

/**
 * `stores`: by their streams. The account's other devices, a network that came back, and a page that was out of sight:
 * each is time to look.
 */
export function keepSynced(
  { status, watch }: Pick<PageParts, "status" | "watch">,
  stores: Readonly<Record<string, Synced>>,
): void {
  const all = Object.values(stores);
  const take = () => {
    const { ownerId, snapshot } = accountStore;
    for (const store of all) store.setAccount(ownerId, snapshot.user !== null);
  };
  accountStore.subscribe(take);
  take();
  // Wherever the edit was made, the user hears that it does not stand yet.
  const tellUnstored = () => {
    const isUnstored = Object.values(stores).some(({ storeFails }) => storeFails);
    status.show("own records", isUnstored ? t("plans.notStored") : null);
  };
  for (const store of Object.values(stores)) store.onChange(tellUnstored);
  reworded.add(tellUnstored);
  const syncNow = () => {
    for (const store of all) void store.syncNow();
  };
  addEventListener("online", syncNow);
  addEventListener("offline", syncNow);
  document.addEventListener("visibilitychange", () => document.visibilityState === "visible" && syncNow());
  for (const [stream, store] of Object.entries(stores)) onChangedRecords(watch.core, [stream], () => store.heard());
}
