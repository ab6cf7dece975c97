// Joins the search: its button in the bar, its sources, and what it found on the chart.
import { t } from "../../../src/i18n/index.ts";
import type { SearchHere, SearchSource } from "../../../src/search/searchItem.ts";
import { parsePublicBoat } from "../../../src/social/liveBoat.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { SEARCH_PINS_LAYER, SearchPins } from "../../chart/search/searchPins.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { onAccountLeft } from "../../model/account/otherAccount.ts";
import { NamesFar } from "../../model/search/namesFar.ts";
import { chartNamesReader, NamesNear } from "../../model/search/namesNear.ts";
import { readNamesFile, readNamesIndex } from "../../model/search/namesReader.ts";
import { RecentPicks } from "../../model/search/recentPicks.ts";
import { type SocialKnown, socialSources } from "../../model/search/socialSource.ts";
import { typedPositionSource } from "../../model/search/typedPositionSource.ts";
import { accountCopy } from "../../platform/accountCopy.ts";
import { type PlacedItem, SearchPanel } from "../../screens/search/searchPanel.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Gathers the sources that can be searched, from typed positions and chart names to friends and
 * boats, and sets the search panel on top of them. The panel reaches the chart through the
 * functions it is given: they draw pins, fit the camera to several places or fly to one. A press
 * on a pin goes the other way, by its key into the panel. The list of sources belongs to the whole
 * screen, and the panel gets that list itself, not a copy.
 */
const MAX_FIT_ZOOM = 14;
/** Around the outermost pins, for their heads and names. */
const PIN_ROOM_PX = 44;

export function joinSearch(screen: ChartScreen): void {
  const { chart, boat, layout, follow, tasks, mainBar, searchSources, thingActions } = screen;
  // The boat's place wins over the middle of the chart, even if the chart shows other waters; kind
  // tells which of the two it is.
  const here = (): SearchHere => {
    const { lng, lat } = chart.map.getCenter().wrap();
    return boat.place ? { lat: boat.place.lat, lon: boat.place.lon, kind: "boat" } : { lat, lon: lng, kind: "chart" };
  };
  // The panel is made further down, so it is looked up only when a pin is pressed.
  const pins = chart.add(new SearchPins((key) => panel.pickKey(key)));
  const far = new NamesFar({ readIndex: readNamesIndex, readFile: readNamesFile });
  const place = { now: here, onChange: (hear: () => void) => boat.depthChanged.add(hear) };
  searchSources.push(typedPositionSource, new NamesNear(chartNamesReader(), place), far);
  searchSources.push(...socialSourcesOf(screen));

  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
  const fit = (items: readonly PlacedItem[]) => {
    // What opened or shut with the same press leaves another part of the chart free.
    layout.runFit();
    // Following would hold the camera to the boat, so it ends before the fit.
    follow.setMode("free");
    const places = items.map(({ at }) => at);
    // A single place makes a box without size, and the zoom limit keeps such a fit from going in
    // as far as the map can.
    camera.fit(places, layout.openChartPadding(PIN_ROOM_PX), { maxZoom: MAX_FIT_ZOOM, ms: 0 });
  };
  // A function, so that the user is looked up when asked and not once at the start. Whoever is
  // signed out goes by "nobody".
  const picker = () => accountStore.snapshot.user?.id ?? "nobody";
  const recent = new RecentPicks(accountCopy("quillomarn:search-recent", picker));
  onAccountLeft(() => recent.clear());
  const panel = new SearchPanel(
    {
      ...{ tasks, layout, here, fit },
      recent,
      isWide: () => layout.report().pos === "side",
      drawPins: (items, isNumbered, picked) => {
        // The names told to the chart and the tags on the pins follow the same test: an item that
        // is drawn already gets neither.
        chart.taggedNames.tell(items.filter(({ drawn }) => !drawn).map(({ title }) => title));
        // Numbers start at 1, as 0 stands for a pin without one: three numbered items give 1, 2,
        // 3, others 0, 0, 0.
        pins.show(
          items.map(({ at, key, title, drawn }, i) => ({
            ...{ key, title, lat: at.lat, lon: at.lon },
            number: isNumbered ? i + 1 : 0,
            isTagged: !drawn,
          })),
          picked,
        );
      },
      fly: ({ lat, lon }, zoom) => {
        layout.runFit();
        follow.goTo(lon, lat, zoom);
      },
      // The list is walked at each call, so actions that another join adds later are found too.
      actions: ({ title: name, at }) => thingActions.flatMap((actionsOf) => actionsOf({ name, ...at })),
      toggled: () => mainBar.draw(),
    },
    searchSources,
  );
  layout.mount("card", panel.card, "search-result");
  chart.onReady(() => chart.tapOrder.addThings(SEARCH_PINS_LAYER, pins));
  chart.map.getContainer().addEventListener("pointerdown", () => panel.blur());
  mainBar.add({
    place: "search",
    look: () => ({ icon: "search", words: t("chrome.search.title"), isOpen: panel.isOpen }),
    press: () => (panel.isOpen ? tasks.close() : panel.open()),
  });
}

/** Public boats come by the part of the sea, and by who is followed. */
const PUBLIC_SCOPES = ["chart", "near", "follow"] as const;

function socialSourcesOf({
  boats,
  publicBoats,
  flotillas,
  friends,
  social,
  settings,
  openers,
  openPerson,
}: ChartScreen): readonly SearchSource[] {
  // Collects the lists afresh at each call, so what it returns is a picture of that moment.
  const known = (): SocialKnown => {
    // Rows that can't be parsed drop out. A boat may come in more than one scope; the Map below
    // keeps one for each id. For a, b and a again it gives a, b, with a as last read.
    const shown = PUBLIC_SCOPES.flatMap((scope) => social.select(scope)).flatMap((row) => parsePublicBoat(row) ?? []);
    const drawn = new Set([...boats.list, ...publicBoats.followed, ...publicBoats.list].map(({ id }) => id));
    return {
      me: accountStore.snapshot.user?.id ?? null,
      boats: boats.list,
      // A boat without settings counts as not archived.
      archived: (id) => settings.vessels.get(id)?.archived === true,
      friends: friends.list,
      flotillas: flotillas.list,
      publicBoats: [...new Map(shown.map((boat) => [boat.id, boat])).values()],
      drawn: (id) => drawn.has(id),
    };
  };
  const onChange = (hear: () => void) => {
    // The boats tell their present list at once, which is no change.
    let isHeard = false;
    // The first call comes during subscribe, while isHeard is still false, and is swallowed. Later
    // ones find it true and get through.
    const releases = [boats.subscribe(() => isHeard && hear()), flotillas.subscribe(hear), friends.subscribe(hear)];
    isHeard = true;
    return () => {
      for (const release of releases) release();
    };
  };
  // The opener is looked up at the press; as long as none is set, the press does nothing.
  const openBoat = (id: string, back: () => void) =>
    openers.boat?.(id, { back, backFrom: () => t("chrome.search.title") });
  return socialSources({ known, onChange, openPerson, openBoat });
}
