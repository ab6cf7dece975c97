// What does not run while this device is aboard no vessel, and the way back aboard.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import "./noVesselBoard.css";

export interface NoVesselFacts {
  /** The vessel that this device was last aboard. */
  readonly last: { readonly id: string; readonly name: string } | null;
  /** An anchor is down or being set. */
  readonly anchoring: boolean;
  /** A depth alarm is switched on: it runs without a vessel too. */
  readonly depthAlarm: boolean;
}

export interface NoVesselCallbacks {
  readonly board: (id: string) => void;
  /** Opens the page of vessels; without it there is no such button. */
  readonly pick?: () => void;
}

function restWords({ anchoring, depthAlarm }: NoVesselFacts): string {
  if (anchoring) return t(depthAlarm ? "anchorConsole.noVessel.anchoringDepthOn" : "anchorConsole.noVessel.anchoring");
  return t(depthAlarm ? "anchorConsole.noVessel.idleDepthOn" : "anchorConsole.noVessel.idle");
}

export class NoVesselBoard {
  private readonly callbacks: NoVesselCallbacks;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private facts: NoVesselFacts = { last: null, anchoring: false, depthAlarm: false };

  constructor(callbacks: NoVesselCallbacks) {
    this.callbacks = callbacks;
    this.root.className = "qm-hud-novessel";
    this.root.setAttribute("role", "group");
  }

  set(facts: NoVesselFacts): void {
    this.facts = facts;
    this.view.draw();
  }

  private template(): unknown {
    const { callbacks, facts, root } = this;
    const { last } = facts;
    root.setAttribute("aria-label", t("anchorConsole.noVessel.label"));
    return html`
      <p class="qm-hud-novessel-text">${t("anchorConsole.noVessel.notAboard")} ${restWords(facts)}</p>
      <div class="qm-hud-novessel-acts">
        <button
          type="button"
          class="qm-button primary qm-hud-novessel-board"
          ?hidden=${last === null}
          @click=${() => last && callbacks.board(last.id)}
        >${t("anchorConsole.board", { name: last?.name ?? "" })}</button>
        <button type="button" class="qm-button qm-hud-novessel-other" ?hidden=${!callbacks.pick} @click=${callbacks.pick}>
          ${t(last ? "anchorConsole.noVessel.other" : "anchorConsole.noVessel.choose")}
        </button>
      </div>
    `;
  }
}
