// Joins the boats of others: drawn on the chart, each with its card, its page and its journey.
import { type Bbox, padBbox } from "../../../src/geo.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { boatLiveness, type LiveBoat, type PublicBoat, type TrackPoint } from "../../../src/social/liveBoat.ts";
import { M_PER_NM } from "../../../src/units.ts";
import { SocialBoats } from "../../chart/people/socialBoats.ts";
import { reworded } from "../../elements/view.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { boatProfiles, prefetchBoatsInView } from "../../model/boats/boatProfiles.ts";
import { FlotillaWays } from "../../model/boats/flotillaWays.ts";
import { boatHere } from "../../model/boats/ownBoatShare.ts";
import { PublicBoatTrack } from "../../model/boats/publicBoatTrack.ts";
import { queueFrameJob } from "../../run/frameJobs.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinBoatCard } from "./joinBoatCard.ts";

/**
 * Ages in the captions grow even when no source reports a change, so the marks are drawn anew at
 * this pace.
 */
const MARKS_EVERY_MS = 30_000;

const account = (): string | null => accountStore.snapshot.user?.id ?? null;

/**
 * Two kinds of boats meet here: those in the registry's list, and public ones that are followed or
 * near. shared() and others() keep them apart, so that a boat has one mark, and both the drawing
 * and the tapping go by these two lists.
 */
export function joinSocialBoats(screen: ChartScreen): void {
  const { boats, chart, flotillas, publicBoats, records, settings } = screen;
  const marks = chart.add(new SocialBoats(() => screen.boat.place));
  const publicTrack = showPublicBoats(screen);
  const here = () => boatHere({ boats, vessels: settings.vessels }, screen.boat.hasOwnGps);
  // Leaves out the boat that this device stands for, and those the user has archived.
  const shared = () => {
    const own = here();
    return boats.list.filter(({ id }) => id !== own && !settings.vessels.get(id)?.archived);
  };
  // Those of followed sailors show wherever they are; who is also a friend stands in the list above.
  const others = () => {
    // Taken from the unfiltered list, not from shared(): an archived boat, or the user's own,
    // would otherwise come back as a public one.
    const known = new Set([...boats.list.map(({ id }) => id), here()]);
    // Keyed by id, so a boat that is both followed and in the list appears once. The later entry
    // wins: the data come from publicBoats.list.
    const found = new Map([...publicBoats.followed, ...publicBoats.list].map((boat) => [boat.id, boat]));
    return [...found.values()].filter(({ id }) => !known.has(id));
  };
  const openBoat = joinBoatCard(screen, {
    shared,
    others,
    wayOf: (id) => publicTrack.points(id),
    followWay: (changed) => publicTrack.subscribe(changed),
    // Her way shows while the card is about her.
    select: (id) => {
      publicBoats.choose(id);
      // Way points are read for public boats here; for a boat of the registry, or when the card
      // closes, null ends the watching. Her way comes from FlotillaWays in the next step but one.
      publicTrack.watch(others().some((boat) => boat.id === id) ? id : null);
      marks.setSocialSelected(id);
      // ways is declared further down; that works because select runs on a later choice, not while
      // this function is being set up.
      void ways.choose(boats.list.find((boat) => boat.id === id) ?? null);
    },
  });

  const draw = () => {
    // One time for the whole drawing, so that ages and liveness of the marks agree with each
    // other.
    const now = Date.now();
    marks.setSocialBoats([
      ...others().map(({ id, lat, lon, name, heading, live, fixedAt }) => {
        // fixedAt is in milliseconds and durationText is given seconds: a fix 90,000 ms old is
        // passed on as 90.
        const age = t("format.ago", { time: durationText((now - fixedAt) / 1000) });
        const seen = t("social.boat.lastSeen", { age });
        return {
          ...{ id, lat, lon, live, placed: false, heading: live ? heading : null, kind: "public" },
          caption: live ? name : t("social.boat.caption", { name, seen }),
          track: trackLine(publicTrack.points(id)),
        };
      }),
      ...shared().map((boat) => {
        const { id, lat, lon, name, friendIds, placed } = boat;
        const { live, text } = boatLiveness(boat, now);
        // A boat shared by a friend stays "friend" even if she sails in a flotilla as well;
        // "flotilla" needs an empty friendIds. A heading is given for live boats alone, as an old
        // one says nothing of how she lies now.
        return {
          ...{ id, lat, lon, live, placed: placed !== null, heading: live ? boat.heading : null },
          kind: friendIds.length === 0 && flotillas.hasBoat(id) ? "flotilla" : "friend",
          caption: live ? name : t("social.boat.caption", { name, seen: text }),
          track: trackLine(ways.wayOf(boat)),
        };
      }),
    ]);
  };
  // One answer of the backend is told by several.
  const drawSoon = () => queueFrameJob(draw);
  // Gets drawSoon so that a way which arrives later is drawn without waiting for the next
  // interval.
  const ways = new FlotillaWays(records.history, drawSoon);
  boats.subscribe((list) => void ways.take(list));
  for (const source of [boats, flotillas, publicBoats, publicTrack]) source.subscribe(drawSoon);
  settings.vessels.onListChange(drawSoon);
  // boats.apply() goes first, so that the drawing which follows takes up what it has set anew.
  reworded.add(() => {
    boats.apply();
    drawSoon();
  });
  setInterval(draw, MARKS_EVERY_MS);
  chart.tapOrder.addThings("social-boat", {
    hitsAt: (point) =>
      marks.socialBoatsAt(point).flatMap(({ id, at, icon }) => {
        // Marks are those of the last drawing, while the lists may have moved on. A mark whose
        // boat has gone since then gives no hit instead of opening an empty card.
        const boat = [...shared(), ...others()].find((one) => one.id === id);
        if (!boat || !at) return [];
        const drawn = icon && { icon: [icon] };
        return [{ ...at, ...drawn, key: `boat ${id}`, label: boat.name, select: () => openBoat(id) }];
      }),
  });
  // Waits for the chart to settle, so that photos are not fetched for views that are merely passed
  // through.
  chart.settled.add(() => fetchPhotosAhead(chart.viewBbox(), shared(), others()));
}

