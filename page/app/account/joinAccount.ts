// Joins the account's pages.
import type { OutboxItem } from "../../../src/account/outboxItem.ts";
import { watchAfterSignOut } from "../../../src/account/signOutWarning.ts";
import { kindNoun } from "../../../src/deviceNames.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksMadeElsewhere } from "../../model/account/blockedPeople.ts";
import { fileMessages } from "../../model/chat/media/fileMessages.ts";
import { crewSignOutLines } from "../../model/crew/crewQuestions.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { AccountPage } from "../../screens/account/pages/accountPage.ts";
import { BlockedPeoplePage } from "../../screens/account/pages/blockedPeoplePage.ts";
import { ContactEditor } from "../../screens/account/pages/contactEditor.ts";
import { ProfileEditor } from "../../screens/account/pages/profileEditor.ts";
import type { PageParts } from "../pageParts.ts";
import { accountEdits, profileHandle } from "./accountEdits.ts";

export function joinAccount({ crew, menu, tasks, watch }: PageParts): void {
  const account = accountStore;
  const edits = accountEdits;
  addEventListener("online", () => void edits.push());
  onChangedRecords(watch.core, ["profiles", "account_contacts"], () => void account.refreshProfile());
  const readBlocks = blocksMadeElsewhere();
  onChangedRecords(watch.core, ["blocks"], (isTold) => void (account.snapshot.user && readBlocks(isTold)));
  const leave = () => tasks.close();
  const isPost = ({ rpc }: OutboxItem) => rpc !== "set_contributor_since";
  const unsentWrites = () => outbox.items().filter(isPost).length + photoStore.waitingCount;
  const crewLines = () => crewSignOutLines(crew.view, kindNoun(crew.view.self.kind));
  const unsentMessages = () => (watch.core.watchState?.chat?.unsent ?? 0) + fileMessages.waiting().length;
  const afterSignOut = () => watchAfterSignOut(watch.core.watchState?.armed, Boolean(crew.view.crew?.anchor));
  const asked = {
    ...{ isAtAnchor: () => Boolean(watch.core.watchState?.armed?.anchor), watchAfterSignOut: afterSignOut },
    ...{ crewLines, unsentMessages, unsentWrites },
    ...{ relay: () => crew.view, followRelay: (changed: () => void) => crew.subscribe(changed) },
  };
  menu.add(new AccountPage({ account, edits, ...asked, leave }).menuPage);
  menu.add(new ProfileEditor(account, edits, profileHandle).menuPage);
  menu.add(new ContactEditor(account, edits).menuPage);
  menu.add(new BlockedPeoplePage(account).menuPage);
}
