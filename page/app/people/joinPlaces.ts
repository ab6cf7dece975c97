// Joins the places of sailors: read and kept, drawn on the chart, found by the search, and written by the user.
import { t } from "../../../src/i18n/index.ts";
import { chartCoverOf } from "../../../src/places/chartCover.ts";
import { PLACE_KINDS } from "../../../src/places/placeKinds.ts";
import type { PlaceRecord } from "../../../src/places/placeRecord.ts";
import { blockClient } from "../../../storage/blocks/blockClient.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import { type BackendAnswer, rpc } from "../../backend/backendClient.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { onOtherMarks } from "../../chart/places/clearOfMarks.ts";
import { PLACES_TOP_LAYER, PlaceLayer } from "../../chart/places/placeLayer.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import { onAccountLeft, onOtherAccount } from "../../model/account/otherAccount.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { ChartPlaces } from "../../model/places/chartPlaces.ts";
import { PlaceDetails } from "../../model/places/placeDetails.ts";
import { PlaceLists } from "../../model/places/placeLists.ts";
import { PlaceStandings } from "../../model/places/placeStandings.ts";
import { placesSource } from "../../model/places/placesSource.ts";
import { PublishedPlaces } from "../../model/places/publishedPlaces.ts";
import { wantedCells } from "../../model/places/wantedCells.ts";
import { nearestNamedPlace } from "../../model/search/namesNear.ts";
import { placeSource } from "../../model/search/placeSource.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { PhotoPicker } from "../../screens/compose/photoPicker.ts";
import { type PlaceActionsHost, placeMoreActions, placeOwnActions } from "../../screens/places/placeActions.ts";
import { PlaceCard } from "../../screens/places/placeCard.ts";
import { PlaceComposer } from "../../screens/places/placeComposer.ts";
import { hiddenPlaceKinds } from "../../screens/places/placeKindsPage.ts";
import { addPlacePhoto, photoRoom, placePhotos } from "../../screens/places/placePhotos.ts";
import { type ReviewActionsHost, reviewActions, reviewsNow } from "../../screens/places/placeReviews.ts";
import { ReviewsPage } from "../../screens/places/reviewsPage.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinYourPlaces } from "./joinYourPlaces.ts";

/**
 * A quarter of an hour, 900,000 ms. A tick that falls while the page is hidden is skipped.
 */
const EVERY_MS = 15 * 60_000;
/**
 * The least zoom at which a place is shown with its card: from zoom 10 the chart goes in to 13,
 * from 15 it stays at 15.
 */
const CARD_ZOOM = 13;

const account = (): string | null => accountStore.snapshot.user?.id ?? null;
/** Who may write about places: nobody where that is switched off. */
const contributor = (): string | null => (featureOn("placeContributions") ? account() : null);

/** A server that says nothing is as good as none: a card shows what the device has. */
async function askInTime(name: string, args?: object): Promise<BackendAnswer> {
  // When no result came, the problem is put into the shape of an ordinary answer, with no data and
  // status 0. The models can then treat silence and a refusal by the server through the same error
  // field.
  const { result, problem } = await labelledCall(name, (signal) => rpc(name, args, signal));
  return result ?? { data: null, error: problem, status: 0 };
}

/**
 * The parts that are made together in placesOf and handed round as one, so that reading, drawing
 * and searching all work on the same objects.
 */
interface PlacesModel {
  readonly published: PublishedPlaces;
  readonly standings: PlaceStandings;
  readonly details: PlaceDetails;
  readonly lists: PlaceLists;
  readonly places: ChartPlaces;
}

/**
 * The published places, standings and details come first because ChartPlaces is built from them.
 */
function placesOf({ chart, boat, compute }: ChartScreen): PlacesModel {
  const published = new PublishedPlaces({
    source: placesSource,
    wanted: wantedCells({
      // View, boat and saved areas are functions, so the wanted cells are worked out from where
      // things are at the time of reading.
      view: () => ({ bbox: chart.viewBbox(), zoom: chart.map.getZoom() }),
      boat: () => boat.place,
      // A pin without a box adds no area.
      savedAreas: () => blockClient().pins.flatMap(({ bbox }) => (bbox ? [bbox] : [])),
    }),
    // Waits until the account store is ready, so that a read at the start does not take a user
    // whose session is still loading for nobody.
    account: () => accountStore.ready.then(account),
    texts: deviceTexts,
  });
  const standings = new PlaceStandings({ rpc: askInTime, texts: deviceTexts });
  const details = new PlaceDetails({
    ...{ rpc: askInTime, isSignedIn: () => account() !== null },
    // Passes on only the photos being read for this one place, out of all that the photo store is
    // busy with.
    readingPhotos: (id) => photoStore.reading((target) => target.kind === "place" && target.place === id),
  });
  const lists = new PlaceLists({ rpc: askInTime, texts: deviceTexts, outbox });
  // The cover made for the charts last seen. It is kept by the identity of the charts object, so
  // isCharted, asked place by place, builds it once per set of charts. Charts altered within the
  // same object would go unnoticed here.
  let cover: { readonly of: object; readonly at: (place: PlaceRecord) => boolean } | null = null;
  const isCharted = (place: PlaceRecord) => {
    const { charts } = compute;
    // Until charts are there, no place counts as charted.
    if (!charts) return false;
    if (cover?.of !== charts) cover = { of: charts, at: chartCoverOf(charts) };
    return cover.at(place);
  };
  const places = new ChartPlaces({ published, standings, outbox, details, isCharted, account });
  // Other charts can turn the answer of isCharted, so the places are worked out again.
  compute.chartsChanged.add(() => places.change());
  return { published, standings, details, lists, places };
}

