// Joins the Crew task.
import { t } from "../../../src/i18n/index.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { crewFedAlarm } from "../../model/crew/crewFedAlarm.ts";
import { pushAccount } from "../../model/crew/intake/accountPush.ts";
import { deviceKind } from "../../platform/deviceKind.ts";
import { CrewPanel } from "../../screens/crew/panel/crewPanel.ts";
import { boatSharingRow, type SharingRowParts } from "../boats/boatSharingRow.ts";
import type { ChartScreen, PageParts } from "../pageParts.ts";

type CrewParts = Pick<PageParts, "crew" | "crewActions" | "openPerson" | "positions" | "tasks" | "watch"> &
  SharingRowParts;

/**
 * Builds the panel from functions that read the stores when called, then redraws it whenever
 * profiles, account or boats change. The panel thus keeps no copies of its own that could grow
 * old.
 */
export function crewPanelOf(parts: CrewParts): CrewPanel {
  const { boats, crew, crewActions, openPerson, positions, tasks, watch } = parts;
  // A display name of blanks trims to an empty string and becomes null, so it counts as no name.
  const accountName = () => accountStore.snapshot.profile?.display_name?.trim() || null;
  const panel = new CrewPanel(
    {
      ...{ source: crew, actions: crewActions, accountName, openPerson },
      ownFix: () => positions.own(),
      face: (account) => {
        const card = profileCards.card(account);
        // This account's own name comes from its live profile and goes before its card. With no
        // name there, the card's name is taken, and an empty string where the card has none
        // either.
        const own = account === accountStore.snapshot.user?.id ? accountName() : null;
        return { name: own ?? card?.name?.trim() ?? "", photo: card?.photos[0] ?? null };
      },
      isSold: (vessel) => boats.isOut(vessel),
      hasOtherCrew: (vessel) => boats.standingOf(vessel) === "otherCrew",
      leaveWith: (devices) => boats.leaveWith(devices),
      chooseBoat: () => void tasks.openPage("vessels"),
      openContacts: () => void tasks.openPage("contacts"),
      sharingRow: boatSharingRow(parts),
      // Null until the first watch state has come, as there is nothing yet to judge.
      fedAlarm: () => (watch.core.watchState ? crewFedAlarm(watch.core.watchState) : null),
      anchorAlarmOn: () => {
        const { armed, drag } = watch.core.watchState ?? {};
        // Armed with no `drag` yet counts as on, so the alarm is not shown as off before drag
        // figures exist. Armed with `alarmOff` true gives false, and not armed gives false
        // whatever `drag` says.
        return armed?.anchor === true && !drag?.alarmOff;
      },
      inService: watch.core.where === "service",
    },
    tasks,
  );
  const tellKind = () => crew.send({ type: "crew.device", kind: deviceKind(navigator) });
  // The phone's own host and the desktop's service are told so too: they cannot see what they run on.
  tellKind();
  // The kind is sent once at the join and again whenever the core's standing becomes running, so a
  // core that starts or restarts after the first message hears it as well.
  watch.core.onStanding(({ state }) => {
    if (state === "running") tellKind();
  });
  pushAccount(accountStore, crew);
  profileCards.onChange(() => panel.draw());
  accountStore.subscribe(() => panel.draw());
  boats.subscribe(() => panel.draw());
  return panel;
}

/** The way to the crew where no Social page leads there. */
export function joinCrewButton({ crewPanel, mainBar, tasks }: PageParts): void {
  mainBar.add({
    place: "social",
    look: () => ({ icon: "people", words: t("crew.title"), isOpen: crewPanel.isOpen }),
    // The button is a toggle: the same press that opened the panel closes the open task.
    press: () => (crewPanel.isOpen ? tasks.close() : crewPanel.open()),
  });
}

/** How near the chart shows a device that was asked for. */
const DEVICE_ZOOM = 16;

export function joinCrewOnChart({ crewActions, crewPanel, follow }: ChartScreen): void {
  crewActions.showOnChart = (device) => {
    const fix = crewPanel.roster.fix(device);
    // A device without a known fix leaves the chart where it is.
    if (fix) follow.goTo(fix.lon, fix.lat, DEVICE_ZOOM);
  };
}
