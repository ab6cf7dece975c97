// The page of the account's flotillas: found one, join one by its code, and open each.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { num, t } from "../../../src/i18n/index.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { BackendError } from "../../backend/backendError.ts";
import { problemKind } from "../../backend/backendProblem.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { icon } from "../../elements/icon.ts";
import { type LinkOpeners, readProductLink } from "../../elements/productLinks.ts";
import { readLine } from "../../elements/readLine.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { Flotilla } from "../../model/flotillas/flotilla.ts";
import type { FlotillaService } from "../../model/flotillas/flotillaService.ts";
import { CodeScannerView } from "../crew/joining/codeScannerView.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import "./flotillas.css";

/**
 * Limits what can be typed into the field for a new name. The field for a code has no such limit.
 */
const NAME_MAX = 60;

export interface FlotillasHost {
  /**
   * Holds the list, its state and the account. The page keeps no copy and reads them again at each
   * drawing.
   */
  readonly service: FlotillaService;
  /**
   * Gets the id alone, so the receiver has to find the flotilla itself.
   */
  readonly openFlotilla: (id: string) => void;
  readonly signIn: () => void;
  /** Takes a friend's code that was scanned here; nothing where no friends are made. */
  readonly friendLink: () => LinkOpeners["friend"];
}

/**
 * Joins three sources of change: the service, the status line and the scanner. Each of them tells
 * `changed`, which the menu page hands out in `follows`, and `template` then draws from the state
 * as it is. Joining by form, by scan and by outside link all end in `join`, so they share one
 * status line.
 */
export class FlotillasPage {
  private readonly host: FlotillasHost;
  private readonly changed = new Listeners<void>();
  private readonly status = new StatusLine(() => this.changed.tell());
  /**
   * Not null exactly while a scan is open. The template takes both the picture and the words of
   * the scan button from it, so whatever sets it must tell `changed` afterwards.
   */
  private scanner: CodeScannerView | null = null;

  constructor(host: FlotillasHost) {
    this.host = host;
    host.service.subscribe(() => {
      // Signing out takes the forms away, and the button that stops the scan with them, so the
      // camera has to be closed here.
      if (host.service.selfId === null) this.stopScan();
      this.changed.tell();
    });
  }

  /**
   * Builds a new object at each reading; the state stays in the class, so several of them show the
   * same page.
   */
  get menuPage(): MenuPage {
    return {
      ...{ name: "flotillas", icon: "boat", titleKey: "social.flotillas.heading", isOwn: true },
      // Rows count before the state does: three flotillas give the number 3 even when the last
      // reading failed. With no rows, "none" is claimed only once the state is "ready"; while
      // reading or after a failure the summary is empty.
      summary: () => {
        const { list, state } = this.host.service;
        const none = state === "ready" ? t("social.page.you.none") : "";
        return list.length > 0 ? num(list.length) : none;
      },
      template: () => this.template(),
      follows: [(changed) => this.changed.add(changed)],
      // Reads the list anew at each opening; the rows already known can be drawn meanwhile.
      opened: () => void this.host.service.refresh(),
      // The camera must not run on behind another page, and an old message must not greet the user
      // at the next opening.
      left: () => {
        this.stopScan();
        this.status.clear();
      },
    };
  }

  /** By a link that was opened from outside: the user is asked first. */
  async joinByLink(code: string): Promise<void> {
    // The form and the scanner skip this question, since there the user has just acted on the
    // page.
    const isSure = await confirmDialog({
      title: t("social.flotilla.linkJoinTitle"),
      lead: t("social.flotilla.linkJoinLead"),
      yes: t("social.flotillas.join"),
    });
    // The answer of `join` is dropped; how it went is told by the status line.
    if (isSure) await this.join(code);
  }

  /** Answers whether it went well. */
  private join(code: string): Promise<boolean> {
    // `doing` is for the time of the request, `failed` for when it goes wrong.
    const words = { doing: t("social.flotilla.joining"), failed: t("social.flotilla.joinFailed") };
    return runAction(this.status, words, () => this.host.service.join(code));
  }

  /**
   * Answers like `join`; the form needs that to know whether to empty its field.
   */
  private create(name: string): Promise<boolean> {
    const words = { doing: t("social.flotilla.creating"), failed: t("social.flotilla.createFailed") };
    return runAction(this.status, words, () => this.host.service.create(name));
  }

  /**
   * The list is drawn whether or not someone is signed in. Without an account the line for signing
   * in takes the place of the note on reading, and the forms are left out because creating and
   * joining need one.
   */
  private template(): TemplateResult {
    const { service } = this.host;
    const { list, state } = service;
    return html`
      <p class="qm-hint">${t("social.flotillas.lead")}</p>
      <ul class="qm-rows">
        ${repeat(
          list,
          ({ id }) => id,
          (flotilla) => this.row(flotilla),
        )}
      </ul>
      ${service.selfId === null ? this.signInLine(t("social.flotillas.signIn")) : this.readNote(state, list.length)}
      ${this.status.line()} ${service.selfId === null ? nothing : this.forms()}
    `;
  }

