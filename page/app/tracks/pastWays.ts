// Ways of the past on the chart: a boat's journey, and a voyage that somebody shared by a link.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { parsePastTrip } from "../../../src/social/pastTrip.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { logReads } from "../../model/social/logReads.ts";
import { JourneyPage } from "../../screens/social/boatCard/journeyPage.ts";
import { PastTripCard, type PastTripHost } from "../../screens/social/boatCard/pastTripCard.ts";
import type { ChartScreen } from "../pageParts.ts";

const FIT = { maxZoom: 14, ms: 550 } as const;
const FIT_MARGIN_PX = 40;

const account = (): string | null => accountStore.snapshot.user?.id ?? null;

/** Answers how a way of the past shows on the chart; without any it is taken away. */
export function wayOnChart({ chart, follow, layout, viewedTrack }: ChartScreen) {
  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
  // The way is drawn at once, but the camera moves only after the layout has settled. With
  // `isFitted` false the drawing changes and the camera stays where it is.
  return (stretches: readonly (readonly LatLon[])[], spots: readonly LatLon[] = [], isFitted = true): void => {
    const position = ({ lon, lat }: LatLon) => [lon, lat];
    const places = stretches.flat();
    viewedTrack.setViewedTrack(
      stretches.map((stretch) => stretch.map(position)),
      spots.map(position),
    );
    // A call with no positions, such as `draw([])`, clears the way and hands the chart back to
    // following.
    if (places.length === 0) follow.giveBack();
    if (!isFitted || places.length === 0) return;
    void layout.settle().then(() => {
      follow.setMode("free");
      follow.placed();
      camera.fit(places, layout.openChartPadding(FIT_MARGIN_PX), FIT);
    });
  };
}

/**
 * Recorded points come with the longitude first; whatever follows the two numbers is ignored.
 */
const placeOf = ([lon, lat]: readonly [lon: number, lat: number, ...more: unknown[]]): LatLon => ({ lon, lat });

export function joinJourney({ tasks }: ChartScreen, draw: ReturnType<typeof wayOnChart>): JourneyPage {
  const readSpots = async (vessel: string): Promise<readonly LatLon[]> => {
    if (!featureOn("logEntries")) return [];
    // The log is read first and then taken from the store that the reading fills. Entries without
    // a position are left out.
    await logReads.readLog({ vessel });
    return (logReads.log({ vessel }) ?? []).flatMap(({ at }) => at ?? []);
  };
  return new JourneyPage({
    ...{ tasks, readSpots },
    draw: ({ points }, spots, isFitted) => draw([points.map(placeOf)], spots, isFitted),
    clear: () => draw([]),
  });
}

/** Also from links. */
export function joinPastTrips(
  screen: ChartScreen,
  draw: ReturnType<typeof wayOnChart>,
  markOf: PastTripHost["markOf"],
): void {
  const { linkOpeners, openers, openPerson, tasks, toaster } = screen;
  const card = new PastTripCard({
    ...{ tasks, account, markOf },
    openPerson: ({ id, name }) => openPerson(id, name ?? ""),
    // Without a trip this draws an empty way, which clears the chart.
    draw: (trip) => draw(trip?.line.map((stretch) => stretch.map(placeOf)) ?? []),
    hide: async (id, isHidden) => {
      const { problem } = await callBackend("profile_hide", { p_vessel: null, p_trip: id, p_hidden: isHidden });
      return problem ? { ok: false, message: problemWords(problem) } : { ok: true };
    },
  });
  // A mark for the latest question. Each question makes a fresh object, equal to no other, so even
  // asking for the same voyage twice lets only the last answer through.
  let wanted = {};
  openers.trip = async (id, way) => {
    const asked = {};
    wanted = asked;
    // Both are noted before the wait, to be compared with what holds when the answer arrives.
    const [own, task] = [account(), tasks.current];
    const { data, problem } = await callBackend("trip", { p_trip: id });
    // Whoever has gone on meanwhile is not taken away from there; and it was this account's to see.
    if (wanted !== asked || account() !== own || tasks.current !== task) return;
    const trip = parsePastTrip(data);
    // A refusal is told in its own words. An answer without a problem that still is no readable
    // voyage is told as gone.
    if (trip) card.open(id, trip, way);
    else toaster.show(problem ? problemWords(problem) : t("sharing.track.gone"), { tone: "warn" });
  };
  // A link passes no way back, and takes the same path with the same checks as an opening from
  // within the page.
  linkOpeners.trip = (id) => openers.trip?.(id);
}
