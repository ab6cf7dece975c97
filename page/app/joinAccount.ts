// Joins the account's page.
import { isWatching } from "../core/coreHandle.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { AccountPage } from "../screens/account/pages/accountPage.ts";
import type { PageParts } from "./pageParts.ts";

/**
 * The watch is asked for at each call, so the page also learns of one set after joining; leaving
 * closes the open task.
 */
export function joinAccount({ menu, tasks, watch }: PageParts): void {
  const leave = () => tasks.close();
  menu.add(new AccountPage({ account: accountStore, isWatching: () => isWatching(watch.core), leave }).menuPage);
}