  /**
   * Serves both a missing account and a reading that failed over the sign-in; the words before the
   * button tell them apart.
   */
  private signInLine(words: string): TemplateResult {
    return html`<p class="qm-line">
      ${words} <button type="button" class="qm-link" @click=${this.host.signIn}>${t("social.signIn")}</button>
    </p>`;
  }

  private readNote(state: FlotillaService["state"], rows: number): unknown {
    const { service } = this.host;
    const failed = t("social.list.failedFlotillas");
    const { failure } = service;
    // Reading again would not help against an "auth" failure, so the user is offered to sign in.
    // The `instanceof` test comes first because `failure` need not be a `BackendError`.
    if (state === "failed" && failure instanceof BackendError && problemKind(failure) === "auth") {
      return this.signInLine(failed);
    }
    const words = { reading: t("social.list.loadingFlotillas"), failed, none: t("social.flotillas.none") };
    // The last argument is what a new try runs. The number of rows lets the note tell an empty
    // list from a filled one.
    return readLine(state, rows, words, () => void service.refresh());
  }

  /**
   * Owned and joined flotillas differ just in the words around the number of boats. An empty name
   * shows as unnamed, hence `||`.
   */
  private row({ id, name, ownerId, boats }: Flotilla): TemplateResult {
    const key = ownerId === this.host.service.selfId ? "social.flotillas.boatsOwned" : "social.flotillas.boats";
    return html`<li>
      <button type="button" class="qm-row qm-menu-row" @click=${() => this.host.openFlotilla(id)}>
        ${icon("boat")}
        <span><strong>${name || t("social.flotillas.unnamed")}</strong><span>${t(key, { n: boats.length })}</span></span>
        ${icon("next")}
      </button>
    </li>`;
  }

  private forms(): TemplateResult {
    const { busy } = this.status;
    // Makes the submit handler for both forms: `missing` is said when the field is blank, `run`
    // gets the text otherwise. The text is tested trimmed but passed on as typed.
    const send = (missing: string, run: (text: string) => Promise<boolean>) => async (event: SubmitEvent) => {
      // Without this the browser would send the form itself and load the page anew. It must stand
      // before the first `await`, as it has no effect once the event is over.
      event.preventDefault();
      // Takes the first input of the form that was sent, so each form must keep its text field
      // first.
      const field = event.target instanceof HTMLFormElement ? event.target.querySelector("input") : null;
      if (!field) return;
      // The field is emptied only after a success; after a failure the text stays for another try.
      if (field.value.trim() === "") this.status.fail(missing);
      else if (await run(field.value)) field.value = "";
    };
    return html`
      <form class="qm-flotilla-line" @submit=${send(t("social.flotilla.nameIt"), (name) => this.create(name))}>
        <input
          class="qm-input"
          maxlength=${NAME_MAX}
          placeholder=${t("social.flotillas.newName")}
          aria-label=${t("social.flotillas.newName")}
        />
        <button type="submit" class="qm-button primary" ?disabled=${busy}>${t("social.flotillas.create")}</button>
      </form>
      <form class="qm-flotilla-line" @submit=${send(t("social.flotilla.pasteCode"), (code) => this.join(code))}>
        <input
          class="qm-input"
          autocapitalize="off"
          autocomplete="off"
          spellcheck="false"
          placeholder=${t("social.flotillas.joinCode")}
          aria-label=${t("social.flotillas.joinCode")}
        />
        <button type="submit" class="qm-button" ?disabled=${busy}>${t("social.flotillas.join")}</button>
      </form>
      <div>
        <button type="button" class="qm-button" @click=${() => (this.scanner ? this.stopScan() : this.scan())}>
          ${icon("code")} ${this.scanner ? t("social.scan.stop") : t("social.flotillas.scan")}
        </button>
      </div>
      ${this.scanner?.root ?? nothing}
    `;
  }

  private scan(): void {
    // Runs for a code that was read. A flotilla's code, or a friend's where friends can be made,
    // ends the scan; another code leaves the camera on and says why it does not fit.
    const scanner = new CodeScannerView((text) => {
      const link = readProductLink(text);
      // Asked at each code and not once at the start, so the answer fits the moment. It also
      // chooses the words for a code of the wrong kind.
      const friendLink = this.host.friendLink();
      if (link?.kind === "flotilla") {
        // Closed before joining, so that the camera does not read the same code again while the
        // request runs.
        this.stopScan();
        void this.join(link.code);
      } else if (link?.kind === "friend" && friendLink) {
        this.stopScan();
        friendLink(link.code, link);
      } else if (!link) scanner.say(t("social.scan.notQuillomarn"), true);
      else scanner.say(friendLink ? t("social.scan.notOurs") : t("social.flotillas.scanNotOurs"), true);
    });
    // Kept before `start`, because the callback ends the scan through this field.
    this.scanner = scanner;
    scanner.say(t("social.flotillas.scanHint"));
    scanner.start();
    this.changed.tell();
  }

  /**
   * Does nothing when no scan is open, so leaving the page, signing out and a code that was read
   * can all call it without asking first.
   */
  private stopScan(): void {
    if (!this.scanner) return;
    this.scanner.close();
    this.scanner = null;
    this.changed.tell();
  }
}
