// Asks the devices aboard a boat to let this one join, and says how that goes.
import { html, nothing } from "lit-html";
import { type MessageKey, t, wordsOf } from "../../../../src/i18n/index.ts";
import { openDialog } from "../../../elements/dialogs.ts";
import type { CrewViewSource } from "../../../model/crew/crewViewSource.ts";
import type { CrewJoinRequest, CrewJoinState } from "../../../model/crew/joining/crewJoinRequest.ts";

export interface AskAboardHost {
  readonly request: CrewJoinRequest;
  readonly crew: CrewViewSource;
  /** On her a device of this account may begin a crew of its own. */
  readonly mayAlone: boolean;
}

/** "alone": the user would rather begin a crew of this device's own. "left": nothing happened. */
export type AskedAboard = "joined" | "alone" | "left";

/**
 * States and reasons of failure share this one table. A word that is missing here is shown as a
 * failed join.
 */
const LINES: Readonly<Record<string, MessageKey>> = {
  sending: "social.vessel.sending",
  checking: "social.vessel.checking",
  asking: "social.vessel.asking",
  quiet: "social.vessel.quiet",
  offline: "social.vessel.offline",
  answered: "social.vessel.joining",
  network: "social.vessel.noServer",
  timeout: "social.vessel.timeout",
  refused: "social.vessel.notYours",
  expired: "social.vessel.noAnswer",
  unjoined: "social.vessel.joinFailed",
};

export function askAboard(
  { request, crew, mayAlone }: AskAboardHost,
  vessel: string,
  name: string,
): Promise<AskedAboard> {
  // Settles only when the dialog closes. Until then a failure is just a line with a retry button,
  // and the promise never rejects.
  return new Promise((resolve) => {
    let line = "sending";
    let isOver = false;
    // Stays "left" unless `end` sets another outcome, so a dialog closed in any other way counts
    // as left.
    let outcome: AskedAboard = "left";
    let withdraw = () => {};
    // The pairing's attempt number just before the join was sent; null while no code has been
    // answered, and then news of the crew is ignored.
    let attempt: number | null = null;
    const say = (now: string, isFailed = false) => {
      line = now;
      isOver = isFailed;
      dialog.view.draw();
    };
    const hear = (state: CrewJoinState) => {
      // Each question takes a moment only: the line of before it stays readable.
      if (state.state === "checking") return;
      if (state.state === "failed") say(state.why, true);
      else say(state.state);
      if (state.state !== "answered") return;
      // Read before `crew.send`, so that the pairing's next number can be told from this one. With
      // 3 noted here, an end reported under 3 belongs to an earlier pairing; an end under 4 means
      // that this join failed.
      attempt = crew.view.pairing.attempt;
      crew.send({ type: "crew.join", code: state.code });
    };
    const ask = () => {
      // On a retry, this keeps news about the failed join from being taken for the new one.
      attempt = null;
      withdraw = request.ask(vessel, hear);
    };
    // Makes a handler for a button. The outcome is set before closing, since `closed` resolves
    // with it.
    const end = (how: AskedAboard) => () => {
      outcome = how;
      dialog.close();
    };
    const button = (words: string, run: () => void, look = "") =>
      html`<button type="button" class="qm-button ${look}" @click=${run}>${words}</button>`;
    const dialog = openDialog({
      title: name,
      closed: () => {
        // However the dialog closes, the request is withdrawn and the subscription released before
        // the caller hears the outcome.
        withdraw();
        release();
        resolve(outcome);
      },
      content: () => html`
        <p class=${isOver ? "qm-status" : "qm-spinner"} role="status" ?data-error=${isOver}>
          ${wordsOf(LINES[line] ?? "social.vessel.joinFailed")}
        </p>
        <div class="qm-actions">
          ${mayAlone ? button(t("social.vessel.alone"), end("alone")) : nothing} ${button(t("chrome.cancel"), end("left"))}
          ${isOver ? button(t("social.page.retry"), ask, "primary") : nothing}
        </div>
      `,
    });
    const release = crew.subscribe(({ crew: own, pairing }) => {
      if (attempt === null) return;
      // Membership of the asked vessel decides first, whatever the attempt number says.
      if (own?.vessel?.id === vessel) end("joined")();
      else if (pairing.attempt !== attempt && pairing.end !== null) say("unjoined", true);
    });
    // Comes last: the answers redraw `dialog`, which has to exist by then.
    ask();
  });
}
