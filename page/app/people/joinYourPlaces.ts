// Joins the pages of what the user told about places, and the news that lead there.
import { type LatLon, parsePlace } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import type { ListItem } from "../../model/places/placeLists.ts";
import { type PlaceActionsHost, withdrawPlace } from "../../screens/places/placeActions.ts";
import type { PlaceCard } from "../../screens/places/placeCard.ts";
import { placeKindsPage } from "../../screens/places/placeKindsPage.ts";
import { PlaceListPage } from "../../screens/places/placeListPage.ts";
import { answerSuggestion } from "../../screens/places/placeSuggestions.ts";
import { YourPlacesPage } from "../../screens/places/yourPlacesPage.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Joins the page of the user's places, the lists behind it, the page of place kinds and the
 * notices that lead to a place. Openings from the page, a list or a notice all pass through open,
 * which shows the card or else moves the chart to the position given. The pages call each other
 * through functions, so they may be declared in any order as long as nothing is pressed before the
 * join has run.
 */
const FAR_ZOOM = 12;

export function joinYourPlaces(screen: ChartScreen, host: PlaceActionsHost, card: PlaceCard): void {
  const { composer, menu, notices, settings, tasks, watch } = screen;
  const { places, lists, account, changed } = host;
  const back = () => void tasks.openPage("your-places");
  /** The places of other waters are read when somebody looks there: then the card opens by itself. */
  const open = (id: string, at: LatLon | null, options: TaskOptions = {}) => {
    // A card that opened ends it here. So does a missing position: with at null there is nowhere
    // to move the chart to.
    if (card.open(id, options) || !at) return;
    screen.follow.setMode("free");
    screen.follow.goTo(at.lon, at.lat, FAR_ZOOM);
  };
  const openPlace = (id: string, at: LatLon | null = null) =>
    open(id, at, { back, backFrom: () => t("placeEdits.yours.title") });
  // Leads back to the list the item came from, not to the page of places. The constant list is
  // declared below and read only when somebody goes back.
  const openItem = (item: ListItem) => open(item.placeId, item, { back: () => list.reopen() });
  const list = new PlaceListPage({
    ...{ tasks, lists, places, account, openPlace: openItem, back },
    friends: () => screen.friends.list,
  });
  const page = new YourPlacesPage({
    ...{ places, lists, openPlace, changed },
    openList: (id) => list.open(id),
    suggest: ({ kind, name = "", words = "", ...start }) => {
      // What is left in start is read as a position, and at is passed on only if there was one. A
      // missing kind likewise gives an empty preset instead of a kind that is undefined.
      const at = parsePlace(start);
      const preset = kind === undefined ? {} : { kind };
      void composer.open({ what: "place", only: true, door: "menu", title: name, words, preset, ...(at && { at }) });
    },
    sendAgain: (item) => void outbox.retry(item),
    withdraw: (place) => withdrawPlace(host, place),
  });
  // The page is built and told of accounts in any case. Just its menu entry depends on the build
  // setting.
  if (featureOn("placeContributions")) menu.add(page.menuPage);
  menu.add(placeKindsPage(settings));
  onChangedRecords(watch.core, ["notices"], () => page.newsCame());
  addEventListener("online", () => page.newsCame());
  const take = () => page.setAccount(account());
  accountStore.subscribe(take);
  // Sets the account of this moment without waiting for the store to change.
  take();

  notices.answers.set("place_suggestion", async ({ ref, actor, place }, yes) => {
    // Without a ref there is nothing to answer, so this fails before any call. After a successful
    // answer the place is reported as changed, if the notice names one.
    if (ref === null) return { ok: false };
    const outcome = await answerSuggestion(ref, yes, actor?.name ?? null);
    if (outcome.ok && place) changed(place.id);
    return outcome;
  });
  notices.targets.yourPlaces = back;
  notices.targets.place = (id, _part, at) => {
    open(id, at);
    // A place that was approved a moment ago may not be here yet.
    if (card.openId !== id) changed(id);
  };
}
