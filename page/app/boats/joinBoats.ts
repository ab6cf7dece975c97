// Joins the boats of the account: the one that this device is aboard is claimed and published.
import type { TrailPoint } from "../../../src/watch/social/boatPublisher/publishPlan.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blockComing, blocksChanged } from "../../model/account/blockedPeople.ts";
import { BoatRegistry } from "../../model/boats/boatRegistry.ts";
import { BoatSharingState } from "../../model/boats/boatSharingState.ts";
import { LiveBoatsOnChart } from "../../model/boats/liveBoatsOnChart.ts";
import { SocialCache } from "../../model/boats/socialCache.ts";
import { forgetTrackPages } from "../../model/boats/trackPagesCache.ts";
import type { CrewViewSource } from "../../model/crew/crewViewSource.ts";
import { FlotillaService } from "../../model/flotillas/flotillaService.ts";
import { FollowsService } from "../../model/friends/followsService.ts";
import { FriendsService } from "../../model/friends/friendsService.ts";
import type { PageParts } from "../pageParts.ts";
import { pageTrails } from "../tracks/pageTrails.ts";

/** Others need her way, not each wave; and it goes out anew with every new piece. */
const TRAIL_POINTS_MAX = 5000;

const account = (): string | null => accountStore.snapshot.user?.id ?? null;

export interface AccountBoats {
  readonly social: SocialCache;
  readonly boats: BoatRegistry;
  readonly boatSharing: BoatSharingState;
  readonly publicBoats: LiveBoatsOnChart;
  readonly flotillas: FlotillaService;
  readonly friends: FriendsService;
  readonly follows: FollowsService;
}

export function accountBoatsOf(core: CoreHandle, crew: CrewViewSource): AccountBoats {
  const social = new SocialCache();
  const boats = new BoatRegistry(
    {
      account,
      // Until the core has told of its crew, nobody knows whether a boat was left.
      deviceId: () => (crew.isKnown ? crew.view.self.id : ""),
      identity: () => {
        const { crew: own, self } = crew.view;
        if (!own?.vessel) return null;
        const { id: vesselId, name } = own.vessel;
        return { vesselId, crewId: own.crewId, name, proof: own.boatProof, captain: self.captain };
      },
      crewId: () => crew.view.crew?.crewId ?? null,
      trackStart: () => {
        const track = core.watchState?.track?.cell?.v;
        return track && track.end === undefined ? track.start : null;
      },
      coreRun: () => crew.view.startId,
      trail,
      publish: (command) => core.command(command),
    },
    social,
  );
  const friends = new FriendsService(backendClient);
  return {
    social,
    boats,
    boatSharing: new BoatSharingState(callBackend, (vessel) => boats.standingOf(vessel)),
    publicBoats: new LiveBoatsOnChart(social),
    flotillas: new FlotillaService(),
    friends,
    follows: new FollowsService(backendClient, social),
  };
}

async function trail(vessel: string, from: number): Promise<readonly TrailPoint[]> {
  const to = Date.now();
  const { xyt, isCut } = await pageTrails().ask("draw", { ctx: { vessel }, from, to, o: { now: to } });
  // The same question is answered whole a little later.
  if (isCut) throw new Error("the trail takes longer");
  const points: TrailPoint[] = [];
  for (let i = Math.max(0, xyt.length - 3 * TRAIL_POINTS_MAX); i < xyt.length; i += 3) {
    points.push([xyt[i] ?? 0, xyt[i + 1] ?? 0, xyt[i + 2] ?? 0]);
  }
  return points;
}

export function joinBoats({ boats, boatSharing, flotillas, social, crew, watch: { core } }: PageParts): void {
  let started: string | null = null;
  const take = () => {
    const now = account();
    flotillas.start(now);
    boatSharing.setAccount(now);
    if (now === started) return;
    if (started !== null) {
      social.stop();
      boats.stop();
    }
    const { state } = core.standing;
    // The state of a core that runs tells who this device is; where another tab has it, nobody does.
    const isTooSoon = !crew.isKnown && (state === "starting" || state === "running");
    started = isTooSoon ? null : now;
    if (started === null) return;
    // Where another tab had the core until now, the id is known later.
    social.start(() => crew.view.self.id, crypto.randomUUID());
    boats.start();
  };
  let publishes = false;
  core.onWatchState(({ service }) => {
    if (!service || service.publishes === publishes) return;
    publishes = service.publishes;
    // Rings to the boat are for whoever publishes her, by another token each time. A hidden page would learn it late.
    void boats.refresh();
  });
  accountStore.subscribe(take);
  accountStore.beforeAccountExit(() => boats.releaseForAccountExit());
  accountStore.afterAccountExit(() => forgetTrackPages());
  accountStore.whenExitFailed(() => boats.accountKept());
  core.onStanding(take);
  crew.subscribe(take);
  boats.subscribe(() => boatSharing.sync());
  boats.subscribe((list) => void flotillas.boatsSeen(list));
  boatSharing.written.add(() => social.invalidate());
  boatSharing.unknown.add((vessel) => boats.doubt(vessel));
  crew.subscribe(() => boatSharing.sync());
  crew.subscribe(() => boats.noteCrew());
  addEventListener("online", () => {
    void boats.sync();
    boatSharing.renew();
  });
  blockComing.add((wait) => wait(boats.renewSeat()));
  blocksChanged.add(() => {
    social.invalidate();
    void flotillas.refresh();
  });
  // Another device of the account may have chosen who sees a boat, or sold her.
  onChangedRecords(core, ["vessels"], () => {
    boatSharing.renew();
    void boats.refresh();
  });
  document.addEventListener("visibilitychange", () => {
    boatSharing.sync();
    if (document.visibilityState === "visible") void flotillas.refresh();
  });
}
