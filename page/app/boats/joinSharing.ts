// Joins the page "Sharing", and the question that comes before all sailors see a boat.
import { t } from "../../../src/i18n/index.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { readBlocked } from "../../model/account/blockedPeople.ts";
import { boatToShare, ownBoats } from "../../model/boats/ownBoatShare.ts";
import { vesselNames } from "../../model/vessels/vesselNames.ts";
import { PublicShareConfirm } from "../../screens/sharing/publicShareConfirm.ts";
import { SharingPage } from "../../screens/sharing/sharingPage.ts";
import { trackTitle } from "../../screens/tracks/trackWords.ts";
import { accountEdits, profileHandle } from "../account/accountEdits.ts";
import type { PageParts } from "../pageParts.ts";

const account = (): string | null => accountStore.snapshot.user?.id ?? null;
/**
 * Trimmed, so a name of blanks counts as none; without a profile it is "" too.
 */
const name = (): string => accountStore.snapshot.profile?.display_name?.trim() ?? "";

export function joinSharing(parts: PageParts): void {
  const { boats, boatSharing, flotillas, menu, openers, settings, tasks, tracks } = parts;
  const { vessels } = settings;
  // Holds the live models, not a copy of their lists, so ownBoats and boatToShare see the present
  // state when called.
  const own = { boats, vessels };
  // Made before the page, which hands it a boat through confirmPublic. It writes missing names to
  // two places: the person's to the account's profile, the boat's to the vessel list.
  const confirm = new PublicShareConfirm({
    ...{ account, name, sharing: boatSharing },
    saveName: (words) => accountEdits.edit({ profile: { display_name: words } }),
    saveBoatName: (id, words) => vessels.update(id, { values: { name: words } }),
  });
  const page = new SharingPage({
    ...{ account, name, call: callBackend, sharing: boatSharing, trackLinks: tracks.links },
    confirmPublic: (boat) => confirm.show(boat),
    // Opens the boat's page as a preview, with a way back that leads here and not to the chart.
    seeAsOthers: ({ id, name: boat }) => {
      const way = { back: () => void tasks.openPage("sharing"), backFrom: () => t("menu.sharing") };
      openers.boat?.(id, way, { name: boat, preview: true });
    },
    openFriends: () => void tasks.openPage("friends"),
    // The opener is looked up at the tap, since another join function sets it and may run later
    // than this one.
    openFlotilla: (id) => openers.flotilla?.(id),
    handle: profileHandle,
    inFlotilla: () => flotillas.list.length > 0,
    blockedCount: async () => (await readBlocked()).length,
    openProfile: () => void tasks.openPage("profile"),
    editProfile: () => void tasks.openPage("edit-profile"),
    openBlocked: () => void tasks.openPage("blocked-people"),
    boats: () => ownBoats(own),
    namesOf: (list) => {
      // The vessel list's own entry is preferred for the name; a boat that it lacks keeps the
      // entry passed in. The order stays that of the list, so names and boats match by position.
      const known = list.map((boat) => vessels.get(boat.id) ?? boat);
      return vesselNames(known, t("menu.myBoat"));
    },
    aboard: () => boats.vesselId,
    first: () => boatToShare(own),
    // The registry knows the track of the boat aboard alone, so another boat gets null rather than
    // a start that is not hers.
    trackStart: (id) => (id === boats.vesselId ? boats.trackStart : null),
    follows: [
      (changed) => boats.subscribe(changed),
      (changed) => vessels.onListChange(changed),
      (changed) => accountStore.subscribe(changed),
      (changed) => flotillas.subscribe(changed),
      (changed) => profileHandle.onChange(changed),
    ],
    // Null tells the page that no saved track has this id, for example where a link outlived its
    // track on this device.
    titleOfTrack: (id) => {
      const track = tracks.saved.track(id);
      return track ? trackTitle(track) : null;
    },
    show: () => void tasks.openPage("sharing"),
    signIn: () => void tasks.openPage("account"),
  });
  menu.add(page.menuPage);
  // What could not be read without a connection is asked for again once there is one.
  addEventListener("online", () => page.readAgain());
  // Other screens come in here with a section and a boat, as the flotilla screen does with "boat".
  openers.sharing = (section, boat) => page.open(section, boat);
}
