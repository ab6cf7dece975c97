// Joins the boats of the account: the one that this device is aboard is claimed and published, others show on the chart.
import { t } from "../../src/i18n/index.ts";
import { boatLiveness, type LiveBoat, parsePublicBoat } from "../../src/social/liveBoat.ts";
import type { TrailPoint } from "../../src/watch/social/boatPublisher/publishPlan.ts";
import { backendClient } from "../backend/backendClient.ts";
import { SocialBoats } from "../chart/people/socialBoats.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { blocksChanged } from "../model/account/blockedPeople.ts";
import { BoatRegistry } from "../model/boats/boatRegistry.ts";
import { BoatSharingState } from "../model/boats/boatSharingState.ts";
import { SocialCache } from "../model/boats/socialCache.ts";
import type { CrewViewSource } from "../model/crew/crewViewSource.ts";
import { FlotillaService } from "../model/flotillas/flotillaService.ts";
import { FollowsService } from "../model/friends/followsService.ts";
import { FriendsService } from "../model/friends/friendsService.ts";
import type { ChartScreen, PageParts } from "./pageParts.ts";
import { trailClient } from "./trailClient.ts";

/** Others need her way, not each wave; and it goes out anew with every new piece. */
const TRAIL_POINTS_MAX = 5000;
const MARKS_EVERY_MS = 30_000;

const account = (): string | null => accountStore.snapshot.user?.id ?? null;

export interface AccountBoats {
  readonly social: SocialCache;
  readonly boats: BoatRegistry;
  readonly boatSharing: BoatSharingState;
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
        return { vesselId, name, proof: own.boatProof, captain: self.captain };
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
    boatSharing: new BoatSharingState(),
    flotillas: new FlotillaService(),
    friends,
    follows: new FollowsService(backendClient, social),
  };
}

async function trail(vessel: string, from: number): Promise<readonly TrailPoint[]> {
  const to = Date.now();
  const { xyt, isCut } = await trailClient().ask("draw", { ctx: { vessel }, from, to, o: { now: to } });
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
    const { state } = core.standing;
    // The state of a core that runs tells who this device is; where another tab has it, nobody does.
    if (now === started || (now !== null && !crew.isKnown && (state === "starting" || state === "running"))) return;
    started = now;
    boats.stop();
    social.stop();
    if (now === null) return;
    social.start(crew.view.self.id, crypto.randomUUID());
    boats.start();
  };
  accountStore.subscribe(take);
  accountStore.beforeAccountExit(() => boats.releaseForAccountExit());
  accountStore.whenExitFailed(() => boats.accountKept());
  core.onStanding(take);
  crew.subscribe(take);
  boats.subscribe(() => boatSharing.sync());
  crew.subscribe(() => boatSharing.sync());
  addEventListener("online", () => void boats.sync());
  blocksChanged.add(() => {
    social.invalidate();
    void flotillas.refresh();
  });
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") void flotillas.refresh();
  });
}

/** Other boats that this account sees, on the chart. The own one is drawn as the boat herself. */
export function joinSharedBoats({ boats, chart, flotillas, social }: ChartScreen): void {
  const marks = chart.add(new SocialBoats());
  // Those of followed sailors show themselves to everybody; who is also a friend stands in the list above.
  const followed = () => {
    const known = new Set(boats.list.map(({ id }) => id));
    return social
      .select("follow")
      .flatMap((row) => parsePublicBoat(row) ?? [])
      .filter(({ id }) => !known.has(id) && id !== boats.vesselId);
  };
  const draw = () => {
    const now = Date.now();
    const others = boats.list.filter(({ id, mine }) => !mine && id !== boats.vesselId);
    marks.setSocialBoats([
      ...followed().map(({ id, lat, lon, name, heading, fixedAt }) => {
        const { live, text } = boatLiveness({ fixedAt, placed: null }, now);
        return {
          ...{ id, lat, lon, live, placed: false, heading: live ? heading : null, kind: "public", track: [] },
          caption: live ? name : t("social.boat.caption", { name, seen: text }),
        };
      }),
      ...others.map((boat) => {
        const { id, lat, lon, name, friendIds, placed } = boat;
        const { live, text } = boatLiveness(boat, now);
        return {
          ...{ id, lat, lon, live, placed: placed !== null, heading: live ? boat.heading : null },
          kind: friendIds.length === 0 && flotillas.hasBoat(id) ? "flotilla" : "friend",
          caption: live ? name : t("social.boat.caption", { name, seen: text }),
          track: trackLine(boat),
        };
      }),
    ]);
  };
  boats.subscribe(draw);
  flotillas.subscribe(draw);
  social.subscribe(draw);
  setInterval(draw, MARKS_EVERY_MS);
  chart.tapOrder.addThings("social-boat", {
    hitsAt: (point) =>
      marks.socialBoatsAt(point).flatMap(({ id, at }) => {
        const boat = [...boats.list, ...followed()].find((one) => one.id === id);
        if (!boat || !at) return [];
        // Her way shows while she is chosen.
        return [{ ...at, key: `boat ${id}`, label: boat.name, select: () => marks.setSocialSelected(id) }];
      }),
  });
}

const trackLine = ({ track }: LiveBoat): [number, number][] => track.map(([lon, lat]) => [lon, lat]);
