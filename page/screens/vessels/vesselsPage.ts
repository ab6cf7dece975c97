// The menu's page of vessels: going aboard one, joining another's crew, and which ones there are.
import { html, nothing, type TemplateResult } from "lit-html";
import { createRef, ref } from "lit-html/directives/ref.js";
import { repeat } from "lit-html/directives/repeat.js";
import { type MessageKey, t, wordsOf } from "../../../src/i18n/index.ts";
import type { Vessel } from "../../../src/settings/vessels/vessel.ts";
import type { VesselStore } from "../../../src/settings/vessels/vesselStore.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { confirmDialog, openDialog } from "../../elements/dialogs.ts";
import { icon } from "../../elements/icon.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { Follow } from "../../elements/view.ts";
import type { CrewJoinRequest, CrewJoinState } from "../../model/crew/joining/crewJoinRequest.ts";
import type { VesselsAboard } from "../../model/crew/joining/vesselsAboard.ts";
import type { Outcome } from "../../model/outcome.ts";
import type { BoatSettingsSync } from "../../model/vessels/boatSettingsSync.ts";
import { vesselNames } from "../../model/vessels/vesselNames.ts";
import { type WayAboard, wayAboard } from "../../model/vessels/wayAboard.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { newBoatLine } from "../sharing/sharingRow.ts";
import { handOverDialog } from "./handOverDialog.ts";
import { askSameBoat } from "./sameBoat.ts";
import "./vessels.css";

/**
 * Limits typing in the name field, for new vessels and renamed ones alike.
 */
const NAME_MAX = 60;

export interface VesselsPageHost {
  readonly vessels: VesselStore;
  readonly sync: Pick<BoatSettingsSync, "handOver" | "remove" | "removeRefusal" | "syncNow">;
  /** The vessel whose crew this device is of. */
  readonly aboard: () => string | null;
  readonly followCrew: Follow;
  /** Nobody else is of that crew. */
  readonly isAlone: () => boolean;
  readonly invite: () => void;
  /** Leaves any other crew first. `isAlone`: whoever is aboard already is not asked. */
  readonly board: (id: string, isAlone: boolean) => Promise<Outcome>;
  /** Somebody of another account who is aboard, by name. */
  readonly personOn: (id: string) => string | null;
  readonly followBoats: Follow;
  /** Where others of the account's devices are aboard. */
  readonly others: VesselsAboard;
  readonly requests: CrewJoinRequest;
  /** Whether this device may leave the crew that it is of for that vessel's. */
  readonly maySwitch: () => Promise<boolean>;
  /** Joins with the invite that a device aboard answered with. */
  readonly joinWith: (code: string) => void;
  readonly joinByInvite: () => void;
  /** Who sees the boat in use, as a row; nothing where there is none to see. */
  readonly sharingRow: () => unknown;
  /** Opens what she tells others of herself; null: the backend does not know her. */
  readonly profileOf: (id: string, name: string) => (() => void) | null;
  /** The crew's boat is judged again. */
  readonly answered: () => void;
}

/**
 * Words for the states of a request that hasn't failed. The keys are the state names themselves,
 * so askedLine() can look them up directly, and a new state without words here fails the type
 * check.
 */
const ASKED = {
  sending: "social.vessel.sending",
  asking: "social.vessel.asking",
  offline: "social.vessel.offline",
  checking: "social.vessel.checking",
  quiet: "social.vessel.quiet",
  answered: "social.vessel.joining",
} as const;

/**
 * Words by the `why` of a failed request, looked up in the same manner.
 */
const FAILURES = {
  network: "social.vessel.noServer",
  timeout: "social.vessel.timeout",
  refused: "social.vessel.notYours",
  expired: "social.vessel.noAnswer",
} as const;

/**
 * Uses || and not ??, because a vessel without a name has "" and must still be called something.
 */
const nameOf = ({ name }: Vessel): string => name || t("account.vessel.unnamed");

/**
 * For "ask" an empty `who` falls back to a general word for the device. "invite" is said to be in
 * use without a check of isInUse, since isOffered() lets such a vessel into the list only when she
 * is active or aboard, and row() handles aboard itself.
 */
