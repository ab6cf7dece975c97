// Asks before a boat is shown to all sailors: what they will see, and under which names.
import { html, nothing } from "lit-html";
import { t, worded } from "../../../src/i18n/index.ts";
import { boatWords } from "../../../src/social/sharingWords.ts";
import { type Dialog, openDialog } from "../../elements/dialogs.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import type { BoatSharingState } from "../../model/boats/boatSharingState.ts";
import type { OwnBoat } from "../../model/boats/ownBoatShare.ts";
import type { StandingOutcome } from "../../model/outcome.ts";

const NAME_MAX = 40;
const BOAT_NAME_MAX = 60;
/**
 * Drawn in this order, each with the boat's words filled in.
 */
const LINES = [
  "sharing.confirm.line1",
  "sharing.confirm.line2",
  "sharing.confirm.line3",
  "sharing.confirm.line4",
] as const;

export interface PublicShareHost {
  readonly account: () => string | null;
  /** As other sailors see it. */
  readonly name: () => string;
  /**
   * Its outcome decides whether the sharing goes on; saveBoatName() reports none.
   */
  readonly saveName: (name: string) => Promise<StandingOutcome>;
  readonly saveBoatName: (vessel: string, name: string) => void;
  readonly sharing: Pick<BoatSharingState, "write">;
}

/**
 * One dialog at a time: `isOpen` is set in show() and cleared when the dialog closes, which is
 * also when the promise resolves.
 */
export class PublicShareConfirm {
  private readonly host: PublicShareHost;
  private isOpen = false;

  constructor(host: PublicShareHost) {
    this.host = host;
  }

  /** Answers whether all sailors see her now. */
  show(boat: OwnBoat): Promise<boolean> {
    const account = this.host.account();
    // A call while the dialog is open, or while signed out, gets false at once and opens nothing.
    if (this.isOpen || account === null) return Promise.resolve(false);
    this.isOpen = true;
    const words = boatWords(boat.name);
    const isNamed = boat.name.trim() !== "";
    // Shared by the fields, which write into it trimmed, by isBlank() and by turnOn(). For a named
    // boat `boat` is filled from the start and has no field, so just the user's name can become
    // blank.
    const typed = { name: this.host.name().trim(), boat: boat.name.trim() };
    const status = new StatusLine(() => dialog?.view.draw());
    const isBlank = () => typed.name === "" || typed.boat === "";
    // Set once turnOn() has ended without a problem; closing in another way, such as by the "not
    // now" button, leaves it false.
    let isDone = false;
    let dialog: Dialog | null = null;
    const turnOn = async (event: Event) => {
      // Without this the browser would submit the form itself and load the page anew.
      event.preventDefault();
      if (status.busy || isBlank()) return;
      status.busy = true;
      status.clear();
      // A thrown error becomes words too, so `busy` is reset below and the dialog stays open for
      // another try.
      const problem = await this.turnOn(boat.id, account, typed, isNamed).catch(() => t("sharing.confirm.failed"));
      status.busy = false;
      if (problem !== null) return status.fail(problem);
      isDone = true;
      dialog?.close();
    };
    const field = (key: "name" | "boat", label: string, maxLength: number) => {
      // Draws after an input because the button is locked while a needed name is blank.
      const take = ({ target }: Event) => {
        if (target instanceof HTMLInputElement) typed[key] = target.value.trim();
        dialog?.view.draw();
      };
      return html`<label class="qm-field">
        ${label}
        <input
          class="qm-input"
          maxlength=${maxLength}
          autocomplete="off"
          enterkeyhint="done"
          .defaultValue=${typed[key]}
          @input=${take}
        />
      </label>`;
    };
    // The fields keep what was typed: they are made once, with the values of the beginning.
    const yourName = field("name", t("sharing.confirm.yourName"), NAME_MAX);
    const boatName = isNamed ? nothing : field("boat", t("sharing.confirm.boatName"), BOAT_NAME_MAX);
    return new Promise((resolve) => {
      dialog = openDialog({
        title: () => t("sharing.confirm.title", words),
        className: "qm-public-share",
        closed: () => {
          this.isOpen = false;
          resolve(isDone);
        },
        content: () => html`<form class="qm-settings" @submit=${turnOn}>
          ${LINES.map((key) => html`<p>${t(key, words)}</p>`)} <div class="qm-public-names">${yourName} ${boatName}</div>
          ${status.line()}
          <div class="qm-actions">
            <button type="button" class="qm-button" data-focus @click=${() => dialog?.close()}>
              ${t("sharing.confirm.notNow")}
            </button>
            <button class="qm-button primary" ?disabled=${status.busy || isBlank()}>
              ${status.busy ? t("sharing.confirm.turningOn") : t("sharing.confirm.yes", words)}
            </button>
          </div>
        </form>`,
      });
    });
  }

  /** Answers what went wrong, in words. */
  private async turnOn(
    vessel: string,
    account: string,
    typed: { readonly name: string; readonly boat: string },
    isNamed: boolean,
  ): Promise<string | null> {
    // The names go first, since the boat is shown under them: if saving the user's name fails, the
    // sharing is not written.
    const { host } = this;
    if (!isNamed) host.saveBoatName(vessel, typed.boat);
    // An unchanged name is not sent: a typed "Ann" equals a stored " Ann " after trimming.
    if (typed.name !== host.name().trim()) {
      const saved = await host.saveName(typed.name);
      if (!saved.ok) return worded(saved.message ?? t("sharing.confirm.failed"));
    }
    // Saving the name takes time, in which someone else may sign in; the boat must not be shared
    // on that one's behalf.
    if (host.account() !== account) return t("sharing.confirm.failed");
    await host.sharing.write(vessel, "everyone");
    return null;
  }
}
