// One flotilla: its boats with their people, and what can be done with it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { boatWords } from "../../../src/social/sharingWords.ts";
import type { Release } from "../../../storage/listeners.ts";
import { confirmDialog, type Dialog } from "../../elements/dialogs.ts";
import { type IconName, icon } from "../../elements/icon.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import type { ProfileCards } from "../../model/account/profileCards.ts";
import type { BoatSharingState } from "../../model/boats/boatSharingState.ts";
import type { OwnBoat } from "../../model/boats/ownBoatShare.ts";
import type { Flotilla } from "../../model/flotillas/flotilla.ts";
import type { FlotillaService } from "../../model/flotillas/flotillaService.ts";
import type { FlotillaBoatsModel, TreeBoat } from "../../model/flotillas/flotillaTree.ts";
import { chooseCaptain, showInvite } from "./flotillaDialogs.ts";
import { flotillaTreeView } from "./flotillaTreeView.ts";
import "./flotillas.css";

/**
 * Shows one flotilla at a time as a sheet of the task panel and carries out what its buttons ask
 * for. open() sets the id, draws the view and subscribes to the boats; left() undoes this, both
 * when the panel closes the task and before another flotilla is opened. Only the id is kept: the
 * flotilla is looked up in the service's list at each use, so a redraw shows what holds now.
 * Actions go to the host's service or boats and report failures in one shared status line.
 */
export interface FlotillaScreenHost {
  readonly tasks: TaskPanel;
  readonly service: FlotillaService;
  readonly boats: FlotillaBoatsModel;
  readonly cards: ProfileCards;
  /** Opens its thread. */
  readonly message: (flotilla: string) => void;
  readonly openPerson: (account: string, name: string) => void;
  /** Shows the list of flotillas. */
  readonly back: () => void;
  readonly sharing: BoatSharingState;
  /** The account's boat in it; null without any. */
  readonly ownBoat: (flotilla: Flotilla) => OwnBoat | null;
  /** Where it is chosen who sees the boat. */
  readonly openSharing: (boat: string) => void;
}

const TASK = "flotilla";
/** "Last seen" grows older. */
const AGES_MS = 15_000;

export class FlotillaScreen {
  private readonly host: FlotillaScreenHost;
  private readonly view: View;
  /**
   * This is set before the constructor has made the view. The function reads the field later, when
   * there is something to say.
   */
  private readonly status = new StatusLine(() => this.view.draw());
  private id: string | null = null;
  /**
   * Ends the subscription to the boats; null while none is running.
   */
  private end: Release | null = null;
  private invite: Dialog | null = null;

  constructor(host: FlotillaScreenHost) {
    this.host = host;
    // Nothing else need change for an age to grow, so a timer asks for a drawing every 15 seconds.
    // The returned function stops it.
    const aging = (changed: () => void) => {
      const timer = setInterval(changed, AGES_MS);
      return () => clearInterval(timer);
    };
    // The id is given as a function because the boat depends on which flotilla is open, and that
    // changes after this line.
    const shared = host.sharing.follow(() => this.ownBoat?.id ?? null);
    this.view = new View(() => this.template(), {
      follows: [aging, shared, (changed) => host.cards.onChange(changed)],
    });
    this.view.root.className = "qm-flotilla";
    this.view.close();
    // Closing the sheet from the panel's side ends the subscription and the invitation as well,
    // since it runs left().
    host.tasks.onClose(TASK, () => this.left());
  }

  open(id: string): void {
    const { tasks, boats, back } = this.host;
    // This must come before the id is set, because left() clears it. It also ends the subscription
    // of the flotilla shown before, which would otherwise go on and be lost from the field.
    this.left();
    this.id = id;
    const flotilla = this.flotilla;
    // An id that is not in the list opens no sheet and starts no subscription.
    if (!flotilla) return;
    this.view.open();
    // The first drawing is made before the root is handed to the panel, so the sheet does not
    // start out empty.
    this.view.drawNow();
    // Holds on to the id and not to the flotilla, so opening it again looks it up afresh.
    const again = () => this.open(id);
    const options = { surface: "sheet", back, backFrom: () => t("social.flotillas.heading"), again } as const;
    // A flotilla with an empty name gets a function as its title, so the substitute words are
    // looked up when they are needed.
    tasks.open(TASK, flotilla.name || (() => t("social.flotillas.unnamed")), [this.view.root], options);
    // The callback gets no tree once the flotilla is gone. It goes back only while this task is
    // the current one, so as not to replace something else the person has opened since.
    this.end = boats.subscribe(id, (tree) => {
      // It was left or disbanded, perhaps on another device.
      if (tree) this.view.draw();
      else if (tasks.current === TASK) back();
    });
  }

  /**
   * The optional calls let this run with nothing open, as at the very first open(). Clearing the
   * status keeps a message about one flotilla from showing up in the next.
   */
  private left(): void {
    this.end?.();
    this.end = null;
    this.id = null;
    this.invite?.close();
    this.invite = null;
    this.status.clear();
    this.view.close();
  }

  /**
   * Undefined without an id, and also once the flotilla has left the service's list; template()
   * then draws nothing.
   */
  private get flotilla(): Flotilla | undefined {
    return this.host.service.list.find(({ id }) => id === this.id);
  }

  private get ownBoat(): OwnBoat | null {
    const { flotilla } = this;
    return flotilla ? this.host.ownBoat(flotilla) : null;
  }