/**
 * The layer, the hosts and the card refer to each other through arrows, some of them to a const
 * declared further down. None of these arrows may run before joinPlaces has reached the end.
 */
export function joinPlaces(screen: ChartScreen): void {
  const { chart, follow, form, composer, layout, settings, tasks, searchSources, thingActions } = screen;
  const model = placesOf(screen);
  const { details, places, published, standings, lists } = model;
  keepRead(screen, model);
  // Something waiting to be sent knows only an id. These look it up first among the places and
  // then among the lists, and give undefined where they know nothing.
  screen.unsent.names.push(
    (id) => places.find(id)?.name,
    (id) => lists.current.find((list) => list.id === id)?.name,
  );

  const layer = chart.add(
    new PlaceLayer(
      (id) => card.open(id),
      (id) => photoStore.photo(id, "t"),
    ),
  );
  // The photos drawn for an account go when it leaves. They are asked for again for the next
  // account, and whenever the chart comes to rest.
  onAccountLeft(() => layer.photos.forget());
  onOtherAccount(() => layer.wantPhotos());
  chart.settled.add(() => layer.wantPhotos());
  onOtherMarks(chart, () => layer.keepClearOfMarks());
  places.onChange(() => layer.show(places.visible));
  const hiddenKinds = () => hiddenPlaceKinds(settings.prefs);
  const showKinds = () => layer.hideKinds(hiddenKinds());
  settings.onChange(showKinds);
  // Called once by hand, because onChange speaks only of later changes.
  showKinds();
  chart.onReady(() => chart.tapOrder.addThings(PLACES_TOP_LAYER, layer));

  // Stands for the time a place is on the card. Each place shown gets a new controller, as an
  // aborted one cannot be used again, and closing the card aborts it. The host reads it through a
  // function, so actions get the signal of the moment.
  let closing = new AbortController();
  const showPlace = (id: string) => void card.open(id);
  const isThere = (id: string) => places.find(id) !== null;
  // Shared by the card's actions and by the user's own places. It takes contributor and not
  // account, so where contributions are switched off a signed-in user counts as nobody here.
  const host: PlaceActionsHost = {
    ...{ account: contributor, places, standings, lists, form, outbox, photos: photoStore, showPlace, isThere },
    forget: (id) => details.forget(id),
    closePlace: () => card.close(),
    cardClosing: () => closing.signal,
    // The details are forgotten before the card reads again, otherwise it could be given those
    // from before the change. Standings and published places refresh on their own, without the
    // card waiting for them.
    changed: (id) => {
      details.forget(id);
      void standings.refresh();
      void published.refresh();
      void card.read();
    },
  };
  const reviewHost: ReviewActionsHost = {
    ...{ form, outbox, photos: photoStore, account: contributor },
    // The form took the place of the card, so the card comes back once it is closed.
    closed: (id) => card.reopen(id),
    changed: host.changed,
  };
  const reviews = new ReviewsPage({ tasks, account, openPerson: screen.openPerson });
  const card = new PlaceCard({
    ...{ tasks, places, details, account },
    nearestName: async ({ lon, lat }) => (await nearestNamedPlace(lon, lat)).near?.name ?? null,
    follows: [
      (changed) => accountStore.subscribe(changed),
      (changed) => photoStore.onChange(changed),
      (changed) => outbox.onChange(changed),
    ],
    // Called with a place when one is shown and with nothing when the card closes. The ring on the
    // chart follows both, but the chart moves only for a place.
    shown: (place) => {
      layer.ring(place);
      if (place) {
        closing = new AbortController();
        void showOnChart(place.lon, place.lat);
      } else closing.abort();
    },
    ownActions: (place, detail) => [
      ...placeOwnActions(host, place, detail),
      ...thingActions.flatMap((actionsOf) => actionsOf(place)),
    ],
    moreActions: (place, detail) => placeMoreActions(host, place, detail),
    // Adding a photo needs a contributor, a place without own.added, and room for one more. The
    // photos of the detail are counted once it has been read, and those of the place until then.
    reviewActions: (place, detail) => [
      ...reviewActions(reviewHost, place, detail),
      ...(contributor() !== null && !place.own?.added && photoRoom(place.id, detail?.photos ?? place.photos) > 0
        ? [{ label: t("places.addPhoto"), run: () => void addPlacePhoto(place) }]
        : []),
    ],
    reviewsNow: ({ id }, told) => reviewsNow(outbox, id, told),
    // The rating and the number of reviews come from the detail if there is one. Both are taken
    // from the same source, so the average fits the count.
    openReviews: (place, detail) => {
      const { rating_avg: avg, review_n: n } = detail ?? place;
      reviews.open(place, { avg, n }, () => card.reopen(place.id));
    },
    photos: (place, photos, review) =>
      placePhotos({ place, photos, account: account(), ...(review !== undefined && { review }) }),
  });
  /** The card may cover the place. */
  const showOnChart = async (lon: number, lat: number) => {
    await layout.settle();
    follow.setMode("free");
    follow.goTo(lon, lat, Math.max(chart.map.getZoom(), CARD_ZOOM));
  };

  joinYourPlaces(screen, host, card);
  composer.kinds.push(
    new PlaceComposer({
      ...{ outbox, photos: photoStore, showPlace, isThere },
      pickPhotos: (options) => new PhotoPicker(options),
      isSignedIn: () => contributor() !== null,
      centre: () => {
        const { lat, lng: lon } = chart.map.getCenter().wrap();
        return { lat, lon };
      },
    }),
  );
  // The search lists the visible places but finds a single one by id among all that the model
  // knows. drawnKinds uses the same hidden kinds as the layer, so search and chart agree.
  searchSources.push(
    placeSource({
      places: () => places.visible,
      find: (id) => places.find(id),
      load: () => readAgain(model),
      onChange: (hear) => places.onChange(hear),
      drawnKinds: () => {
        const hidden = hiddenKinds();
        return PLACE_KINDS.filter((kind) => !hidden.includes(kind));
      },
      open: (id, back) => card.open(id, { back, backFrom: () => t("chrome.search.title") }),
    }),
  );
}