function wayWords(found: WayAboard, isInUse: boolean): string {
  if (found.way === "ask") return t("menu.vessel.crewAboard", { device: found.who || t("chart.crewDevice") });
  if (found.way === "invite") return t("menu.vessel.othersInUse");
  return t(isInUse ? "menu.vessel.inUse" : "menu.vessel.press");
}

/**
 * Lists the vessels and starts what can be done with them. Pressing a row goes one of three ways:
 * board her, ask the device aboard to let this one join, or join by invite. What the page
 * remembers between drawings is the running request and the vessel last boarded; both last until
 * the page is left. Changes to them are told through `changes`, which the menu follows to draw
 * again.
 */
export class VesselsPage {
  private readonly host: VesselsPageHost;
  /**
   * Told when the status line or the running request changes, as neither is part of a store that
   * the menu follows.
   */
  private readonly changes = new Listeners<void>();
  private readonly status = new StatusLine(() => this.changes.tell());
  /** The vessel whose crew is asked to let this device join. */
  private asked: { readonly vessel: string; readonly state: CrewJoinState; readonly stop: () => void } | null = null;
  /** The vessel that this device went aboard with a crew of its own, until the page is left. */
  private begun: string | null = null;

  constructor(host: VesselsPageHost) {
    this.host = host;
  }

  /**
   * A new object at each reading, but its functions work on this instance, so request, status and
   * begun vessel are shared between them.
   */
  get menuPage(): MenuPage {
    const { vessels, followBoats, followCrew, others, sync } = this.host;
    return {
      ...{ name: "vessels", icon: "boat", titleKey: "menu.vessels", isOwn: true },
      summary: () => vessels.active?.name ?? "",
      template: () => this.template(),
      follows: [
        (changed) => vessels.onListChange(changed),
        (changed) => this.changes.add(changed),
        (changed) => others.onChange(changed),
        followCrew,
        followBoats,
      ],
      // Neither is awaited: the page shows what is known, and the followed stores draw it again
      // when something newer arrives.
      opened: () => {
        void sync.syncNow();
        void others.read();
      },
      // Stops a running request along with forgetting it; forgetting alone would leave nothing to
      // stop it with. The line that offers an invite goes too, as it depends on `begun`.
      left: () => {
        this.status.clear();
        this.asked?.stop();
        this.asked = null;
        this.begun = null;
      },
    };
  }

  private template(): TemplateResult {
    const { vessels, joinByInvite, answered, sharingRow } = this.host;
    // Archived vessels pass the same filter as the listed ones. The names are then worked out over
    // both lists together, so that a vessel is called the same in either.
    const offered = vessels.vessels.filter((vessel) => this.isOffered(vessel));
    const listed = offered.filter(({ archived }) => !archived);
    const archived = offered.filter((vessel) => vessel.archived);
    const names = vesselNames(offered);
    return html`
      ${
        vessels.sameBoat
          ? html`<p class="qm-line">
              ${t("menu.vessel.sameOpen", { name: vessels.sameBoat.name })}
              <button type="button" class="qm-link" @click=${() => void askSameBoat(vessels, answered)}>
                ${t("menu.vessel.sameAnswer")}
              </button>
            </p>`
          : nothing
      }
      <div>
        <p class="qm-hint">${t("menu.vessel.lead")}</p>
        <ul class="qm-rows">
          ${repeat(
            listed,
            ({ id }) => id,
            (vessel) => this.row(vessel, names.get(vessel.id) ?? ""),
          )}
        </ul>
        ${this.status.line()}
      </div>
      <ul class="qm-rows">
        <li>${sharingRow()}</li>
        <li>
          <button type="button" class="qm-row qm-menu-row" @click=${joinByInvite}>
            ${icon("code")}<span><strong>${t("crew.joinByInvite")}</strong></span>${icon("next")}
          </button>
        </li>
        <li>
          <button type="button" class="qm-row qm-menu-row" @click=${() => this.add()}>
            ${icon("plus")}<span><strong>${t("menu.vessel.add")}</strong></span>${icon("next")}
          </button>
        </li>
      </ul>
      ${archived.length > 0 ? this.archived(archived, names) : nothing}
    `;
  }

  private wayAboard({ id }: Vessel): WayAboard {
    const { others, personOn, vessels } = this.host;
    // Calls the imported function of the same name, not this method, which would need `this.`.
    return wayAboard({ isOthers: vessels.isOthers(id), ownDevice: others.deviceOn(id), person: personOn(id) });
  }

