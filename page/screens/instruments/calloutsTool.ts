// The button that has the depth under the boat said aloud as it changes.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import type { Speaker } from "../../platform/speaker.ts";

export interface CalloutsToolOptions {
  readonly core: Pick<CoreHandle, "watchState" | "onWatchState">;
  readonly speaker: Pick<Speaker, "ready">;
  readonly status: Pick<StatusStack, "show">;
  readonly set: (on: boolean) => void;
}

/** How long it says that nothing can be said. */
const REASON_MS = 6000;

export function calloutsTool({ core, speaker, status, set }: CalloutsToolOptions): HTMLElement {
  let isOn = false;
  const turn = (on: boolean) => {
    isOn = on;
    set(on);
    view.draw();
  };
  const sayWhy = (words: string) => {
    status.show("callouts", words, "warn");
    setTimeout(() => status.show("callouts", null), REASON_MS);
  };
  /** Without GPS time nobody knows how old a depth is, and none is said. */
  const isLacking = () => {
    const { instruments, observationClock } = core.watchState ?? {};
    return !isOn && !(instruments?.depth && observationClock);
  };
  const press = async () => {
    if (isLacking()) {
      sayWhy(t("callouts.needs"));
      return;
    }
    turn(!isOn);
    if (!isOn || (await speaker.ready())) return;
    // Whoever relies on a voice must not take its silence for an unchanged depth.
    turn(false);
    sayWhy(t("native.speech.browserCannotSpeak"));
  };
  const view = new View(
    () => {
      const title = t(isOn ? "callouts.sounderOn" : "callouts.title");
      const isOff = isLacking();
      return html`<button
        class="qm-tool"
        aria-pressed=${isOn}
        aria-label=${title}
        title=${isOff ? t("callouts.needs") : title}
        aria-disabled=${isOff}
        @click=${press}
      >
        ${icon("voice")}
        <span>${title}</span>
      </button>`;
    },
    { follows: [(changed) => core.onWatchState(changed)] },
  );
  view.root.dataset.goes = "tools";
  return view.root;
}