/**
 * Starts both reads without waiting: the results arrive through the models' own change calls.
 */
function readAgain({ published, standings }: PlacesModel): void {
  published.refreshAgain();
  void standings.refresh();
}

/** Read at the start, for another account, where somebody looks, and now and then while somebody does. */
function keepRead({ chart, watch }: ChartScreen, model: PlacesModel): void {
  const { published, standings, details, lists, places } = model;
  const read = () => readAgain(model);
  // For when details already held may be wrong. They are dropped before the read, so none of them
  // outlives it.
  const readAnew = () => {
    details.forgetAll();
    read();
  };
  // before is the account last taken, null when signed out. last is the last one that was signed
  // in, and outlives signing out: after "a" leaves, before is null while last is still "a", which
  // is whose standings and lists have to be forgotten.
  let before: string | null = null;
  let last: string | null = null;
  // Answers whether the account was another one, in which case it has already read. The models get
  // the new account before that read, so nothing is asked for under the old one.
  const take = () => {
    const now = account();
    if (now === before) return false;
    before = now;
    last = now ?? last;
    details.forgetAll();
    standings.setAccount(now);
    // The lists go by contributor, so they have no account where contributions are switched off,
    // even with somebody signed in.
    lists.setAccount(contributor());
    places.accountChanged();
    read();
    return true;
  };
  accountStore.subscribe(take);
  accountStore.afterAccountExit(() => {
    // Nobody was signed in since the page was opened, so nothing was kept under an account.
    if (last === null) return;
    standings.forget(last);
    lists.forget(last);
  });
  chart.onReady(() => {
    // Signed out at the start, null equals null and take does nothing, so the read is made here.
    // If take did find another account it has read already, and a second read is spared.
    if (!take()) read();
  });
  chart.settled.add(() => {
    // Moving about asks the server only when the view needs cells that are lacking, and not at all
    // while offline.
    if (navigator.onLine && published.lacksCells) published.refreshAgain();
  });
  addEventListener("online", read);
  // A block can change whose words may be shown, so the details go, and the lists, which readAnew
  // leaves alone, are refreshed too.
  blocksChanged.add(() => {
    readAnew();
    void lists.refresh();
  });
  // A place may have been checked, changed or reviewed.
  onChangedRecords(watch.core, ["notices"], readAnew);
  setInterval(() => {
    if (document.visibilityState === "visible") read();
  }, EVERY_MS);
}