  /** Another's boat whose crew was left is named only while the alarms go by her settings. */
  private isOffered(vessel: Vessel): boolean {
    const { aboard, vessels } = this.host;
    // The vessel aboard and the active one stay listed whatever their way. With nobody aboard the
    // first entry is null, which matches no id. Another's boat that is neither shows up only if
    // some way other than an invite leads to her.
    return [aboard(), vessels.active?.id].includes(vessel.id) || this.wayAboard(vessel).way !== "invite";
  }

  /**
   * Besides the row itself this may give a second list item below it: a button to go aboard alone
   * while a request for her is open, or an invite once this device is aboard with nobody else.
   */
  private row(vessel: Vessel, name: string): TemplateResult {
    const { aboard, isAlone, joinByInvite, vessels } = this.host;
    const found = this.wayAboard(vessel);
    const isAboard = aboard() === vessel.id;
    const isInUse = vessels.active?.id === vessel.id;
    const words = isAboard ? t("menu.onBoard") : wayWords(found, isInUse);
    // Where pressing really takes the user aboard, the label for screen readers names that action.
    // Otherwise it reads the name and the state, such as "Heron: ..." with the words of the row.
    const hasWay = !isAboard && found.way !== "invite";
    // Pressing the vessel that this device is aboard does nothing. The button stays enabled, so
    // the row can still be reached and read.
    const press = () => {
      if (isAboard) return;
      if (found.way === "begin") this.board(vessel.id);
      else if (found.way === "ask") void this.ask(vessel.id);
      else joinByInvite();
    };
    return html`<li class="qm-row qm-vessel">
      <button
        type="button"
        class="qm-row qm-menu-row"
        ?disabled=${this.status.busy}
        aria-label=${hasWay ? t("anchorConsole.board", { name }) : `${name}: ${words}`}
        @click=${press}
      >
        ${icon("boat")}<span><strong>${name}</strong><span>${words}</span>${this.askedLine(vessel.id)}</span>
      </button>
      <button
        type="button"
        class="qm-button icon"
        aria-label=${t("crew.moreFor", { name })}
        title=${t("crew.more")}
        @click=${() => this.edit(vessel)}
      >
        ${icon("more")}
      </button>
    </li>
    ${this.asked?.vessel === vessel.id && !vessels.isOthers(vessel.id) ? this.aloneRow(vessel.id) : nothing}
    ${isAboard && this.begun === vessel.id && isAlone() ? this.inviteRow() : nothing}`;
  }

  /** Whoever was aboard before may still be of a crew that nobody else is of any more, as after a sale that was undone. */
  private inviteRow(): TemplateResult {
    // Shown by row() on three conditions: this device is aboard her, it boarded her from this page
    // since it was opened, and nobody else is in the crew. When somebody joins, the next drawing
    // drops it.
    return html`<li class="qm-hint">
      ${t("crew.alone")}
      <button type="button" class="qm-link" @click=${this.host.invite}>${t("crew.invite")}</button>
    </li>`;
  }

  /** The device aboard may be off, or at the bottom of the sea. */
  private aloneRow(vessel: string): TemplateResult {
    // Ends the request before boarding, so that an invite arriving late doesn't compete with the
    // crew begun here. The `true` tells the host not to ask whoever is aboard already.
    const board = () => {
      this.asked?.stop();
      this.asked = null;
      this.board(vessel, true);
    };
    return html`<li class="qm-actions">
      <button type="button" class="qm-button" ?disabled=${this.status.busy} @click=${board}>
        ${t("social.vessel.alone")}
      </button>
    </li>`;
  }

  private askedLine(vessel: string): unknown {
    const { asked } = this;
    // There is one request at a time, so the rows of other vessels get nothing.
    if (asked?.vessel !== vessel) return nothing;
    const { state } = asked;
    // The state "failed" carries a `why` and has its own table; the other states are looked up by
    // their name.
    const isError = state.state === "failed";
    const words = isError ? t(FAILURES[state.why]) : t(ASKED[state.state]);
    return html`<span class="qm-status" role="status" ?data-error=${isError}>${words}</span>`;
  }

