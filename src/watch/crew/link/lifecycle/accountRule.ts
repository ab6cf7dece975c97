// Ties this device's crew, its person's name and contact details to the account that is signed in.
import { NO_CONTACTS } from "../../../../contacts.ts";
import type { CrewStepContext } from "../../../context.ts";
import { type Session, sessionAccount } from "../../account/session.ts";
import type { SelfRecord } from "../../identity/selfRecord.ts";
import { crewOf, type Link } from "../linkState.ts";

/** What is another person's. The device's own name, kind and switches stay. */
const NOBODY: Partial<SelfRecord> = { name: "", nameAsked: false, contacts: NO_CONTACTS };

/**
 * A device is of its crew as a member of one account. It leaves the crew when the user signs out, or signs in to another
 * account. `session`: the present one; one that was merely lost changes nothing. `joined`: the crew is new here.
 */
export function keepAccount(
  link: Link,
  c: CrewStepContext,
  session: Session | null,
  signedOut: boolean,
  joined = false,
): void {
  const { vault } = link;
  const account = sessionAccount(session);
  const crewAccount = crewOf(link)?.account ?? null;
  if (signedOut || (crewAccount !== null && account !== "" && account !== crewAccount)) {
    vault.update(c, { ...NOBODY, nameFor: signedOut ? "" : account });
    if (crewOf(link)) {
      c.log("crew-doc", { action: "account-left", signedOut });
      link.leave(c);
    }
  }
  if (account === "") return;
  const { nameFor } = vault.self;
  if (nameFor !== account) {
    // The first account adopts a name that was given while signed in to none.
    vault.update(c, { ...(nameFor && NOBODY), nameFor: account });
    if (nameFor) link.writeOwn(c);
  }
  const replica = crewOf(link);
  if (replica && replica.account === null) replica.setAccount(c, account, joined);
}
