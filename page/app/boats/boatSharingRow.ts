// The row "Sharing" of the pages that are about the boat.
import { accountStore } from "../../model/account/accountStore.ts";
import { boatToShare } from "../../model/boats/ownBoatShare.ts";
import { sharingRow } from "../../screens/sharing/sharingRow.ts";
import type { PageParts } from "../pageParts.ts";

export type SharingRowParts = Pick<PageParts, "boats" | "boatSharing" | "openers" | "settings">;

export const boatSharingRow = ({ boats, boatSharing, openers, settings }: SharingRowParts): (() => unknown) =>
  sharingRow({
    sharing: boatSharing,
    // Where no chart can be drawn the page is not there either.
    boat: () =>
      accountStore.snapshot.user && openers.sharing ? boatToShare({ boats, vessels: settings.vessels }) : null,
    open: (boat) => openers.sharing?.("boat", boat),
  });
