// Brings the vessels that are heard onto the chart: carried on to now, the dangerous ones red, with where they will pass.
import { aisShown, type ShownAisTarget } from "../../../src/data/ais/aisShown.ts";
import { type AisSnapshot, aisStaleS } from "../../../src/data/ais/aisTarget.ts";
import {
  aheadOf,
  type Closing,
  classifyClosing,
  deadReckonAis,
  isMoving,
} from "../../../src/data/ais/closingVessel.ts";
import type { CollisionView } from "../../../src/watch/collision/coreCollision.ts";
import type { AisMarkerPlacer } from "../../model/ais/aisMarkerPlacer.ts";
import type { ChartHost } from "../map/chartHost.ts";
import type { AisTargets, ShownVessel } from "./aisTargets.ts";
import type { AisApproachItem } from "./approachLines.ts";

/** Beyond the view, as a part of its size: a small pan shows no gap. */
const MARGIN = 0.25;
/** The course of a vessel that does not close leads to where she will be in ten minutes. */
const AHEAD_S = 600;

export interface AisOnChartOptions {
  readonly chart: Pick<ChartHost, "inView" | "metresPerPx" | "upScreenDeg">;
  readonly targets: AisTargets;
  readonly placer: AisMarkerPlacer;
  readonly picture: (now: number) => AisSnapshot | null;
  readonly collision: () => CollisionView | undefined;
  /** "120 m in 5 min" */
  readonly passText: (closing: Closing) => string;
}

/**
 * Each refresh takes the newest picture and judgement, then hands the marks and after them the
 * approach lines to the targets. Both steps skip the handing over when nothing they compare has
 * changed.
 */
export class AisOnChart {
  /** Every vessel that is heard, also outside the view. */
  list: readonly ShownAisTarget[] = [];
  private readonly options: AisOnChartOptions;
  private selected: number | null = null;
  private drawnWords = "";
  private drawnBearing = 0;
  private drawnItems = 0;
  /**
   * The judgement in use and when it was first seen here. Its age is counted from that moment.
   */
  private judged: { readonly view: CollisionView; readonly at: number } | null = null;

  constructor(options: AisOnChartOptions) {
    this.options = options;
  }

  /**
   * The mark learns of it at once; the course line follows with the next refresh.
   */
  select(mmsi: number | null): void {
    this.selected = mmsi;
    this.options.targets.setSelected(mmsi);
  }

  find(mmsi: number): ShownAisTarget | undefined {
    return this.list.find(({ target }) => target.mmsi === mmsi);
  }

  refreshAisTargets(now: number): void {
    const picture = this.options.picture(now);
    this.list = picture ? aisShown(picture, now) : [];
    const collision = this.options.collision();
    // Compared by identity: the same view keeps its first time, however often it is handed in.
    // Without a view nothing stays red.
    if (!collision) this.judged = null;
    else if (collision !== this.judged?.view) this.judged = { view: collision, at: now };
    // The marks go first, because the approach lines start from the places that the placer gives
    // them here.
    this.drawMarks();
    this.drawApproach(now);
  }

  private drawMarks(): void {
    const { chart, targets, placer } = this.options;
    // 2 for a red vessel at the top, 1 for another red one; below, 0 for all the rest.
    const reds = new Map(this.judged?.view.reds.map(({ mmsi, top }) => [mmsi, top ? 2 : 1]));
    const isInView = chart.inView(MARGIN);
    const pixelM = chart.metresPerPx();
    placer.begin();
    const vessels = this.list.flatMap(({ target, ageS }): ShownVessel[] => {
      const { mmsi, name } = target;
      const { lon, lat } = deadReckonAis(target, ageS);
      // Tested where she is now, not where she was last heard. A vessel outside gets no place in
      // this round.
      if (!isInView(lon, lat)) return [];
      const place = placer.place(target, ageS, pixelM);
      const red = reds.get(mmsi) ?? 0;
      return [{ mmsi, name, red, lon: place.lon, lat: place.lat, dir: place.dir, isStale: ageS >= aisStaleS(target) }];
    });
    // A red vessel counts by number and degree, any other by her name alone. Movement is not in
    // here: the placer reports that.
    const key = vessels.map(({ mmsi, red, name }) => (red > 0 ? `${mmsi} ${red}` : name)).join();
    // `end` stands first so that it is called in every round, also when the words have changed;
    // the other way round it would be skipped then.
    if (!placer.end() && key === this.drawnWords) return;
    this.drawnWords = key;
    targets.setVessels(vessels);
  }

  /** How she will pass the own boat, as far as the watch has judged it. */
  closingOf({ target, ageS }: ShownAisTarget, now: number): Closing {
    const card = this.judged?.view.cards.find(({ mmsi }) => mmsi === target.mmsi);
    const own = this.judged?.view.own;
    // Without a card or an own position there is nothing to reckon with, so she counts as not
    // closing.
    if (!card || !own || !this.judged) return { kind: "notClosing" };
    const vessel = { ...deadReckonAis(target, ageS), underway: isMoving(target, ageS) };
    // The distance and time on the card are as old as the judgement, while the vessel is carried
    // on to now; this tells the difference. First seen at 10000 ms and asked at 25000 gives 15 s.
    // A clock set back gives 0, never less.
    const sinceS = Math.max(0, now - this.judged.at) / 1000;
    return classifyClosing({ cpaM: card.cpaM, tcpaS: card.tcpaS, sinceS, vessel, own });
  }

  private drawApproach(now: number): void {
    const { targets, placer, passText, chart } = this.options;
    const reds = new Set(this.judged?.view.reds.map(({ mmsi }) => mmsi));
    const items = this.list.flatMap((shown): AisApproachItem[] => {
      const { target, ageS } = shown;
      const { mmsi } = target;
      const red = reds.has(mmsi);
      // Only red vessels and the selected one get a line, and only while they move.
      if ((!red && mmsi !== this.selected) || !isMoving(target, ageS)) return [];
      const closing = this.closingOf(shown, now);
      const vessel = deadReckonAis(target, ageS);
      const isClosing = closing.kind === "closing";
      const ghost = isClosing ? closing.ghost : null;
      // Begins at the drawn mark, so that line and mark do not part. A vessel without a place,
      // such as one outside the view, starts from her reckoned position.
      const from = placer.at(mmsi) ?? vessel;
      // A closing vessel's line ends where she will be at the pass, any other's after 600 s.
      const to = aheadOf(vessel, isClosing && ghost ? closing.remainS : AHEAD_S);
      const course = [from, to].map(({ lon, lat }) => ({ lon, lat })) as [typeof to, typeof to];
      return [{ mmsi, red, course, ghost: ghost && { ...ghost, label: passText(closing) } }];
    });
    const bearing = chart.upScreenDeg();
    // Skipped only if there was nothing before either: the first empty list has to go out to clear
    // the old lines. A turned chart is passed on even without items.
    if (items.length === 0 && this.drawnItems === 0 && bearing === this.drawnBearing) return;
    this.drawnBearing = bearing;
    this.drawnItems = items.length;
    targets.setAisApproach(items);
  }
}