  private async call(boat: TreeBoat): Promise<void> {
    // The id is taken before the wait, so the call concerns the flotilla that was open when the
    // button was pressed.
    const { id } = this;
    if (id === null) return;
    this.status.clear();
    try {
      // The call does not go through runAction(), so its failure is caught and told here. The
      // press handler in template() does not wait for the promise and would not see it.
      await this.host.boats.call(boat.boatId, id);
    } catch (error) {
      console.warn("flotilla call:", error);
      this.status.fail(t("social.flotilla.callFailed", { name: boat.boatName }));
    }
  }

  /**
   * Id and name come from the flotilla that was drawn with the button. Closing the screen during
   * the question therefore does not change which one is left.
   */
  private async leave({ id, name }: Flotilla): Promise<void> {
    const isSure = await confirmDialog({
      title: t("social.flotilla.leaveTitle"),
      lead: t("social.flotilla.leaveLead", { flotilla: name }),
      yes: t("social.flotilla.leaveYes"),
    });
    const words = { failed: t("social.flotilla.leaveFailed") };
    if (isSure) await runAction(this.status, words, () => this.host.service.leave(id));
  }

  private async disband({ id, name }: Flotilla): Promise<void> {
    const isSure = await confirmDialog({
      title: t("social.flotilla.disbandTitle"),
      lead: t("social.flotilla.disbandLead", { flotilla: name }),
      yes: t("social.flotilla.disband"),
      danger: true,
    });
    const words = { failed: t("social.flotilla.disbandFailed") };
    // A refused question ends without a word; only a failure after a yes reaches the status line.
    if (isSure) await runAction(this.status, words, () => this.host.service.disband(id));
  }

  /**
   * Goes in three steps: find who could take over, let one be chosen, then transfer. Without a
   * candidate the choice would be empty, so the status line says so instead of opening it.
   */
  private async passOn(flotilla: Flotilla): Promise<void> {
    const others = this.othersIn(flotilla);
    if (others.length === 0) return this.status.fail(t("social.flotilla.passNone"));
    const captain = await chooseCaptain(flotilla, others);
    // Null means that the dialog was closed without a choice, which is no failure.
    if (captain === null) return;
    const words = { doing: t("social.flotilla.passing"), failed: t("social.flotilla.passFailed") };
    await runAction(this.status, words, () => this.host.service.transferOwnership(flotilla.id, captain));
  }

  /**
   * Leaves out boats without a known captain and those of this account. Of boats with the captains
   * "", one's own id and "b" only the last stays. A captain with two boats is listed twice, once
   * for each.
   */
  private othersIn({ boats }: Flotilla) {
    return boats.filter(({ captainId }) => captainId !== "" && captainId !== this.host.service.selfId);
  }

  private template(): unknown {
    const { flotilla, host, status } = this;
    if (!flotilla) return nothing;
    const { boats, cards, openPerson } = host;
    // The tree may not be there yet. The number of boats, the status line and the buttons are
    // drawn all the same, and the subscription draws the view again when it comes.
    const tree = boats.tree(flotilla.id);
    // call() handles its own failures, so its promise can be dropped here.
    const call = (boat: TreeBoat) => void this.call(boat);
    return html`
      ${this.crewOnlyLine()}
      <p class="qm-hint">${t("social.flotillas.boats", { n: flotilla.boats.length })}</p>
      ${tree ? flotillaTreeView(tree, { card: (account) => cards.card(account), openPerson, call }) : nothing}
      ${status.line()} ${this.footer(flotilla)}
    `;
  }

  /** Who joined a flotilla expects to be seen there. */
  private crewOnlyLine(): unknown {
    const { ownBoat: own, host } = this;
    const line = host.sharing.lineOf(own?.id ?? null);
    // The line appears only for an own boat that is shown and reaches no further than "crew".
    // Other states, such as one not yet known, say nothing.
    if (!own || line.k !== "shown" || line.to !== "crew") return nothing;
    return html`<p class="qm-line">
      ${t("social.flotilla.crewOnly", { boat: boatWords(own.name).first })}
      <button type="button" class="qm-link" @click=${() => host.openSharing(own.id)}>
        ${t("social.flotilla.sharing")}
      </button>
    </p>`;
  }

  private footer(flotilla: Flotilla): unknown {
    const { service, message } = this.host;
    // Ownership decides the last button: the owner can disband the flotilla, the others can leave
    // it. Passing it on is offered to an owner while some other captain is aboard.
    const isOwner = service.selfId === flotilla.ownerId;
    // The buttons are disabled while the status line is busy, so that a second action does not
    // start during a running one.
    const button = (sign: IconName, words: string, run: () => unknown, look = "") =>
      html`<button type="button" class="qm-button ${look}" ?disabled=${this.status.busy} @click=${run}>
        ${icon(sign)} ${words}
      </button>`;
    const invite = () => {
      // A second press replaces the first invitation. Only the latest is held in the field, and
      // left() can close no other, so the former must be closed here.
      this.invite?.close();
      this.invite = showInvite(flotilla);
    };
    return html`<div class="qm-item-actions" data-least>
      ${button("code", t("social.flotilla.invite"), invite, "primary")}
      ${button("message", t("social.flotilla.chat"), () => message(flotilla.id))}
      ${
        isOwner && this.othersIn(flotilla).length > 0
          ? button("anchor", t("social.flotilla.passOwnership"), () => this.passOn(flotilla))
          : nothing
      }
      ${
        isOwner
          ? button("cross", t("social.flotilla.disband"), () => this.disband(flotilla))
          : button("leave", t("social.flotilla.leave"), () => this.leave(flotilla))
      }
    </div>`;
  }
}
