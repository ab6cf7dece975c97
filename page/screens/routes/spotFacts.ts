// What is known of a spot on the chart, for the cards of waypoints and marks: its position, its depth, its way from the boat.
import { html, nothing } from "lit-html";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { courseBetween } from "../../../src/route/legWords.ts";
import { fmtRange } from "../../../src/units.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";

export interface SpotFactsOptions {
  /** Tells the depth in words as soon as it is known, and again when it is known better. */
  readonly askDepth: (at: LatLon, hear: (words: string) => void) => void;
  readonly dropDepth: () => void;
  readonly boat: () => LatLon | null;
}

export class SpotFacts {
  private readonly options: SpotFactsOptions;
  private readonly changes = new Listeners<void>();
  private at: LatLon | null = null;
  private depth = "";

  constructor(options: SpotFactsOptions) {
    this.options = options;
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** A spot that has moved is another one. */
  ask(at: LatLon): void {
    if (this.at?.lat === at.lat && this.at.lon === at.lon) return;
    this.at = at;
    this.depth = t("readout.readingDepth");
    this.options.askDepth(at, (words) => {
      if (this.at !== at) return;
      this.depth = words;
      this.changes.tell();
    });
  }

  drop(): void {
    this.at = null;
    this.options.dropDepth();
  }

  rows(): unknown {
    const { at, depth } = this;
    if (!at) return nothing;
    const boat = this.options.boat();
    const away = boat && `${fmtRange(distanceM(boat, at))} · ${courseBetween(boat, at, new Date())}`;
    return html`<dl class="qm-plan-facts">
      <dt>${t("marks.position")}</dt><dd>${positionTexts(at).map((text) => html`<span>${text}</span> `)}</dd>
      <dt>${t("marks.depth")}</dt><dd>${depth}</dd>
      ${away ? html`<dt>${t("marks.fromBoat")}</dt><dd>${away}</dd>` : nothing}
    </dl>`;
  }
}
