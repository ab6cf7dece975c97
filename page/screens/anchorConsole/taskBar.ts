// The row of buttons at the bottom of the chart.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { ACROSS, moveFocus } from "../../elements/focusKeys.ts";
import { type IconName, icon } from "../../elements/icon.ts";

/** Where this device is. */
export interface AboardFacts {
  /**
   * Counts only together with `onBoat`; without that the device is shown as not aboard.
   */
  readonly ashore: boolean;
  readonly onBoat: boolean;
  /** The track records. */
  readonly recording: boolean;
}

export interface TaskBarCallbacks {
  readonly onSocial?: () => void;
  readonly onSearch?: () => void;
  readonly onMenu: () => void;
}

/**
 * All that changes between two renderings. The bar keeps no state, so whether a menu is open and
 * what a press does come from the caller each time.
 */
export interface TaskBarFacts {
  readonly aboard: AboardFacts;
  readonly isInCrew: boolean;
  readonly aboardOpen: boolean;
  readonly pressAboard: (event: Event) => void;
  readonly anchorLook: "armed" | "active" | "";
  readonly anchorOpen: boolean;
  readonly pressAnchor: (event: Event) => void;
}

/**
 * Sign and words for each place of the device. `tip` is the title while no track records and
 * `records` the one while it does; without a boat both are the same.
 */
const ABOARD = {
  none: {
    sign: "person",
    words: "anchorConsole.notAboard",
    tip: "anchorConsole.notAboardVessel",
    records: "anchorConsole.notAboardVessel",
  },
  ashore: {
    sign: "ashore",
    words: "anchorConsole.ashore",
    tip: "anchorConsole.deviceAshore",
    records: "anchorConsole.ashoreRecording",
  },
  aboard: {
    sign: "boat",
    words: "anchorConsole.aboard",
    tip: "anchorConsole.deviceAboard",
    records: "anchorConsole.aboardRecording",
  },
} as const;

/**
 * Builds the bar anew from its arguments. The buttons for social and search are left out where
 * their callback is missing, while the aboard, anchor and menu buttons always stand.
 */
export function taskBar({ onSocial, onSearch, onMenu }: TaskBarCallbacks, facts: TaskBarFacts): unknown {
  const { isInCrew, anchorOpen, anchorLook, pressAnchor } = facts;
  const social = t(isInCrew ? "anchorConsole.crewTitle" : "anchorConsole.social");
  return html`<div class="qm-console-bar" role="toolbar" aria-label=${t("anchorConsole.taskMenu")} @keydown=${moveAlong}>
    ${aboardButton(facts)}
    <button
      type="button"
      class="qm-bar-button qm-bar-anchor ${anchorLook}"
      aria-haspopup="menu"
      aria-expanded=${anchorOpen}
      @click=${pressAnchor}
    >${icon("anchor")}<span>${t("anchorConsole.anchorButton")}</span></button>
    ${onSocial ? plain("people", social, onSocial, isInCrew ? t("anchorConsole.socialCrewLabel") : "") : nothing}
    ${onSearch ? plain("search", t("anchorConsole.search"), onSearch) : nothing}
    ${plain("menu", t("anchorConsole.menu"), onMenu)}
  </div>`;
}

function aboardButton({ aboard, aboardOpen, pressAboard }: TaskBarFacts): unknown {
  const { ashore, onBoat, recording } = aboard;
  // `onBoat` is asked first: false with `ashore` true still gives "none", and `ashore` only
  // decides between the other two.
  const { sign, words, tip, records } = ABOARD[onBoat ? (ashore ? "ashore" : "aboard") : "none"];
  // The visible word stays the same while the track records; the aria-label, the title and the
  // small mark tell of the recording.
  const label = t(words);
  return html`<button
    type="button"
    class="qm-bar-button"
    aria-haspopup="menu"
    aria-expanded=${aboardOpen}
    aria-label=${recording ? t("anchorConsole.labelRecording", { label }) : label}
    title=${t(recording ? records : tip)}
    @click=${pressAboard}
  >${icon(sign)}<span>${label}</span><i ?hidden=${!recording}></i></button>`;
}

/**
 * A button that opens no menu of its own, so it has no `aria-expanded`. Without a tip the title is
 * empty.
 */
const plain = (sign: IconName, words: string, run: () => void, tip = "") => html`<button
  type="button"
  class="qm-bar-button"
  title=${tip}
  @click=${run}
>${icon(sign)}<span>${words}</span></button>`;

/**
 * The listener sits on the bar, so `currentTarget` is the bar even when the key was pressed in a
 * button. The buttons are looked up at each key, so those left out are not counted.
 */
function moveAlong(event: KeyboardEvent): void {
  const bar = event.currentTarget;
  if (bar instanceof HTMLElement) moveFocus(event, ACROSS, bar.querySelectorAll("button"));
}
