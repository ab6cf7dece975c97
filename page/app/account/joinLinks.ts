// Follows the link that the application was opened with, once there is an application.
import { type ProductLinkKind, readLinkFragment } from "../../elements/productLinks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { pendingLink } from "../../start/pendingLink.ts";
import type { PageParts } from "../pageParts.ts";

/** What they open is for accounts alone. */
const FOR_ACCOUNTS: ReadonlySet<ProductLinkKind> = new Set(["flotilla", "person", "trip"]);

/** The last step: everybody has joined. */
export function joinLinks({ crew, linkOpeners, tasks }: PageParts): void {
  const follow = () => {
    const account = accountStore.snapshot.user?.id;
    // Offline the join page itself cannot open, and the application stands in its place.
    const fragment = readLinkFragment(location.hash) ? location.hash : (pendingLink.pending(account) ?? "");
    const link = readLinkFragment(fragment);
    const open = link && linkOpeners[link.kind];
    if (!open) return;
    if (location.hash === fragment) history.replaceState(history.state, "", location.pathname + location.search);
    // The watch runs without an account too: whoever has to sign in goes on with the link afterwards.
    if (account === undefined && FOR_ACCOUNTS.has(link.kind)) {
      pendingLink.stash(fragment, null);
      tasks.openPage("account");
      return;
    }
    pendingLink.clear();
    open(link.code, link);
  };
  // Whether this device is of a crew already decides what is asked.
  let isFollowed = false;
  crew.subscribe(() => {
    if (isFollowed || !crew.isKnown) return;
    isFollowed = true;
    follow();
  });
  onOtherAccount((account) => account !== null && isFollowed && follow());
  addEventListener("hashchange", follow);
}
