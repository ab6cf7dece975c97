// Follows the link that the application was opened with, once there is an application.
import { readLinkFragment } from "../elements/productLinks.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { pendingLink } from "../start/pendingLink.ts";
import type { ChartScreen } from "./pageParts.ts";

/** The last step: everybody has joined. */
export function joinLinks({ crew, linkOpeners }: ChartScreen): void {
  const follow = () => {
    // Offline the join page itself cannot open, and the application stands in its place.
    const fragment = readLinkFragment(location.hash)
      ? location.hash
      : pendingLink.pending(accountStore.snapshot.user?.id);
    const link = fragment === null ? null : readLinkFragment(fragment);
    const open = link && linkOpeners[link.kind];
    if (!open) return;
    pendingLink.clear();
    if (location.hash === fragment) history.replaceState(history.state, "", location.pathname + location.search);
    open(link.code, link);
  };
  // Whether this device is of a crew already decides what is asked.
  let isFollowed = false;
  crew.subscribe(() => {
    if (isFollowed || !crew.isKnown) return;
    isFollowed = true;
    follow();
  });
  addEventListener("hashchange", follow);
}
