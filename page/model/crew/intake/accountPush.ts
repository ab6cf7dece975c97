// Gives the core the name and the contact details of the account that is signed in, for the crew to see.
import { NO_CONTACTS } from "../../../../src/contacts.ts";
import { cleanName } from "../../../../src/deviceNames.ts";
import type { AccountStore } from "../../account/accountStore.ts";
import type { CrewViewSource } from "../crewViewSource.ts";

/** One value that the core should have as the account has it. */
class Pushed {
  /** The value sent, and the core's own that it was to replace. */
  private last = "";

  /** Whether to send it: once for each state of the core. */
  isDue(wanted: unknown, held: unknown): boolean {
    const [want, have] = [JSON.stringify(wanted), JSON.stringify(held)];
    const pair = want === have ? "" : `${want} ${have}`;
    const isNew = pair !== this.last;
    this.last = pair;
    return isNew && pair !== "";
  }

  forget(): void {
    this.last = "";
  }
}

export function pushAccount(account: Pick<AccountStore, "snapshot" | "subscribe">, crew: CrewViewSource): void {
  const [contacts, name] = [new Pushed(), new Pushed()];
  const push = () => {
    const { user, contacts: ownContacts, profile } = account.snapshot;
    const { self } = crew.view;
    const ownName = cleanName(profile?.display_name);
    const isReady = user !== null && self.id !== "";
    if (!isReady || !ownContacts) contacts.forget();
    else if (contacts.isDue(ownContacts, self.contacts ?? NO_CONTACTS)) {
      crew.send({ type: "crew.contacts", contacts: ownContacts });
    }
    if (!isReady || ownName === "") name.forget();
    else if (name.isDue(ownName, self.name)) crew.send({ type: "crew.person-name", name: ownName });
  };
  account.subscribe(push);
  crew.subscribe(push);
}
