// The button that has the depth under the boat, or a measured distance, said aloud as it changes.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import { type ChoiceRoom, ToolChoices } from "../../layout/toolChoices.ts";
import { CALLOUT_SOURCES, type CalloutSource, type Callouts } from "../../model/callouts.ts";
import type { Speaker } from "../../platform/speaker.ts";

export interface CalloutsToolOptions {
  readonly core: Pick<CoreHandle, "watchState" | "onWatchState">;
  readonly speaker: Pick<Speaker, "ready">;
  readonly status: Pick<StatusStack, "show">;
  readonly layout: ChoiceRoom;
  readonly callouts: Callouts;
}

/** How long it says that nothing can be said. */
const REASON_MS = 6000;

/**
 * The first set names the button while that source is being said, the second names the entries of
 * the list to choose from.
 */
const TITLES = { sounder: "callouts.sounderOn", distance: "callouts.distanceOn" } as const;
const CHOICES = { sounder: "callouts.sounder", distance: "callouts.distance" } as const;

export function calloutsTool({ core, speaker, status, layout, callouts }: CalloutsToolOptions): HTMLElement {
  const sayWhy = (words: string) => {
    status.show("callouts", words, "warn");
    setTimeout(() => status.show("callouts", null), REASON_MS);
  };
  // Whether there is anything to say from this source now. It is asked afresh at each draw and
  // each tap, because instruments and measurements come and go.
  const has = (source: CalloutSource): boolean => {
    if (source === "distance") return callouts.hasDistance;
    // Without GPS time nobody knows how old a depth is, and none is said.
    const { instruments, observationClock } = core.watchState ?? {};
    return Boolean(instruments?.depth && observationClock);
  };
  // A source that is switched on never counts as lacking, even when its data has stopped, so the
  // button still reads as one that can be switched off.
  const isLacking = () => callouts.source === null && !CALLOUT_SOURCES.some(has);
  const start = async (source: CalloutSource) => {
    // Chosen before the speaker has answered, so the button shows the tap at once; it is taken
    // back below if there is no voice.
    callouts.choose(source);
    if (await speaker.ready()) return;
    // Whoever relies on a voice must not take its silence for an unchanged depth.
    callouts.choose(null);
    sayWhy(t("native.speech.browserCannotSpeak"));
  };
  // The order matters: an open list closes first, then a running callout stops. Just when neither
  // applies do the sources count: none gives the reason, one starts directly, and with two the
  // user chooses.
  const press = () => {
    const [first, ...others] = CALLOUT_SOURCES.filter(has);
    if (choices.isOpen) choices.close();
    else if (callouts.source) callouts.choose(null);
    else if (!first) sayWhy(t("callouts.needs"));
    else if (others.length > 0) choices.open();
    else void start(first);
  };
  const view: View = new View(
    () => {
      const title = t(callouts.source ? TITLES[callouts.source] : "callouts.title");
      const isOff = isLacking();
      // Marked with `aria-disabled` and not `disabled`, because a disabled button takes no taps
      // and `press` could not say what is missing.
      return html`<button
          class="qm-tool"
          aria-pressed=${callouts.source !== null}
          aria-expanded=${choices.isOpen}
          aria-label=${title}
          title=${isOff ? t("callouts.needs") : title}
          aria-disabled=${isOff}
          @click=${press}
        >
          ${icon("voice")}
          <span>${title}</span>
        </button>
        ${choices.template()}`;
    },
    { follows: [(changed) => core.onWatchState(changed), (changed) => callouts.changed.add(changed)] },
  );
  // The list and the view need each other: the list is given the view, and the view's template
  // reads the list. A draw before this assignment would throw.
  const choices = new ToolChoices(layout, view, () =>
    CALLOUT_SOURCES.map((source) => ({ label: t(CHOICES[source]), run: () => void start(source) })),
  );
  view.root.dataset.goes = "tools";
  return view.root;
}