  /** A device aboard answers with an invite, unless nobody is there to do so. */
  private async ask(vessel: string): Promise<void> {
    const { joinWith, maySwitch, requests } = this.host;
    // Asked before the old request is stopped: if the user declines, that request goes on
    // untouched.
    if (!(await maySwitch())) return;
    this.asked?.stop();
    // Kept outside `asked` because requests.ask() may call tell() before it returns, when `asked`
    // isn't set for this vessel yet. The assignment after it then takes the newest state and not
    // "sending".
    let state: CrewJoinState = { state: "sending" };
    const tell = (next: CrewJoinState) => {
      state = next;
      // Changes the shown state only if the request on show is for the same vessel, so news about
      // another one doesn't overwrite it. A new object is made, since the fields are readonly.
      if (this.asked?.vessel === vessel) this.asked = { ...this.asked, state };
      this.changes.tell();
      if (next.state === "answered") joinWith(next.code);
    };
    const stop = requests.ask(vessel, tell);
    this.asked = { vessel, state, stop };
    this.changes.tell();
  }

  /**
   * Folded away below the rest. Bringing one back clears her mark in the store, whose list change
   * draws the page again with her among the rows above.
   */
  private archived(vessels: readonly Vessel[], names: ReadonlyMap<string, string>): TemplateResult {
    return html`<details>
      <summary>${t("menu.vessel.archived")}</summary>
      <ul class="qm-rows">
        ${vessels.map(
          ({ id }) => html`<li class="qm-row qm-vessel">
            <span>${names.get(id)}</span>
            <button type="button" class="qm-button" @click=${() => this.host.vessels.setArchived(id, false)}>
              ${t("menu.vessel.bringBack")}
            </button>
          </li>`,
        )}
      </ul>
    </details>`;
  }

  private board(id: string, isAlone = false): void {
    // Set before the boarding is done. That does no harm if it fails: the invite line also needs
    // aboard() to be this vessel.
    this.begun = id;
    void runAction(this.status, { failed: t("menu.vessel.notBoarded") }, () => this.host.board(id, isAlone));
  }

  private add(): void {
    const { vessels } = this.host;
    // With "" as the present name, saving an empty field adds nothing. No choices are given, so
    // the dialog puts the focus in the field.
    nameDialog(t("menu.vessel.add"), "", (name) => vessels.add(name), [], newBoatLine(""));
  }

  /** Why the vessel can't be put away; null: she can. Without any there would be nothing to set the alarms for. */
  private whyKept(id: string): string | null {
    const { vessels, aboard } = this.host;
    // Two ways to belong to a crew: this device is aboard now, or the vessel carries a crew in the
    // store. Either keeps her, whatever other vessels there are.
    const isCrews = aboard() === id || vessels.get(id)?.crew !== undefined;
    if (isCrews) return t(vessels.isOthers(id) ? "account.vessel.crews" : "menu.vessel.crews");
    const isOwn = (other: Vessel) => !other.archived && !vessels.isOthers(other.id);
    // Another vessel must remain that is the user's own and not archived. With Wren as the one own
    // boat beside another's Heron, Wren is kept and Heron may go; with a second own boat in use,
    // Wren may go too.
    return vessels.vessels.some((other) => isOwn(other) && other.id !== id) ? null : t("account.vessel.last");
  }

  /**
   * Gathers what may be done with this vessel now and hands it to nameDialog() as choices. The
   * reasons are worked out on opening, so they grey out buttons and fill the hint.
   */
  private edit(vessel: Vessel): void {
    const { vessels, profileOf, sync } = this.host;
    const { id, name } = vessel;
    const profile = profileOf(id, nameOf(vessel));
    // Sends the name alone as the changed value.
    const keep = (text: string) => vessels.update(id, { values: { name: text } });
    const archive = () => {
      // The store may refuse even after the checks before; the refusal is then told in the page's
      // status line.
      if (!vessels.setArchived(id, true)) this.status.fail(t("account.vessel.crews"));
    };
    const whyKept = this.whyKept(id);
    // Handing over and removing can be refused for one reason more than archiving. So archiving
    // may be open while the other two are off.
    const whyStays = whyKept ?? sync.removeRefusal(id);
    // Another device may have taken the others away while the dialog was open.
    const choice = (key: MessageKey, why: string | null, run: () => void): DialogChoice => ({
      ...{ words: wordsOf(key), isOff: why !== null },
      // Runs after the dialog has closed, which is why a reason found now goes to the status line
      // of the page and not to the dialog's hint.
      run: () => {
        const kept = this.whyKept(id);
        if (kept === null) run();
        else this.status.fail(kept);
      },
    });
    const isOthers = vessels.isOthers(id);
    // Another's boat gets no transfer, but can be archived or removed from here.
    const more: readonly DialogChoice[] = [
      choice("menu.vessel.archive", whyKept, archive),
      ...(isOthers ? [] : [choice("menu.vessel.transfer", whyStays, () => this.handOver(vessel))]),
      { ...choice("account.vessel.remove", whyStays, () => void this.remove(vessel)), danger: true },
    ];
    // Her profile stands first and bypasses choice(): reading what she tells others needs no
    // reason to be allowed, even while she can't be put away.
    const choices = [...(profile ? [{ words: t("boatPage.about"), run: profile }] : []), ...more];
    // One hint for the whole dialog. A reason against removing goes before the remark that only
    // the owner can change her.
    const hint = whyStays ?? (isOthers ? t("boatPage.edit.ownerOnly") : "");
    // The title falls back to a word for unnamed vessels, while the field gets the real name. An
    // unnamed one therefore opens with an empty field, and that word is never saved as her name.
    nameDialog(nameOf(vessel), name, vessels.locked(id) ? null : keep, choices, hint);
  }

