// Joins the user's marks: drawn on the chart, set from its menu, moved by a tap, listed in the menu, found by the search.
import { html } from "lit-html";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { Mark } from "../../../src/route/mark.ts";
import { bringIntoSight } from "../../chart/follow/bringIntoSight.ts";
import type { ScreenPoint } from "../../chart/map/chartHost.ts";
import { USER_MARKS_LAYER, UserMarks } from "../../chart/userMarks/userMarks.ts";
import { iconElement } from "../../elements/icon.ts";
import { richText } from "../../elements/richText.ts";
import { TapBar } from "../../elements/tapBar.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import type { ChartMenuEntry, NamedSpot } from "../../model/chartMenuEntry.ts";
import { exportGpx } from "../../model/routes/gpxExchange.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import { markSource } from "../../model/search/markSource.ts";
import { afterShownSeconds } from "../../run/shownSeconds.ts";
import { timeId } from "../../run/timeId.ts";
import { MarkCard } from "../../screens/marks/markCard.ts";
import { markName } from "../../screens/marks/markRow.ts";
import { MarksPage } from "../../screens/marks/marksPage.ts";
import type { SpotFacts } from "../../screens/routes/spotFacts.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Joins the marks store to the chart layer, the mark's card, the list page, the search and the
 * chart's menus. Changes to marks or plans come back through show, which hands the layer the
 * marks, the one on the card and the plan in use. Moving takes several steps: the card asks, a bar
 * waits over the chart, and the next tap writes the new position. Moves and deletions can be taken
 * back for a few seconds.
 */
const TASK = "mark";
/**
 * Seconds, for the card's countdown. The toasts want milliseconds, so 8 becomes 8000 there.
 */
const UNDO_S = 8;
const CARD_ZOOM = 12;

/**
 * What the other route parts may do with marks. Opening an unknown id does nothing, and a point
 * without a mark gives undefined.
 */
export interface JoinedMarks {
  readonly open: (id: string, options?: TaskOptions) => void;
  /** The mark under a finger, as a place that a route can go to. */
  readonly at: (point: ScreenPoint) => NamedSpot | undefined;
}

