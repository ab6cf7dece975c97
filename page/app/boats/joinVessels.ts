// Joins the vessels: the same on all of the account's devices, and in step with the crew that this device is of.
import { t } from "../../../src/i18n/index.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { boatProfiles } from "../../model/boats/boatProfiles.ts";
import { ownBoats } from "../../model/boats/ownBoatShare.ts";
import { crewBoat, mayFollowCrew } from "../../model/crew/crewBoat.ts";
import { CrewJoinRequest } from "../../model/crew/joining/crewJoinRequest.ts";
import { VesselsAboard } from "../../model/crew/joining/vesselsAboard.ts";
import type { Outcome } from "../../model/outcome.ts";
import { BoatSettingsSync } from "../../model/vessels/boatSettingsSync.ts";
import { BoatProfilePage } from "../../screens/vessels/boatProfilePage.ts";
import { askSameBoat } from "../../screens/vessels/sameBoat.ts";
import { VesselsPage } from "../../screens/vessels/vesselsPage.ts";
import type { PageParts } from "../pageParts.ts";
import { boatSharingRow } from "./boatSharingRow.ts";

export function joinVessels(parts: PageParts): void {
  const { boats, boatSharing, crew, crewPanel, menu, notices, openers, settings, tasks, watch } = parts;
  const { core } = watch;
  const { vessels } = settings;
  /** An anchor watch goes by the settings that it began with; a depth alarm by those of the boat that it is on. */
  const mayChangeActive = () => crew.isKnown && core.watchState?.armed?.anchor !== true;
  const online = () => navigator.onLine;
  const releaseSeats = () => boats.releaseNow();
  const boatLeft = (id: string) => {
    boatSharing.renew(id);
    void boats.refresh();
  };
  const sync = new BoatSettingsSync({
    ...{ vessels, client: backendClient, online, mayChangeActive, releaseSeats, boatLeft },
  });

  const take = () => sync.setAccount(accountStore.snapshot.user?.id ?? null);
  accountStore.subscribe(take);
  take();
  addEventListener("online", () => void sync.syncNow());
  addEventListener("offline", () => void sync.syncNow());
  onChangedRecords(core, ["vessels"], () => sync.heard());

  let followed = "";
  let asked: string | null = null;
  const follow = (again = false) => {
    if (!crew.isKnown) return;
    const boat = crewBoat(crew.view);
    const mayChange = mayChangeActive();
    const mayFollow = mayFollowCrew(boat, core.watchState ?? {});
    const key = JSON.stringify([boat, mayChange, mayFollow]);
    if (key === followed && !again) return;
    const isFirst = followed === "";
    followed = key;
    vessels.followCrew(boat, mayFollow);
    // What another device changed meanwhile has waited.
    if (mayChange || isFirst) sync.heard();
    const question = vessels.sameBoat?.key ?? null;
    if (question !== null && question !== asked) void askSameBoat(vessels, answered);
    asked = question;
  };
  const answered = () => follow(true);
  core.onWatchState(() => follow());

  boats.gone.add(async (id) => {
    // Another device may have given her one already.
    await sync.syncNow();
    const { crew: own, self } = crew.view;
    if (own?.vessel?.id !== id || !self.captain || !mayChangeActive()) return;
    const vessel = vessels.renew(id) ?? vessels.active;
    if (!vessel) return;
    const values = { ...vessel.settings, vesselId: vessel.id, vesselName: vessel.name };
    crew.send({ type: "crew.captain-settings", values });
    // A track's line is found by the vessel's id.
    crew.send({ type: "crew.track", on: true, start: Date.now() });
  });

  const page = new VesselsPage({
    ...{ vessels, sync, answered },
    aboard: () => crew.view.crew?.vessel?.id ?? null,
    followCrew: (changed) => crew.subscribe(changed),
    isAlone: () => crew.view.members.length === 0,
    invite: () => crewPanel.invite(),
    board: (id, isAlone) => boardVessel(parts, id, isAlone),
    personOn: (id) => boats.personOn(id),
    followBoats: (changed) => boats.subscribe(changed),
    others: new VesselsAboard(() => crew.view.self.id),
    requests: new CrewJoinRequest({ deviceId: () => crew.view.self.id }),
    maySwitch: () => crewPanel.maySwitch(),
    joinWith: (code) => crewPanel.joinWith(code),
    joinByInvite: () => crewPanel.joinByInvite(),
    sharingRow: boatSharingRow(parts),
    profileOf: (id, name) => {
      const isKnown = accountStore.snapshot.user && ownBoats({ boats, vessels }).some((boat) => boat.id === id);
      const way = { back: () => void tasks.openPage("vessels"), backFrom: () => t("menu.vessels") };
      return isKnown ? () => profile.open(id, name, way) : null;
    },
  });
  const profile = new BoatProfilePage({
    ...{ tasks, sharing: boatSharing, isOthers: (id) => vessels.isOthers(id) },
    saveAbout: async (id, about) => {
      const { problem } = await callBackend("set_boat_about", { p_vessel: id, p_about: about });
      if (problem) return { ok: false, message: problemWords(problem) };
      await boatProfiles.changed(id);
      return { ok: true, message: t("account.profile.saved") };
    },
    preview: ({ id, name }, way) => openers.boat?.(id, way, { name, preview: true }),
  });
  menu.add(page.menuPage);
  notices.targets.vessels = () => void tasks.openPage("vessels");
  notices.targets.useBoat = (id) => {
    if (!vessels.get(id)?.archived) return null;
    return () => {
      vessels.setArchived(id, false);
      tasks.openPage("vessels");
    };
  };
  // Who was given a boat may read so before this device has heard of her.
  const heard = new Set<string>();
  notices.reader.subscribe(() => {
    const given = notices.reader.list().filter(({ id, kind }) => kind === "boat_transferred" && !heard.has(id));
    for (const { id } of given) heard.add(id);
    if (given.length > 0) void sync.syncNow();
  });
  notices.follows.push((changed) => vessels.onListChange(changed));
}

/**
 * Goes aboard one of the user's vessels: this device begins a crew of its own there, which others can join. Who is
 * aboard already is asked first, unless the user goes alone.
 */
export async function boardVessel(parts: PageParts, id: string, isAlone = false): Promise<Outcome> {
  const { crew, crewPanel, settings, watch } = parts;
  const { vessels } = settings;
  const { core } = watch;
  // A depth alarm comes along; an anchor that is down stays with the vessel that lies to it.
  if (core.watchState?.armed?.anchor && vessels.active?.id !== id && !vessels.isAssumed)
    return { ok: false, message: t("menu.vessel.watchOn") };
  if (!(await crewPanel.leaveFirst())) return { ok: true };
  const name = vessels.get(id)?.name || t("account.vessel.unnamed");
  const asked = (isAlone ? null : await parts.crewActions.askAboard?.(id, name)) ?? "alone";
  // The list follows the crew's boat by itself.
  if (asked !== "alone") return { ok: true };
  if (vessels.isOthers(id)) return { ok: false, message: t("social.vessel.notYours") };
  vessels.use(id, true);
  const { active } = vessels;
  if (active?.id !== id) return { ok: false };
  crew.send({ type: "crew.start", vesselId: id, name: active.name });
  return { ok: true };
}

/** For a button without a line of its own: whoever pressed it reads why nothing came of it. */
export async function boardOrSay(parts: PageParts, id: string): Promise<void> {
  const { ok, message } = await boardVessel(parts, id);
  if (!ok) parts.toaster.show(message ?? t("menu.vessel.notBoarded"), { tone: "warn" });
}