  private handOver(vessel: Vessel): void {
    const name = nameOf(vessel);
    // Success is said on the page, since the dialog closes then. The outcome is passed on because
    // the dialog needs it to tell whether to close or to show the failure.
    const handOver = async (to: string) => {
      const outcome = await this.host.sync.handOver(vessel.id, to);
      if (outcome.ok) this.status.say(t("menu.vessel.transferred", { name }));
      return outcome;
    };
    handOverDialog(name, handOver);
  }

  private async remove(vessel: Vessel): Promise<void> {
    const title = t("account.vessel.removeTitle", { name: nameOf(vessel) });
    const question = { title, lead: t("account.vessel.removeLead"), yes: t("account.vessel.remove"), danger: true };
    // Both "no" and leaving the question without an answer end here; nothing is removed without a
    // clear yes.
    if (!(await confirmDialog(question))) return;
    await runAction(this.status, { failed: t("account.vessel.failed") }, () => this.host.sync.remove(vessel.id));
  }
}

/**
 * One button of nameDialog(), beside saving. It is closed over its vessel already, so the dialog
 * needs to know nothing of vessels.
 */
interface DialogChoice {
  readonly words: string;
  readonly danger?: boolean;
  /** The dialog's hint says why. */
  readonly isOff?: boolean;
  readonly run: () => void;
}

/** `keep`: null where the name is not this device's to change. */
function nameDialog(
  title: string,
  name: string,
  keep: ((name: string) => void) | null,
  choices: readonly DialogChoice[] = [],
  hint = "",
): void {
  // Filled by lit-html when the form is drawn, and read at submit.
  const field = createRef<HTMLInputElement>();
  const submit = (event: Event) => {
    event.preventDefault();
    const text = field.value?.value.trim() ?? "";
    // An empty or unchanged name closes the dialog without a change: for "Wren", typing " Wren "
    // does nothing and "Wren II" is kept.
    if (text !== "" && text !== name) keep?.(text);
    dialog.close();
  };
  const dialog = openDialog({
    title,
    className: "qm-vessel-name",
    // The field takes the focus only where there are no choices, as when adding a vessel;
    // otherwise opening the dialog for another action doesn't start in the name.
    content: () => html`<form class="qm-vessel-form" @submit=${submit}>
      <label class="qm-field">
        ${t("account.name")}
        <input
          class="qm-input"
          ?data-focus=${choices.length === 0}
          maxlength=${NAME_MAX}
          .defaultValue=${name}
          ?disabled=${keep === null}
          ${ref(field)}
        />
      </label>
      <p class="qm-hint" ?hidden=${hint === ""}>${hint}</p>
      <div class="qm-actions">
        ${choices.map(({ words, danger = false, isOff = false, run }) => {
          const choose = () => {
            dialog.close();
            run();
          };
          return html`<button
            type="button"
            class=${danger ? "qm-button danger" : "qm-button"}
            ?disabled=${isOff}
            @click=${choose}
          >
            ${words}
          </button>`;
        })}
        <button class="qm-button primary">${t("crew.save")}</button>
      </div>
    </form>`,
  });
}
