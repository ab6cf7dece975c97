// Joins the boats of the account: the one that this device is aboard is claimed and published, others show on the chart.
import { type Bbox, padBbox } from "../../src/geo.ts";
import { durationText } from "../../src/i18n/dateWords.ts";
import { t } from "../../src/i18n/index.ts";
import { boatLiveness, type TrackPoint } from "../../src/social/liveBoat.ts";
import { M_PER_NM } from "../../src/units.ts";
import type { TrailPoint } from "../../src/watch/social/boatPublisher/publishPlan.ts";
import { backendClient } from "../backend/backendClient.ts";
import { SocialBoats } from "../chart/people/socialBoats.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { blocksChanged } from "../model/account/blockedPeople.ts";
import { BoatRegistry } from "../model/boats/boatRegistry.ts";
import { BoatSharingState } from "../model/boats/boatSharingState.ts";
import { LiveBoatsOnChart } from "../model/boats/liveBoatsOnChart.ts";
import { PublicBoatTrack } from "../model/boats/publicBoatTrack.ts";
import { SocialCache } from "../model/boats/socialCache.ts";
import type { CrewViewSource } from "../model/crew/crewViewSource.ts";
import { FlotillaService } from "../model/flotillas/flotillaService.ts";
import { FollowsService } from "../model/friends/followsService.ts";
import { FriendsService } from "../model/friends/friendsService.ts";
import { queueFrameJob } from "../run/frameJobs.ts";
import type { ChartScreen, PageParts } from "./pageParts.ts";
import { trailClient } from "./trailClient.ts";

/** Others need her way, not each wave; and it goes out anew with every new piece. */
const TRAIL_POINTS_MAX = 5000;
/**
 * A caption's age grows without any news, so the marks are also redrawn at this pace.
 */
const MARKS_EVERY_MS = 30_000;

/**
 * Read anew at each call, so the callbacks below follow a change of account; null while nobody is
 * signed in.
 */
const account = (): string | null => accountStore.snapshot.user?.id ?? null;

/**
 * One SocialCache stands behind boats, publicBoats and follows, so stopping or invalidating it in
 * joinBoats concerns all three.
 */
export interface AccountBoats {
  readonly social: SocialCache;
  readonly boats: BoatRegistry;
  readonly boatSharing: BoatSharingState;
  readonly publicBoats: LiveBoatsOnChart;
  readonly flotillas: FlotillaService;
  readonly friends: FriendsService;
  readonly follows: FollowsService;
}

/**
 * Builds the parts and leaves starting them for an account to joinBoats. The registry is given
 * functions instead of values, because crew, track and account change while it lives.
 */
export function accountBoatsOf(core: CoreHandle, crew: CrewViewSource): AccountBoats {
  const social = new SocialCache();
  const boats = new BoatRegistry(
    {
      account,
      // Until the core has told of its crew, nobody knows whether a boat was left.
      deviceId: () => (crew.isKnown ? crew.view.self.id : ""),
      // Null without a crew, or with a crew that has no vessel: then there is no boat to name.
      identity: () => {
        const { crew: own, self } = crew.view;
        if (!own?.vessel) return null;
        const { id: vesselId, name } = own.vessel;
        return { vesselId, name, proof: own.boatProof, captain: self.captain };
      },
      crewId: () => crew.view.crew?.crewId ?? null,
      // Only a track without an end has a start to give; a finished one counts like none.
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
    publicBoats: new LiveBoatsOnChart(social),
    flotillas: new FlotillaService(),
    friends,
    follows: new FollowsService(backendClient, social),
  };
}

/**
 * Asks for the vessel's way from the given time until now and unpacks the flat x, y, t numbers
 * into points. A cut answer throws, so that a part of the way is not taken for the whole.
 */
async function trail(vessel: string, from: number): Promise<readonly TrailPoint[]> {
  const to = Date.now();
  const { xyt, isCut } = await trailClient().ask("draw", { ctx: { vessel }, from, to, o: { now: to } });
  // The same question is answered whole a little later.
  if (isCut) throw new Error("the trail takes longer");
  const points: TrailPoint[] = [];
  // Three numbers make one point, and only the last 5000 points are kept: 5002 points are 15006
  // numbers, so the loop begins at 6 and leaves out the first two points.
  for (let i = Math.max(0, xyt.length - 3 * TRAIL_POINTS_MAX); i < xyt.length; i += 3) {
    points.push([xyt[i] ?? 0, xyt[i + 1] ?? 0, xyt[i + 2] ?? 0]);
  }
  return points;
}

export function joinBoats({ boats, boatSharing, flotillas, social, crew, watch: { core } }: PageParts): void {
  // The account that the registry and the cache were last started for; null while they are
  // stopped.
  let started: string | null = null;
  // Runs at each change of account, standing or crew, so it must bear repetition: the registry and
  // the cache restart only when the account differs from the started one. While a starting or
  // running core has not told of its crew, started stays as it was, and a later call tries again.
  // Signing out does not wait for that.
  const take = () => {
    const now = account();
    flotillas.start(now);
    boatSharing.setAccount(now);
    const { state } = core.standing;
    // The state of a core that runs tells who this device is; where another tab has it, nobody does.
    if (now === started || (now !== null && !crew.isKnown && (state === "starting" || state === "running"))) return;
    started = now;
    // When one account directly follows another, the former one's work has to end before the new
    // one's begins.
    boats.stop();
    social.stop();
    if (now === null) return;
    // The cache goes first, since the registry was built on it.
    social.start(crew.view.self.id, crypto.randomUUID());
    boats.start();
  };
  accountStore.subscribe(take);
  // The boat is released before the account goes; should the exit fail, accountKept tells the
  // registry that the account is still there.
  accountStore.beforeAccountExit(() => boats.releaseForAccountExit());
  accountStore.whenExitFailed(() => boats.accountKept());
  core.onStanding(take);
  crew.subscribe(take);
  boats.subscribe(() => boatSharing.sync());
  crew.subscribe(() => boatSharing.sync());
  addEventListener("online", () => void boats.sync());
  // What was read earlier may hold somebody who is now blocked, or lack somebody who no longer is.
  blocksChanged.add(() => {
    social.invalidate();
    void flotillas.refresh();
  });
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") void flotillas.refresh();
  });
}

