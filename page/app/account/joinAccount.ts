// Joins the account's pages.
import { watchAfterSignOut } from "../../../src/account/signOutWarning.ts";
import { kindNoun } from "../../../src/deviceNames.ts";
import { t } from "../../../src/i18n/index.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksMadeElsewhere } from "../../model/account/blockedPeople.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import type { ProfileEdits } from "../../model/account/profileEdits.ts";
import { fileMessages } from "../../model/chat/media/fileMessages.ts";
import { crewSignOutLines } from "../../model/crew/crewQuestions.ts";
import type { UnsentWrite } from "../../model/social/unsentWrites.ts";
import { AccountPage } from "../../screens/account/pages/accountPage.ts";
import { BlockedPeoplePage } from "../../screens/account/pages/blockedPeoplePage.ts";
import { ContactEditor } from "../../screens/account/pages/contactEditor.ts";
import { ProfileEditor } from "../../screens/account/pages/profileEditor.ts";
import { UNSENT_PAGE, UnsentPage } from "../../screens/account/pages/unsentPage.ts";
import type { PageParts } from "../pageParts.ts";
import { accountEdits, profileHandle } from "./accountEdits.ts";

/**
 * Builds the account's menu pages around the shared `accountEdits` and feeds the list of unsent
 * writes. What the pages ask of the crew, the watch and the unsent writes is handed over as
 * functions, so that they get the state of that moment and not of the joining.
 */
export function joinAccount({ crew, mainBar, menu, tasks, unsent, watch }: PageParts): void {
  const account = accountStore;
  const edits = accountEdits;
  // Edits that found no connection wait; this tries them again without the user's doing.
  addEventListener("online", () => void edits.push());
  onChangedRecords(watch.core, ["profiles", "account_contacts"], () => void account.refreshProfile());
  const readElsewhere = blocksMadeElsewhere();
  // Does nothing while nobody is signed in. The flag is whatever the record listener passes on;
  // the calls at the start and on another account pass none, and so read with false.
  const readBlocks = (isTold = false) => void (account.snapshot.user && readElsewhere(isTold));
  onChangedRecords(watch.core, ["blocks"], readBlocks);
  // Later ones are compared with those of now.
  onOtherAccount(() => readBlocks());
  readBlocks();
  const leave = () => tasks.close();
  const unsentWrites = () => unsent.all;
  const openUnsent = () => void tasks.openPage(UNSENT_PAGE);
  const crewLines = () => crewSignOutLines(crew.view, kindNoun(crew.view.self.kind));
  // Zero stands both for no unsent messages and for a core that has told no state or no chat yet.
  const unsentMessages = () => watch.core.watchState?.chat?.unsent ?? 0;
  const afterSignOut = () => watchAfterSignOut(watch.core.watchState?.armed, Boolean(crew.view.crew?.anchor));
  const asked = {
    ...{ isAtAnchor: () => Boolean(watch.core.watchState?.armed?.anchor), watchAfterSignOut: afterSignOut },
    ...{ crewLines, unsentMessages, unsentWrites, openUnsent },
    ...{ relay: () => crew.view, followRelay: (changed: () => void) => crew.subscribe(changed) },
  };
  menu.add(new AccountPage({ account, edits, ...asked, leave }).menuPage);
  menu.add(new ProfileEditor(account, edits, profileHandle).menuPage);
  menu.add(new ContactEditor(account, edits).menuPage);
  menu.add(new BlockedPeoplePage(account).menuPage);
  // A source gives its present writes through `all` and tells of changes through `onChange`; it
  // needs both, or its rows would go stale in the list and on the main bar.
  unsent.sources.push({ all: () => waitingEdits(edits), onChange: (hear) => edits.onChange(hear) });
  unsent.sources.push({ all: waitingFiles, onChange: (hear) => fileMessages.onChange(hear) });
  menu.add(new UnsentPage(unsent).menuPage);
  unsent.onChange(() => mainBar.draw());
}

/** Who left the conversation would not learn that its photo or film was refused. */
const waitingFiles = (): readonly UnsentWrite[] =>
  fileMessages.waiting().map((message) => {
    // The text goes before the file names: with an empty text and the names a.jpg and b.jpg, the
    // row says "a.jpg · b.jpg".
    const { id, text, names, state } = message;
    const isRefused = state === "failed";
    return {
      ...{ id, what: t("messages.field"), said: text || names.join(" · "), isRefused },
      why: isRefused ? message.message : t("places.own.unsent"),
      ...{ sendAgain: () => fileMessages.sendAgain(message) },
      // The question that `takeBack` may put is answered with yes at once. The row counts as
      // dropped whatever that resolves to; only a rejection gets through.
      drop: () => fileMessages.takeBack(message, () => true).then(() => true),
    };
  });

/** They wait beside the other writes: a sign-out would lose them too. */
function waitingEdits(edits: ProfileEdits): readonly UnsentWrite[] {
  // `as const` keeps the literal strings, which `waitsFor`, `giveUp` and `t` take as keys.
  const parts = [
    ["profile", "account.profile.title"],
    ["contacts", "account.contacts.title"],
  ] as const;
  // If only the contacts wait, the result is one row with the id "contacts". Sending again pushes
  // without naming a part, whichever row asked, while dropping gives up that row's part alone.
  return parts
    .filter(([part]) => edits.waitsFor(part))
    .map(([part, title]) => ({
      ...{ id: part, what: t(title), said: "", isRefused: false, why: t("places.own.unsent") },
      ...{ sendAgain: () => edits.push(), drop: () => edits.giveUp(part).then(() => true) },
    }));
}