/** One of the boats in sight is tapped next. */
function fetchPhotosAhead(view: Bbox, shared: readonly LiveBoat[], others: readonly PublicBoat[]): void {
  // A profile that is not loaded yet gives no photos. Of a loaded one the first boat photo is
  // taken, and the photo of each person.
  const photosOf = ({ id }: LiveBoat) => {
    const { photos = [], people = [] } = boatProfiles.profile(id) ?? {};
    return [...photos.slice(0, 1), ...people.map(({ photo }) => photo)];
  };
  // The user's own boats are left out. Public boats carry cover and crew with them; shared ones
  // need the lookup in photosOf.
  prefetchBoatsInView(view, [
    ...others.map(({ lat, lon, cover, aboard }) => ({
      lat,
      lon,
      photos: [cover, ...aboard.map(({ photo }) => photo)],
    })),
    ...shared.flatMap((boat) => (boat.mine ? [] : [{ lat: boat.lat, lon: boat.lon, photos: photosOf(boat) }])),
  ]);
}

/** Reads those in the chart's view, and the way of the chosen one. */
function showPublicBoats({ boat, chart, publicBoats, settings }: ChartScreen): PublicBoatTrack {
  // Null until the chart is ready, since there is no box to ask for before that.
  const view = () => (chart.ready ? chart.viewBbox() : null);
  const near = (): Bbox | null => {
    const at = boat.place;
    // Starts from a box without extent at the boat's place and widens it by the distance in
    // metres: 5 nautical miles give 9,260 m. Without a place there is no box.
    return at ? padBbox([at.lon, at.lat, at.lon, at.lat], settings.prefs.nearbyNm * M_PER_NM) : null;
  };
  const track = new PublicBoatTrack({ view });
  // The old reading is stopped before a new one starts, so a change of account does not leave two
  // running. With null it stays stopped, and the track has been told of the account either way.
  const take = (now: string | null) => {
    track.setAccount(now);
    publicBoats.stop();
    if (now !== null) publicBoats.start({ view, near, signedIn: () => account() !== null });
  };
  onOtherAccount(take);
  // onOtherAccount tells of changes; the account that is there at the start is taken by hand.
  take(account());
  chart.settled.add(() => {
    publicBoats.viewChanged();
    track.viewChanged();
  });
  return track;
}

/**
 * Keeps longitude first, then latitude, and drops whatever else a point holds.
 */
const trackLine = (track: readonly TrackPoint[]): [number, number][] => track.map(([lon, lat]) => [lon, lat]);
