// The Crew task: its steps, and the way between them.
import { html, nothing } from "lit-html";
import { type MessageKey, t, wordsOf } from "../../../../src/i18n/index.ts";
import type { CrewCommand } from "../../../../src/watch/crew/crewCommand.ts";
import { confirmDialog, type Question } from "../../../elements/dialogs.ts";
import { View } from "../../../elements/view.ts";
import type { TaskPanel } from "../../../layout/tasks.ts";
import { type CrewGroup, crewGroups } from "../../../model/crew/crewGroups.ts";
import { crewLeaveWords } from "../../../model/crew/crewQuestions.ts";
import { CrewRoster } from "../../../model/crew/crewRoster.ts";
import type { MergedCrewView } from "../../../model/crew/crewViewSource.ts";
import { inviteStep } from "../joining/inviteStep.ts";
import { endedStep, joinScanStep, joinWaitStep, mayJoin, type ScanStep } from "../joining/joinSteps.ts";
import { readScannedInvite } from "../joining/scannedInvite.ts";
import { manifestStep } from "../manifest/manifestStep.ts";
import { withNamePrompt } from "../sheets/nameSheet.ts";
import { emptyStep } from "./emptyStep.ts";
import type { CrewHost, CrewStep, PairingFacts, PanelActions, PanelNotice, StepMaker, StepView } from "./panelState.ts";
import "../crew.css";

const TASK = "crew";
/** Ages and links move on without a new view. */
const TICK_MS = 5000;
const LEAVE_WAIT_MS = 15_000;

const STEPS: Readonly<Record<CrewStep, { readonly title: MessageKey; readonly make: StepMaker }>> = {
  empty: { title: "crew.title", make: emptyStep },
  manifest: { title: "crew.title", make: manifestStep },
  invite: { title: "crew.invite", make: inviteStep },
  "join-scan": { title: "crew.joinTitle", make: joinScanStep },
  "join-wait": { title: "crew.joinTitle", make: joinWaitStep },
  ended: { title: "crew.joinTitle", make: endedStep },
};

const HOLDS_PAIRING: readonly CrewStep[] = ["invite", "join-wait"];
/** Beside the chart of a small phone they had half of a code's height. */
const COVERS_CHART: readonly CrewStep[] = ["invite", "join-scan"];
const NO_PAIRING: PairingFacts = { isHost: false, hostName: "" };

export class CrewPanel implements PanelActions {
  readonly host: CrewHost;
  private readonly tasks: TaskPanel;
  private readonly shown = new View(() => this.template(), {
    follows: [
      (changed) => {
        const timer = setInterval(changed, TICK_MS);
        return () => clearInterval(timer);
      },
    ],
  });
  private step: CrewStep | null = null;
  private stepView: StepView | null = null;
  private left = new AbortController();
  private namedIn: CrewRoster | null = null;
  /** The attempt that stood before the panel's own; null while it began none. */
  private before: { readonly startId: string; readonly attempt: number } | null = null;
  pairing: PairingFacts = NO_PAIRING;
  pairedId: string | null = null;
  notice: PanelNotice | null = null;

  constructor(host: CrewHost, tasks: TaskPanel) {
    this.host = host;
    this.tasks = tasks;
    this.shown.root.className = "qm-crew";
    this.shown.close();
    host.source.subscribe(() => {
      this.namedIn = null;
      this.refreshIfOpen();
    });
    tasks.addPage(TASK, () => this.open());
    tasks.onClose(TASK, () => this.closed());
  }

  get view(): MergedCrewView {
    return this.host.source.view;
  }

  get roster(): CrewRoster {
    this.namedIn ??= new CrewRoster(this.view, this.host.ownFix);
    return this.namedIn;
  }

  get people(): readonly CrewGroup[] {
    const { roster, host } = this;
    return crewGroups(
      roster,
      (account, devices) => host.face(account).name || devices.map((id) => roster.person(id)).find(Boolean) || "",
    );
  }

  get isOpen(): boolean {
    return this.step !== null;
  }

  get untilLeft(): Pick<Question, "signal"> {
    return this.isOpen ? { signal: this.left.signal } : {};
  }

  send(command: CrewCommand): void {
    this.host.source.send(command);
  }

  draw(): void {
    this.shown.draw();
  }

  // The way between the steps ------------------------------------------------------------------------------------------

  /** A join that goes on while the task is closed is found again. */
  open(): void {
    if (this.view.pairing.phase === "joining") this.go("join-wait");
    else this.goHome();
  }

  goHome(): void {
    this.go(this.home);
  }

  private get home(): CrewStep {
    return this.view.crew ? "manifest" : "empty";
  }

  go(step: CrewStep, pairedId?: string | null): void {
    this.left.abort();
    this.left = new AbortController();
    if (!HOLDS_PAIRING.includes(step)) this.endPairing(step);
    if (pairedId !== undefined || step !== "manifest") this.pairedId = pairedId ?? null;
    this.step = step;
    const { make } = STEPS[step];
    // Whoever invited joins nothing.
    const { title } = STEPS[step === "ended" && this.pairing.isHost ? "invite" : step];
    this.stepView = make(this, this.left.signal);
    this.shown.open();
    this.shown.drawNow();
    const isHome = step === "manifest" || step === "empty";
    const back = isHome ? {} : { back: () => this.goHome(), backFrom: () => t("crew.title") };
    const surface = COVERS_CHART.includes(step) ? "sheet" : "task";
    this.tasks.open(TASK, () => wordsOf(title), [this.shown.root], { ...back, surface, again: () => this.go(step) });
  }

