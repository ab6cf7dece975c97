// Opens the plots of what the instruments said: of the last hours, along a track, or aboard a shared boat.
import { backendClient } from "../../backend/backendClient.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import { PlotHistory } from "../../model/tracks/plotHistory.ts";
import { PlotHistoryReads, type PlotTarget } from "../../model/tracks/plotHistoryReads.ts";
import { PlotHistoryCard } from "../../screens/plotHistory/plotHistoryCard.ts";
import type { PageRecords } from "../pageRecords.ts";
import type { AccountTracks } from "../tracks/accountTracks.ts";

export type PlotOpener = (target: PlotTarget, way?: Pick<TaskOptions, "back" | "backFrom">) => void;

const TASK = "plot-history";

interface PlottedParts {
  readonly core: Pick<CoreHandle, "onWatchState">;
  readonly layout: Pick<PageLayout, "settle">;
  readonly records: PageRecords;
  readonly tasks: TaskPanel;
  readonly tracks: Pick<AccountTracks, "reads" | "settled">;
}

export function plotOpenerOf({ core, layout, records, tasks, tracks }: PlottedParts): PlotOpener {
  const { observations, store, work: runner } = records;
  const settled = () => Promise.all([tracks.settled(), observations.observationsIdle()]);
  const reads = new PlotHistoryReads({ store, reads: tracks.reads, client: backendClient, runner, settled });
  const history = new PlotHistory({
    ...{ read: (...asked) => reads.read(...asked), runner, now: () => Date.now() },
    isHidden: () => document.visibilityState === "hidden",
    setTimer: (run, ms) => setTimeout(run, ms),
  });
  // Readings that came while nobody saw the page are read when somebody does.
  document.addEventListener("visibilitychange", () => history.heard());
  core.onWatchState(() => history.heard());
  let card: PlotHistoryCard | null = null;
  tasks.onClose(TASK, () => {
    card?.close();
    history.close();
  });
  /** Whoever taps the wind wants to see it: on a phone held sideways the plots lie below the panel's edge. */
  const fillIfCut = async () => {
    if (tasks.fullscreenWanted) return;
    await layout.settle().catch(() => {
      // Then it is looked at as it stands.
    });
    if (tasks.current !== TASK || history.target.kind !== "recent" || !card?.isCut) return;
    tasks.setFullscreen(true);
    // The user did not ask for it: the next task opens beside the chart again.
    tasks.fullscreenWanted = false;
  };
  return (target, way = {}) => {
    card ??= new PlotHistoryCard(history);
    const plots = card;
    const shown = history.show(target);
    tasks.open(TASK, () => plots.title, [plots.root], { ...way, allowFullscreen: true });
    plots.open();
    if (target.kind === "recent") void shown.then(fillIfCut);
  };
}