export function joinMarks(screen: ChartScreen, routes: RoutesController, facts: SpotFacts): JoinedMarks {
  const { boat, chart, composer, layout, menu, tasks, toaster } = screen;
  const { marks } = routes;
  const layer = chart.add(new UserMarks((id) => open(id), markName));
  chart.onReady(() => chart.tapOrder.addThings(USER_MARKS_LAYER, layer));

  const suggest = (mark: Mark): readonly ChartMenuEntry[] => {
    // Checked each time the card asks for its actions. The card also follows the account store, so
    // the offer can appear or go with a sign-in.
    if (!accountStore.snapshot.user) return [];
    const { name, note, lat, lon } = mark;
    const given = { title: name, words: note, at: { lat, lon } };
    const run = () => void composer.open({ what: "place", only: true, door: "mark", ...given });
    return [{ label: t("marks.shareAsPlace"), run }];
  };
  const card = new MarkCard({
    ...{ marks, facts, move: (mark) => move(mark), remove: (mark) => remove(mark), undo: (mark) => bringBack(mark) },
    plans: () => routes.store.plans,
    newPlan: () => routes.newPlan()?.id,
    // The list of thingActions is read at each call, not copied here. That matters because
    // joinRouteTo adds its own entry after this join has run.
    actions: (mark) => [...screen.thingActions.flatMap((actionsOf) => actionsOf(spotOf(mark))), ...suggest(mark)],
    follows: [(changed) => routes.onChange(changed), (changed) => accountStore.subscribe(changed)],
  });
  const show = () => {
    // A deleted mark stays on the card so that it can be brought back, but the layer is told that
    // none is shown.
    const shown = card.isDeleted ? null : card.markId;
    layer.show(marks.marks, shown, routes.inUse?.id ?? null);
  };
  const open = (id: string, options: TaskOptions = {}, note = "") => {
    const mark = marks.item(id);
    if (!mark) return;
    // Comes before the card is filled. Should opening close the task of an earlier mark, the
    // onClose handler below empties the card, and in the other order it would empty the new mark.
    tasks.open(TASK, () => t("searchRows.yourMark"), [card.root], options);
    card.open(mark, note);
    show();
    // The card may cover it.
    void bringIntoSight(screen, mark, { zoom: CARD_ZOOM });
  };
  tasks.onClose(TASK, () => {
    // With the card gone the countdown has nothing left to close.
    endUndo();
    card.close();
    show();
  });
  marks.onChange(() => {
    show();
    // It was deleted on another device.
    const { markId, isDeleted } = card;
    // A mark deleted from this card is missing from the store too, but isDeleted keeps its card
    // open for the undo.
    if (tasks.current === TASK && markId !== null && !isDeleted && !marks.item(markId)) tasks.close();
  });
  routes.onChange(show);

  // Set, moved, deleted ----------------------------------------------------------------------------------------------

  const add = ({ lat, lon }: LatLon) => {
    const now = Date.now();
    // A new mark belongs to the plan in use, if there is one, and the card then says so. If put
    // gives nothing back, no card opens.
    const planId = routes.inUse?.id ?? null;
    const made = marks.put({
      ...{ id: timeId(), name: "", note: "", icon: "pin", lat, lon, planId },
      ...{ createdAt: now, updatedAt: now },
    });
    if (made) open(made.id, {}, planId === null ? "" : t("marks.addedToPlan"));
  };
  // The label is a function, so its words are looked up when the entry is asked for and not once
  // at the join.
  const entry = (label: () => string) => (at: LatLon) => [
    { label: label(), icon: iconElement("plus"), run: () => add(at) },
  ];
  screen.menuEntries.push(entry(() => t("readout.addMarkHere")));
  screen.spotActions.push(entry(() => t("readout.addMark")));

  // Set while the chart waits for the tap that places this mark. The callback given to
  // mapWork.start clears it, so a move that is broken off leaves nothing behind.
  let moving: Mark | null = null;
  const moveBar = new TapBar(() => layout.mapWork.stop());
  const move = (mark: Mark) => {
    moving = mark;
    moveBar.show(richText("marks.moveTap", { name: html`<strong>${markName(mark)}</strong>` }));
    layout.mapWork.start(moveBar.root, () => {
      moving = null;
    });
  };
  chart.tapOrder.add("work", ({ at }) => {
    // Kept in a constant of its own, because stopping the map work below can clear moving before
    // the new position is written.
    const mark = moving;
    if (!mark) return null;
    return () => {
      layout.mapWork.stop();
      const place = ({ lat, lon }: LatLon) => {
        marks.change(mark.id, { lat, lon });
        // Another mark's card may be open by the time this is taken back.
        if (card.markId === mark.id) facts.ask({ lat, lon });
      };
      place(at);
      // The undo writes back the lat and lon of the record read before the move. It therefore
      // relies on marks.change not altering that same object.
      const undo = { words: t("marks.undo"), run: () => place(mark) };
      toaster.show(t("marks.moved"), { ms: UNDO_S * 1000, action: undo });
    };
  });

  // Does nothing until the first deletion, then stops the running countdown. Without that,
  // deleting one mark at 0 s and another at 5 s would close the second card at 8 s instead of 13
  // s.
  let endUndo = () => {};
  const remove = (mark: Mark) => {
    endUndo();
    // The card has to know of the deletion before the store does. The change handler above closes
    // the task when the mark is missing and isDeleted is still false, which would take the undo
    // away.
    card.showDeleted(mark);
    marks.remove([mark.id]);
    endUndo = afterShownSeconds(UNDO_S, () => {
      if (tasks.current === TASK && card.isDeleted) tasks.close();
    });
  };
  const bringBack = (mark: Mark) => {
    endUndo();
    // The whole record goes back under its old id, with a fresh updatedAt so that its return
    // counts as the latest change.
    marks.put({ ...mark, updatedAt: Date.now() });
    open(mark.id);
  };
  const removeAll = (ids: readonly string[]) => {
    // Collected before the removal, as the store could not give them afterwards. Unknown ids drop
    // out, so three ids with one missing are reported as 2.
    const gone = ids.flatMap((id) => marks.item(id) ?? []);
    marks.remove(ids);
    const run = () => void marks.putAll(gone.map((mark) => ({ ...mark, updatedAt: Date.now() })));
    toaster.show(t("chart.marks.deleted", { n: gone.length }), {
      ...{ ms: UNDO_S * 1000, action: { words: t("marks.undo"), run } },
    });
  };

  // Found ------------------------------------------------------------------------------------------------------------

  const listed: TaskOptions = {
    back: () => void tasks.openPage("marks"),
    backFrom: () => t("plans.marks"),
  };
  const page = new MarksPage({
    ...{ marks, remove: removeAll, open: (id) => open(id, listed) },
    here: () => {
      // Panning round the world can carry the centre's longitude past 180. wrap() brings it back
      // into range, 190 becoming -170. The centre serves only while the boat has no place.
      const { lat, lng: lon } = chart.map.getCenter().wrap();
      return boat.place ?? { lat, lon };
    },
    planInUse: () => routes.inUse?.id ?? null,
    share: (chosen) => {
      exportGpx([], chosen).catch((error: unknown) => {
        console.warn("marks: export failed", error);
        toaster.show(t("plans.exportFailed"), { tone: "warn" });
      });
    },
  });
  menu.add(page.menuPage);
  screen.searchSources.push(
    markSource({
      marks: () => marks.marks,
      onChange: (hear) => marks.onChange(hear),
      open: (id, back) => open(id, { back, backFrom: () => t("chrome.search.title") }),
    }),
  );
  return {
    open,
    at: (point) => {
      // The first hit decides. If the store no longer has that mark, the answer is undefined even
      // though the layer still finds it.
      const [hit] = layer.hitsAt(point);
      const mark = hit && marks.item(hit.key);
      return mark && spotOf(mark);
    },
  };
}

const spotOf = ({ name, lat, lon }: Mark): NamedSpot => ({ name, lat, lon });
