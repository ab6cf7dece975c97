// Follows the link that the application was opened with, once there is an application.
import { closeDialogs } from "../../elements/dialogs.ts";
import { type ProductLinkKind, readLinkFragment } from "../../elements/productLinks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { pendingLink } from "../../start/pendingLink.ts";
import type { PageParts } from "../pageParts.ts";

/** What they open is for accounts alone. */
const FOR_ACCOUNTS: ReadonlySet<ProductLinkKind> = new Set(["flotilla", "person", "trip"]);

/** The last step: everybody has joined. */
export function joinLinks({ crew, linkOpeners, tasks }: PageParts): void {
  /** The link is kept as the join page keeps it. Left in the address, a later Back would open it once more. */
  const take = (): boolean => {
    if (!readLinkFragment(location.hash)) return false;
    pendingLink.stash(location.hash, null);
    history.replaceState(history.state, "", location.pathname + location.search);
    return true;
  };
  const follow = () => {
    const account = accountStore.snapshot.user?.id;
    const link = readLinkFragment(pendingLink.pending(account) ?? "");
    const open = link && linkOpeners[link.kind];
    // Whether this device is of a crew already decides what a crew's link asks. A tab beside the one that watches never
    // hears of its crew: there such a link waits until the tab takes over, and it alone.
    if (!open || (link.kind === "crew" && !crew.isKnown)) return;
    // The watch runs without an account too: whoever has to sign in goes on with the link afterwards.
    if (account === undefined && FOR_ACCOUNTS.has(link.kind)) {
      tasks.openPage("account");
      return;
    }
    pendingLink.clear();
    open(link.code, link);
  };
  take();
  follow();
  let wasKnown = crew.isKnown;
  crew.subscribe(() => {
    if (crew.isKnown && !wasKnown) follow();
    wasKnown = crew.isKnown;
  });
  onOtherAccount((account) => account !== null && follow());
  addEventListener("hashchange", () => {
    if (!take()) return;
    // What the link opens may stand under them.
    closeDialogs();
    follow();
  });
}
