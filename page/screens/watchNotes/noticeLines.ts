// Names what the watch has just sounded for: the charted hazard ahead, and the vessel that comes too close.
import { html } from "lit-html";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { fmtRange } from "../../../src/units.ts";
import type { HazardView } from "../../../src/watch/hazardNotice/hazardWatch.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { View } from "../../elements/view.ts";
import { collisionText } from "../../model/ais/passWords.ts";
import "./watchNotes.css";

export interface NoticeLinesOptions {
  readonly core: Pick<CoreHandle, "onWatchState">;
  /** Without a chart there is nothing to lead to. */
  readonly showHazard?: (at: LatLon) => void;
  readonly showVessel?: (mmsi: number) => void;
  /** The page has to make room, or has more of it. */
  readonly changed: () => void;
}

interface Notice {
  readonly words: string;
  readonly show: (() => void) | undefined;
}

/** Nearer to the bow than that lies dead ahead. */
const DEAD_AHEAD_DEG = 3;

export function hazardText({ label, mode, aheadM, relativeDeg }: NonNullable<HazardView["shown"]>): string {
  if (mode === "inside") return t("chart.hazard.here", { label });
  return t("chart.hazard.ahead", { label, dist: fmtRange(aheadM), where: whereText(relativeDeg) });
}

function whereText(relativeDeg: number | null): string {
  if (relativeDeg === null) return t("opsCore.hazard.ahead");
  const deg = Math.round(Math.abs(relativeDeg));
  if (deg <= DEAD_AHEAD_DEG) return t("opsCore.hazard.deadAhead");
  return relativeDeg < 0 ? t("opsCore.hazard.toPort", { deg }) : t("opsCore.hazard.toStarboard", { deg });
}

export class NoticeLines {
  private readonly options: NoticeLinesOptions;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private notices: readonly Notice[] = [];

  constructor(options: NoticeLinesOptions) {
    this.options = options;
    this.root.className = "qm-notice-lines";
    // Here and not on the words: a button is called by what it says, and by its title where that is a part of its own.
    this.root.setAttribute("role", "status");
    options.core.onWatchState((state) => this.take(state));
  }

  private take({ hazard, collision }: WatchState): void {
    const { showHazard, showVessel, changed } = this.options;
    const notices: Notice[] = [];
    const named = collision?.named;
    if (named) notices.push({ words: collisionText(named), show: showVessel && (() => showVessel(named.target.mmsi)) });
    const shown = hazard?.shown;
    if (shown) notices.push({ words: hazardText(shown), show: showHazard && (() => showHazard(shown.at)) });
    const isSame =
      notices.length === this.notices.length && notices.every(({ words }, i) => words === this.notices[i]?.words);
    const hasRoom = notices.length === this.notices.length;
    this.notices = notices;
    if (isSame) return;
    this.view.drawNow();
    if (!hasRoom) changed();
  }

  private template(): unknown {
    return this.notices.map(({ words, show }, i) =>
      show
        ? html`<button
            type="button"
            class="qm-notice-line"
            title=${t("chart.collision.show")}
            @click=${() => this.notices[i]?.show?.()}
          >
            ${words}
          </button>`
        : html`<p class="qm-notice-line">${words}</p>`,
    );
  }
}
