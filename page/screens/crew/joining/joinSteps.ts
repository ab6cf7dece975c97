// The steps of a device that joins a crew: it reads the code, waits for the inviter, and is told how it ended.
import { html, nothing } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { confirmDialog } from "../../../elements/dialogs.ts";
import { crewJoinWords } from "../../../model/crew/crewQuestions.ts";
import type { PanelActions, StepMaker, StepView } from "../panel/panelState.ts";
import { CodeScannerView } from "./codeScannerView.ts";
import { JOIN_WARNINGS_MS, joinWarning } from "./joinWarning.ts";
import { pairingNotes } from "./pairingNotes.ts";
import { readScannedInvite } from "./scannedInvite.ts";

export interface ScanStep extends StepView {
  /** Takes the code of a link that was opened. */
  takeLink(code: string): void;
}

/**
 * A text from the scanner or from an opened link goes through `consume`: it is read, refused or
 * asked about, and on a yes the pairing starts and the panel goes on to the waiting step.
 */
export const joinScanStep = (panel: PanelActions, left: AbortSignal): ScanStep => {
  // True from a readable invite until the question is answered. Further texts are dropped
  // meanwhile, so one code held before the camera does not open a second question.
  let isTaking = false;
  const scanner = new CodeScannerView((text) => void consume(text, false));
  left.addEventListener("abort", () => scanner.close());
  const consume = async (text: string, fromLink: boolean) => {
    if (isTaking || left.aborted || text.trim() === "") return;
    const read = readScannedInvite(text);
    // An invite made by this very device can be read well but leads nowhere, so it is refused like
    // an unreadable one, before the scanner is stopped.
    const isOwn = "invite" in read && read.invite.inviter === panel.view.self.id;
    if ("problem" in read || isOwn) {
      // The camera goes on looking: the next code may be the right one.
      scanner.say(`⚠ ${"problem" in read ? read.problem : t("crew.refused.ownInvite")}`, true);
      return;
    }
    // Set before the first await, so that no second text can slip in between the check above and
    // the question.
    isTaking = true;
    scanner.stop();
    scanner.say(t("crew.connecting"));
    if (await mayJoin(panel, { name: read.invite.name, fromLink, signal: left })) {
      // The pairing is started before the step changes, because the waiting step reads the
      // inviter's name from `panel.pairing` when it draws.
      panel.pair({ type: "crew.join", code: read.code }, { isHost: false, hostName: read.invite.name });
      panel.go("join-wait");
    } else scanner.say(t("crew.joinCancelled"));
    // After a no, another text may be taken again.
    isTaking = false;
  };
  scanner.say(t("crew.scan.point"));
  scanner.start();
  return {
    template: () => html`
      ${scanner.root}
      <p class="qm-line">${t("crew.scan.lead")}</p>
    `,
    // The same path as a scanned text; only the words of the question differ, since nobody pointed
    // a camera at anything.
    takeLink: (code) => void consume(code, true),
  };
};

/** Whether the user lets go what joining ends on this device. `name`: the inviter's. */
export async function mayJoin(
  { view, host }: Pick<PanelActions, "view" | "host">,
  { name = "", fromLink = false, signal }: { name?: string; fromLink?: boolean; signal?: AbortSignal } = {},
): Promise<boolean> {
  // Read once, so that the words of the question and its danger mark rest on the same state of the
  // alarm.
  const anchorAlarmOn = host.anchorAlarmOn();
  const question = crewJoinWords(view, { name, fromLink, anchorAlarmOn });
  // With nothing to ask about, joining goes on without a dialog.
  if (!question) return true;
  const { title, lines } = question;
  const answer = await confirmDialog({
    title,
    // The yes is marked as dangerous when this device is already in a crew or its anchor alarm is
    // on.
    body: () => lines.map((line) => html`<p>${line}</p>`),
    ...{ yes: t("crew.join"), danger: view.crew !== null || anchorAlarmOn },
    ...(signal && { signal }),
  });
  // Anything but a clear true, such as a dialog that was left, counts as no.
  return answer === true;
}

/**
 * Draws from the live view, so the lead changes once the inviter answers. An invite without a name
 * gets the words that do without one.
 */
export const joinWaitStep: StepMaker = (panel, left) => {
  // Not a running clock: it goes from 0 to 10000 and then to 30000, the moments at which
  // `joinWarning` may change its answer through time alone.
  let waitedMs = 0;
  const timers = JOIN_WARNINGS_MS.map((ms) =>
    setTimeout(() => {
      // Set to the limit itself and not to a measured time, so that the comparison in
      // `joinWarning` holds exactly. The draw is needed because nothing else need happen while
      // nobody answers.
      waitedMs = ms;
      panel.draw();
    }, ms),
  );
  // Without this the timers would draw the panel after the step was left.
  left.addEventListener("abort", () => timers.forEach(clearTimeout));
  return {
    template: () => {
      const { pairing } = panel.view;
      const name = panel.pairing.hostName;
      const lead = pairing.answered
        ? name === ""
          ? t("crew.joiningCrew")
          : t("crew.joining", { name })
        : name === ""
          ? t("crew.connectingToCrew")
          : t("crew.connectingTo", { name });
      // Judged anew at each draw: a warning that there is no way goes when one is found, and at 30
      // s the one about the code can take its place. Only that last one offers to start again.
      const warning = joinWarning(panel.view, waitedMs);
      return html`
        <p data-least>${lead}</p>
        <p class="qm-spinner" role="status">${t("crew.connecting")}</p>
        ${warning === null ? nothing : html`<p class="qm-crew-warn" role="alert">${t(warning)}</p>`}
        ${warning === "crew.scan.codeFailed" ? startAgain(panel) : nothing}
        ${pairingNotes(panel, left)}
      `;
    },
  };
};

/**
 * An end without words of its own falls to the general failure. Only the joining side is told that
 * the code may have expired, and only if the view says it looks so.
 */
function endWords({ pairing, view }: PanelActions): string {
  const { end, looksExpired } = view.pairing;
  switch (end) {
    case "used":
      return t("crew.ended.used");
    case "refused":
      return t("crew.ended.refused");
    case "own-invite":
      return t("crew.refused.ownInvite");
    case "expired":
      return t(pairing.isHost ? "crew.ended.expiredHost" : "crew.ended.expiredJoin");
    default:
      return t(!pairing.isHost && looksExpired ? "crew.ended.failedMaybeExpired" : "crew.ended.failed");
  }
}

export const endedStep: StepMaker = (panel) => {
  // Chosen once when the step is made, so later changes of the pairing in the view do not alter
  // the reason being read.
  const words = endWords(panel);
  return {
    template: () => html`
      <div data-least>
        <p>${t("crew.ended.lead")}</p>
        <p role="alert">${words}</p>
      </div>
      ${startAgain(panel)}
    `,
  };
};

/**
 * Used further up in the file, which works because the templates run only after the whole module
 * has loaded.
 */
const startAgain = (panel: PanelActions) => html`<div class="qm-actions">
  <button type="button" class="qm-button primary" @click=${() => panel.goHome()}>${t("crew.startAgain")}</button>
</div>`;
