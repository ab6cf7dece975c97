// Joins the ways aboard a boat that has a crew already: this device asks it, and is offered where the others went.
import { t } from "../../../src/i18n/index.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { CrewJoinOffer } from "../../model/crew/joining/crewJoinOffer.ts";
import { CrewJoinRequest } from "../../model/crew/joining/crewJoinRequest.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { askAboard } from "../../screens/crew/joining/askAboard.ts";
import type { PageParts } from "../pageParts.ts";
import { boardOrSay } from "./joinVessels.ts";

/** For so long the backend may not have heard of somebody who has just come aboard. */
const HEARD_MS = 60_000;
/** An offer whose device has left, or whose boat was sold, is taken back. */
const OFFER_STANDS_MS = 30_000;

export function joinSeats(parts: PageParts): void {
  const { boats, crew, crewActions, crewPanel, settings, watch } = parts;
  const { core } = watch;
  let shown: AbortController | null = null;
  /** The boat on which this device last had others with it, and when that was. */
  let shared = { vessel: "", atMs: 0 };
  const hadOthers = (vessel: string) => shared.vessel === vessel && performance.now() - shared.atMs < HEARD_MS;
  const offer = new CrewJoinOffer({
    call: callBackend,
    texts: deviceTexts,
    changed: () => void show(),
    on: () => (crew.isKnown ? (crew.view.crew?.vessel?.id ?? "") : null),
    selfId: () => crew.view.self.id,
    vesselName: (id) => settings.vessels.get(id)?.name || null,
  });
  const request = new CrewJoinRequest({ deviceId: () => crew.view.self.id });
  crewActions.askAboard = async (vessel, name) => {
    const mayAlone = !settings.vessels.isOthers(vessel);
    const hasCrew = offer.hasOthersOn(vessel) || (mayAlone && (boats.personOn(vessel) !== null || hadOthers(vessel)));
    if (!hasCrew) return "alone";
    // Her crew may end an alarm that is on here.
    return (await crewPanel.maySwitch()) ? askAboard({ request, crew, mayAlone }, vessel, name) : "left";
  };

  const show = async () => {
    const now = offer.offer;
    if (!now) {
      shown?.abort();
      return;
    }
    // Nobody who lies at anchor, or answers something else, is asked. A depth alarm may always be on.
    if (shown || core.watchState?.armed?.anchor || document.querySelector("[aria-modal='true']")) return;
    shown = new AbortController();
    const timer = setInterval(() => offer.read(), OFFER_STANDS_MS);
    const { deviceName, vesselName: vessel } = now;
    const device = deviceName || t("crewCore.name.device");
    const agreed = await confirmDialog({
      title: t("social.vessel.joinOffer", { device, vessel }),
      yes: t("crew.join"),
      no: t("sharing.confirm.notNow"),
      signal: shown.signal,
    });
    clearInterval(timer);
    const isTakenBack = shown.signal.aborted;
    shown = null;
    if (isTakenBack) return;
    if (!agreed) offer.notNow();
    else if (offer.take()) await boardOrSay(parts, now.vessel);
  };
  const takeAccount = () => offer.setAccount(accountStore.snapshot.user?.id ?? null);
  accountStore.subscribe(takeAccount);
  takeAccount();
  core.onWatchState(({ inbox }) => {
    if (inbox) offer.inbox(inbox);
  });
  crew.subscribe(({ crew: own, members }) => {
    if (own?.vessel) shared = { vessel: members.length > 0 ? own.vessel.id : "", atMs: performance.now() };
    offer.crewChanged();
    if (offer.offer) void show();
  });
}
