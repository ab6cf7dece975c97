// The line that tells of an anchor whose alarm is off on this device.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { View } from "../../elements/view.ts";

export interface NoAlarmFacts {
  readonly anchor: DragView["anchor"];
  readonly alarmOn: boolean;
  readonly anchorTaskOpen: boolean;
  /** A device of the crew that is heard has its alarm on. */
  readonly crewWatches: boolean;
}

export class NoAlarmLine {
  private readonly open: () => void;
  private readonly view = new View(() => this.line());
  readonly root = this.view.root;
  private isShown = false;
  private setAt: number | null = null;
  /** The anchor for which the user does not want to be told. */
  private dismissed: number | null = null;
  private crewWatched = false;

  /** `open` shows the switch. */
  constructor(open: () => void) {
    this.open = open;
    this.root.className = "qm-no-alarm";
    this.root.hidden = true;
  }

  sync({ anchor, alarmOn, anchorTaskOpen, crewWatches }: NoAlarmFacts): void {
    this.setAt = anchor?.time ?? null;
    // Switched off again, it is told again; and where it was dismissed since another device watched, which stopped.
    if (alarmOn || (this.crewWatched && !crewWatches)) this.dismissed = null;
    this.crewWatched = crewWatches;
    this.isShown = anchor !== null && !alarmOn && !anchorTaskOpen && this.dismissed !== this.setAt;
    this.root.hidden = !this.isShown;
    this.view.draw();
  }

  later(): void {
    this.dismissed = this.setAt;
    this.isShown = false;
    this.root.hidden = true;
    this.view.draw();
  }

  private line(): unknown {
    if (!this.isShown) return nothing;
    return html`<div class="qm-sline" data-whole data-sev="warn" role="status">
      <button type="button" class="qm-no-alarm-open" @click=${this.open}>${t("anchorConsole.noAlarmText")}</button>
      <button type="button" class="qm-button" @click=${() => this.later()}>${t("anchorConsole.notNow")}</button>
    </div>`;
  }
}