/** Other boats that this account sees, on the chart. The own one is drawn as the boat herself. */
export function joinSharedBoats(screen: ChartScreen): void {
  const { boats, chart, flotillas, publicBoats } = screen;
  const marks = chart.add(new SocialBoats());
  const publicTrack = showPublicBoats(screen);
  // Those of followed sailors show wherever they are; who is also a friend stands in the list above.
  const others = () => {
    // The own boat and those in the registry's list: a public boat with one of these ids is left
    // out, or it would get two marks.
    const known = new Set([...boats.list.map(({ id }) => id), boats.vesselId]);
    // Keyed by id, so a boat that is both followed and in the list appears once, with the entry
    // from publicBoats.list, which comes later.
    const found = new Map([...publicBoats.followed, ...publicBoats.list].map((boat) => [boat.id, boat]));
    return [...found.values()].filter(({ id }) => !known.has(id));
  };
  const draw = () => {
    const now = Date.now();
    // The own boat is recognised by either sign, the mine flag or the vessel's id.
    const shared = boats.list.filter(({ id, mine }) => !mine && id !== boats.vesselId);
    marks.setSocialBoats([
      ...others().map(({ id, lat, lon, name, heading, live, fixedAt }) => {
        // The difference is in milliseconds and goes on in seconds: a fix 90000 ms old gives 90.
        const age = t("format.ago", { time: durationText((now - fixedAt) / 1000) });
        const seen = t("social.boat.lastSeen", { age });
        return {
          ...{ id, lat, lon, live, placed: false, heading: live ? heading : null, kind: "public" },
          caption: live ? name : t("social.boat.caption", { name, seen }),
          track: trackLine(publicTrack.points(id)),
        };
      }),
      ...shared.map((boat) => {
        // A boat is of kind "flotilla" only if no friend is on her and a flotilla has her; one
        // friend is enough for "friend". Like a public boat, she loses her heading once she is no
        // longer live.
        const { id, lat, lon, name, friendIds, placed } = boat;
        const { live, text } = boatLiveness(boat, now);
        return {
          ...{ id, lat, lon, live, placed: placed !== null, heading: live ? boat.heading : null },
          kind: friendIds.length === 0 && flotillas.hasBoat(id) ? "flotilla" : "friend",
          caption: live ? name : t("social.boat.caption", { name, seen: text }),
          track: trackLine(boat.track),
        };
      }),
    ]);
  };
  // One answer of the backend is told by several.
  const drawSoon = () => queueFrameJob(draw);
  // publicTrack is among the sources because the way of a chosen boat arrives after the tap.
  for (const source of [boats, flotillas, publicBoats, publicTrack]) source.subscribe(drawSoon);
  setInterval(draw, MARKS_EVERY_MS);
  chart.tapOrder.addThings("social-boat", {
    // The marks are those of the last drawing, so each id is looked up again; a boat that has left
    // the lists since then cannot be chosen.
    hitsAt: (point) =>
      marks.socialBoatsAt(point).flatMap(({ id, at }) => {
        const isPublic = !boats.list.some((one) => one.id === id);
        const boat = [...boats.list, ...others()].find((one) => one.id === id);
        if (!boat || !at) return [];
        // Her way shows while she is chosen.
        const select = () => {
          // A shared boat brings her track in her own record. Only a public one needs it read, and
          // null ends the reading for one chosen before.
          publicTrack.watch(isPublic ? id : null);
          marks.setSocialSelected(id);
        };
        return [{ ...at, key: `boat ${id}`, label: boat.name, select }];
      }),
  });
}

/** Reads those in the chart's view, and the way of the chosen one. */
function showPublicBoats({ chart, publicBoats, settings, watch: { core } }: ChartScreen): PublicBoatTrack {
  // Null until the chart is ready, as there is no view to read boats for.
  const view = () => (chart.ready ? chart.viewBbox() : null);
  // The position alone is a box without extent, which is widened by the user's distance, turned
  // from nautical miles into metres. Null without a position.
  const near = (): Bbox | null => {
    const at = core.watchState?.instruments?.position;
    return at ? padBbox([at.lon, at.lat, at.lon, at.lat], settings.prefs.nearbyNm * M_PER_NM) : null;
  };
  const track = new PublicBoatTrack({ view });
  // Subscribed for later changes and called once below for the account that is there already.
  // Without an account the reading of public boats stops.
  const take = () => {
    track.setAccount(account());
    if (account() === null) publicBoats.stop();
    else publicBoats.start({ view, near, signedIn: () => account() !== null });
  };
  accountStore.subscribe(take);
  take();
  chart.settled.add(() => {
    publicBoats.viewChanged();
    track.viewChanged();
  });
  return track;
}

/**
 * Keeps the first two values of each point, longitude before latitude, and drops the rest.
 */
const trackLine = (track: readonly TrackPoint[]): [number, number][] => track.map(([lon, lat]) => [lon, lat]);
