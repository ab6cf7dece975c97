// Joins the account's vessels: the same on all its devices, each with her settings.
import { backendClient } from "../backend/backendClient.ts";
import { onChangedRecords } from "../core/changedRecords.ts";
import { isWatching } from "../core/coreHandle.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { BoatSettingsSync } from "../model/vessels/boatSettingsSync.ts";
import { AccountVessels } from "../screens/account/pages/accountVessels.ts";
import type { PageParts } from "./pageParts.ts";

export function joinVessels({ menu, settings, watch }: PageParts): void {
  const { core } = watch;
  const { vessels } = settings;
  /** A crew has her settings from its captain, and a watch goes by those that it began with. */
  const mayChangeActive = () => core.watchState?.crew?.crew === null && !isWatching(core);
  const online = () => navigator.onLine;
  const sync = new BoatSettingsSync({ vessels, client: backendClient, online, mayChangeActive });

  const take = () => sync.setAccount(accountStore.snapshot.user?.id ?? null);
  accountStore.subscribe(take);
  take();
  addEventListener("online", () => void sync.syncNow());
  addEventListener("offline", () => void sync.syncNow());
  onChangedRecords(core, ["vessels"], () => sync.heard());
  let mayChange = false;
  core.onWatchState(() => {
    const now = mayChangeActive();
    if (now === mayChange) return;
    mayChange = now;
    if (!now) return;
    vessels.followCrew(null, true);
    // What another device changed meanwhile has waited.
    sync.heard();
  });
  menu.add(new AccountVessels(settings, sync).menuPage);
}
