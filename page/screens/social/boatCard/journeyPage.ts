// Where a boat has been lately, as she shows it: her way on the chart, with the spots of her log.
import { html } from "lit-html";
import type { LatLon } from "../../../../src/geo.ts";
import { t } from "../../../../src/i18n/index.ts";
import { View } from "../../../elements/view.ts";
import type { TaskPanel } from "../../../layout/tasks.ts";
import { type Journey, readJourney } from "../../../model/boats/journey.ts";
import { dateTimeHere } from "../../../model/timeHere.ts";
import type { NamedBoat } from "./boatCardFacts.ts";

/**
 * Shows one boat's journey as words in a task panel and as a line on the chart. Opening makes a
 * fresh record for the boat, and two independent reads fill it: the spots and the journey.
 * Whichever comes second draws with what the other has left in the record. That record also serves
 * as a token: an answer whose record is no longer the current one may neither draw nor change the
 * words. Closing the task drops the record and clears the chart.
 */
export interface JourneyPageHost {
  readonly tasks: TaskPanel;
  /** Reads where the entries of her log were written; nothing where there is no log. */
  readonly readSpots: (vessel: string) => Promise<readonly LatLon[]>;
  /** `isFitted`: the chart shows all of it. */
  readonly draw: (journey: Journey, spots: readonly LatLon[], isFitted: boolean) => void;
  readonly clear: () => void;
}

const TASK = "journey";

interface Shown {
  readonly vessel: string;
  journey: Journey | null;
  spots: readonly LatLon[];
}

export class JourneyPage {
  private readonly host: JourneyPageHost;
  private readonly view = new View(() => this.template());
  private shown: Shown | null = null;
  private words = "";
  private hasFailed = false;

  constructor(host: JourneyPageHost) {
    this.host = host;
    this.view.close();
    host.tasks.onClose(TASK, () => {
      this.shown = null;
      this.view.close();
      host.clear();
    });
  }

  open({ id, name }: NamedBoat, back: () => void): void {
    const shown: Shown = { vessel: id, journey: null, spots: [] };
    this.shown = shown;
    this.view.open();
    this.host.tasks.open(TASK, () => t("boatPage.journey"), [this.view.root], { back, backFrom: name });
    void this.host.readSpots(id).then((spots) => {
      shown.spots = spots;
      // Spots that come before the journey are only kept, and the first progress draws them with
      // it. Spots that come after it need a draw of their own, without fitting the chart a second
      // time.
      if (this.shown === shown && shown.journey) this.host.draw(shown.journey, spots, false);
    });
    void this.load(shown);
  }

  private async load(shown: Shown): Promise<void> {
    this.say(t("boatPage.loadingJourney"));
    // After a failure the record keeps what was read so far, so a retry hands that on to
    // readJourney and leaves the chart's view alone, unless a journey arrives whose after is null.
    let isFirst = shown.journey === null;
    const progress = (journey: Journey) => {
      if (this.shown !== shown) return;
      shown.journey = journey;
      this.host.draw(journey, shown.spots, isFirst || journey.after === null);
      isFirst = false;
      const since = t("boatPage.journeySince", { when: dateTimeHere(journey.since) });
      this.say(journey.points.length > 0 ? since : `${since} ${t("boatPage.journeyEmpty")}`);
    };
    try {
      const journey = await readJourney(shown.vessel, progress, shown.journey);
      // Where there is a journey, the words from progress stand. Only an empty answer clears the
      // chart and says that there is none.
      if (this.shown !== shown || journey) return;
      this.host.clear();
      this.say(t("boatPage.noJourney"));
    } catch (error) {
      if (this.shown === shown) this.say(error instanceof Error ? error.message : "", true);
    }
  }

  private say(words: string, hasFailed = false): void {
    this.words = words;
    this.hasFailed = hasFailed;
    this.view.draw();
  }

  private template(): unknown {
    const { shown } = this;
    const retry = () => shown && void this.load(shown);
    return html`<p class="qm-line" role="status" data-least>
      ${this.words}
      <button type="button" class="qm-link" ?hidden=${!this.hasFailed} @click=${retry}>${t("boatPage.retry")}</button>
    </p>`;
  }
}