  private endPairing(next: CrewStep | null): void {
    this.before = null;
    const { phase, joined } = this.view.pairing;
    // The code of a device that came aboard stands for a while: whoever else has it is told that it was used.
    if (next !== "ended" && phase !== "idle" && joined === null) this.send({ type: "crew.cancel-pairing" });
  }

  private closed(): void {
    this.left.abort();
    // Whoever closes the task has not said that they want no crew, and a device that scanned the code is coming.
    const { phase, with: other } = this.view.pairing;
    if (phase === "inviting" && other === null) this.endPairing(null);
    this.step = null;
    this.stepView = null;
    this.shown.close();
  }

  pair(command: CrewCommand<"crew.invite" | "crew.join">, facts: PairingFacts): void {
    const { startId, pairing } = this.view;
    this.before = { startId, attempt: pairing.attempt };
    this.pairing = facts;
    this.send(command);
  }

  /** The view tells of the pairing that the panel began, not of one before. */
  private get isOwnPairing(): boolean {
    const { before, view } = this;
    return before !== null && (view.pairing.attempt !== before.attempt || view.startId !== before.startId);
  }

  /** Brings the open panel up to the newest view. */
  refreshIfOpen(): void {
    if (this.step === null) return;
    const next = this.nextStep(this.step);
    if (next) this.go(...next);
    else {
      this.stepView?.changed?.();
      this.draw();
    }
  }

  /** Where the newest view leads; null: it stays. */
  private nextStep(step: CrewStep): Parameters<PanelActions["go"]> | null {
    if (step === "manifest" || step === "empty") return step === this.home ? null : [this.home];
    if (!this.isOwnPairing) return null;
    const { crew, pairing } = this.view;
    const { joined, phase } = pairing;
    // The crew itself may come in a later view than the word that it was joined.
    if (joined !== null) return crew ? ["manifest", joined] : null;
    return phase === "idle" ? ["ended"] : null;
  }

  // For others on the page ---------------------------------------------------------------------------------------------

  setNotice(words: string | null, key: string): void {
    if (words === null && this.notice?.key !== key) return;
    this.notice = words === null ? null : { key, words };
    this.draw();
  }

  invite(): void {
    withNamePrompt(this, () => this.go("invite"));
  }

  joinByInvite(): void {
    this.go("join-scan");
  }

  /** Takes the code of a link that was opened. */
  joinByLink(code: string): void {
    this.go("join-scan");
    (this.stepView as ScanStep).takeLink(code);
  }

  /** Joins with an invite that this device asked for. */
  joinWith(code: string): void {
    const read = readScannedInvite(code);
    this.pair({ type: "crew.join", code }, { isHost: false, hostName: "invite" in read ? read.invite.name : "" });
    this.go("join-wait");
  }

  /** Whether the user lets go what another crew ends here, once that has taken this device: the present crew, or an alarm. */
  maySwitch(): Promise<boolean> {
    return mayJoin(this);
  }

  /** Whether this device may go on without a crew. */
  async leaveFirst(): Promise<boolean> {
    return this.view.crew === null || this.disembark();
  }

  async disembark(): Promise<boolean> {
    const { crew, self } = this.view;
    const { title, lines } = crewLeaveWords(this.view, this.host.isSold(crew?.vessel?.id ?? ""));
    let leaves = false;
    const removeThis = () => {
      leaves = true;
      this.send({ type: "crew.remove", id: self.id });
    };
    const agreed = await confirmDialog({
      title,
      body: () => lines.map((line) => html`<p>${line}</p>`),
      yes: t("crew.disembark"),
      ...{ danger: true, ...this.untilLeft },
      // Only where other devices would go along does it differ from "yes".
      ...(crew && crew.disembarks.length > 0 && { also: { label: t("crew.removeThisDevice"), run: removeThis } }),
    });
    if (agreed) {
      this.host.leaveWith(this.view.crew?.disembarks ?? []);
      this.send({ type: "crew.leave" });
    }
    return agreed || leaves ? this.hasLeft() : false;
  }

  private hasLeft(): Promise<boolean> {
    const { source } = this.host;
    return new Promise((resolve) => {
      let release = () => {};
      const settle = (left: boolean) => {
        clearTimeout(timer);
        release();
        // Whoever waits goes on when all others have taken the view.
        setTimeout(() => resolve(left));
      };
      const timer = setTimeout(() => settle(false), LEAVE_WAIT_MS);
      release = source.subscribe(({ crew }) => {
        if (crew === null) settle(true);
      });
      if (source.view.crew === null) release();
    });
  }

  private template(): unknown {
    const { stepView } = this;
    if (!stepView) return nothing;
    return html`${stepView.template()} ${
      stepView.foot ? html`<footer class="qm-crew-foot">${stepView.foot()}</footer>` : nothing
    }`;
  }
}
