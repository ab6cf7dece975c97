// The page of another sailor: who they are, what one can do with them, and what they show of their sailing.
import { html, nothing } from "lit-html";
import { type ContactAction, contactLinks } from "../../../src/account/contactLinks.ts";
import type { ContactMethod } from "../../../src/contacts.ts";
import { t } from "../../../src/i18n/index.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../elements/photos/photoViewer.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import { RelationControls, type RelationServices } from "../friends/relationControls.ts";
import { blockPersonDialog, reportContent } from "../social/reportContent.ts";
import { personHead } from "./personHead.ts";
import { followSections, PersonSections, type SectionsHost } from "./personSections.ts";
import "./people.css";

/**
 * Shows another person's page in the task panel, with the actions that the relation to them
 * allows. open() draws at once from the card already held, then starts reading the card, the
 * sections and the relation; each result leads to another draw. The id of the person shown is the
 * shared state: answers that come late are checked against it, and null means that the page is
 * closed. Closing goes through the panel, whose close handler does the clearing up.
 */
export interface PersonPageHost extends SectionsHost {
  readonly tasks: TaskPanel;
  /** Null: nobody is signed in. */
  readonly relation: () => RelationServices | null;
  readonly isFriend: (id: string) => boolean;
  /** Some device of this person is in the own crew. */
  readonly isAboard: (id: string) => boolean;
  /** Of who sails in the same crew. */
  readonly contacts: (id: string) => readonly ContactMethod[];
  /** The name of the boat that both are aboard: there they go on seeing each other. */
  readonly sharedBoat: (id: string) => string | null;
  /** Null: nobody is signed in. */
  readonly message: ((id: string) => void) | null;
  readonly messageCrew: () => void;
  readonly call: (id: string) => void;
}

/**
 * The page's key in the task panel; comparing it with tasks.current tells whether this page has
 * the panel.
 */
const TASK = "person";

type Reading = "reading" | "ready" | "failed";

export class PersonPage {
  private readonly host: PersonPageHost;
  private readonly view: View;
  private readonly sections: PersonSections;
  private id: string | null = null;
  /** As the screen that it was opened from knows it. */
  private given = "";
  /**
   * The state of the latest read of the card. It is kept apart from the card itself, since an
   * older card can be on screen while a new read runs or has failed.
   */
  private reading: Reading = "reading";
  private controls: RelationControls | null = null;

  constructor(host: PersonPageHost) {
    this.host = host;
    const followCards: Follow = (changed) =>
      profileCards.onChange(() => {
        // The card may bring another name than the one given at the opening, so the panel's title
        // is renewed too. Without the check it would rename whatever other task is open.
        if (host.tasks.current === TASK) host.tasks.panel.show(this.name);
        changed();
      });
    this.view = new View(() => this.template(), { follows: [followCards, ...followSections] });
    this.view.root.className = "qm-settings";
    this.view.close();
    this.sections = new PersonSections(host, () => this.view.draw());
    host.tasks.onClose(TASK, () => {
      // Cleared first, so that a read still under way finds another id and leaves the closed page
      // alone.
      this.id = null;
      this.leave();
      this.view.close();
    });
  }

  open(id: string, name: string, way: WayBack | undefined): void {
    const { tasks, relation } = this.host;
    // The controls belong to one person, so those of the person shown before are closed before new
    // ones are made.
    this.leave();
    this.id = id;
    this.given = name;
    const services = relation();
    const changed = () => this.view.draw();
    // Stays null when nobody is signed in, and the page then has no relation buttons. The name
    // goes in as a function because the card may change it later.
    this.controls = services && new RelationControls(services, id, () => this.name, changed);
    this.view.open();
    this.view.drawNow();
    const again = () => this.open(id, name, way);
    // The way back may override surface and tall, but not again, which stands after it.
    tasks.open(TASK, this.name, [this.view.root], { surface: "sheet", tall: true, ...way, again });
    void this.read(id);
    this.sections.read(id);
    this.controls?.read();
  }

  /** Friends see more of each other. */
  refresh(): void {
    if (this.id === null) return;
    void this.read(this.id);
    this.sections.read(this.id);
  }

  /** What was shown holds for nobody else. */
  close(): void {
    // Another task may have the panel by now, and that one must stay open.
    if (this.host.tasks.current === TASK) this.host.tasks.close();
  }

  private leave(): void {
    this.controls?.close();
    this.controls = null;
  }

  /**
   * The card's name goes before the one given at the opening, and a general word comes last. An
   * empty name, or one of spaces on the card, counts as missing.
   */
  private get name(): string {
    return (this.id && profileCards.card(this.id)?.name?.trim()) || this.given || t("social.news.aSailor");
  }

  private async read(id: string): Promise<void> {
    this.reading = "reading";
    const card = await profileCards.read(id);
    // The page may have closed or passed to somebody else during the wait. If A is opened and then
    // B, the answer for A must not mark B as ready.
    if (id !== this.id) return;
    this.reading = card === "failed" ? "failed" : "ready";
    this.view.draw();
  }

  private template(): unknown {
    const { id, host, name } = this;
    if (id === null) return nothing;
    const card = profileCards.card(id);
    const boat = card?.aboard;
    const person = { id, name, isOwn: false };
    const aboard = boat
      ? { name: boat.name, isFriend: host.isFriend(id), open: () => host.openBoat(boat.vesselId, boat.name) }
      : null;
    // A card held from before is enough to show the actions while a fresh one is read. After a
    // failed read they appear even without a card, with canCall taken as false.
    const isRead = card !== null || this.reading !== "reading";
    // Built ahead of the check below, so that reporting and blocking remain possible when there is
    // no profile to show.
    const last = html`<div class="qm-actions">
      <button type="button" class="qm-button" @click=${() => this.report(id)}>${t("posts.person.report")}</button>
      <button type="button" class="qm-button danger" @click=${() => this.block(id)}>${t("posts.person.block")}</button>
    </div>`;
    // Perhaps they were blocked on another device just now.
    if (profileCards.isNone(id)) return html`<p class="qm-line">${t("web.person.none")}</p>${last}`;
    return html`
      ${this.sections.map(person)}
      ${personHead({
        ...{ name, aboard, photos: card?.photos ?? [], about: card?.about ?? null },
        viewPhotos: () => this.viewPhotos(id),
      })}
      ${isRead ? this.actions(id, card?.canCall ?? false) : nothing}
      ${this.checkLine(id, card !== null)} ${this.sections.template(person)} ${last}
    `;
  }

  /**
   * Gathers the buttons for what can be done with this person. Calling needs a shared crew or a
   * card that allows it; the crew chat needs the shared crew.
   */
  private actions(id: string, canCall: boolean): unknown {
    const { call, contacts, isAboard, message, messageCrew } = this.host;
    const isMate = isAboard(id);
    // Whoever waits for an answer gets it first.
    const isPlain = this.controls?.isAsked ?? false;
    // At most one of these buttons is primary: the message if it can be sent, otherwise the crew
    // chat for a crew mate, otherwise the call. For a mate without messages the crew chat gets
    // true and the call false. When the controls report isAsked, all of them are plain.
    const button = (words: string, run: () => void, isFirst: boolean) =>
      html`<button type="button" class=${isFirst && !isPlain ? "qm-button primary" : "qm-button"} @click=${run}>
        ${words}
      </button>`;
    return html`<div class="qm-buttons qm-person-actions">
      ${message ? button(t("posts.person.message"), () => message(id), true) : nothing}
      ${isMate ? button(t("posts.person.crewChat"), messageCrew, !message) : nothing}
      ${this.controls?.template() ?? nothing}
      ${isMate || canCall ? button(t("posts.person.call"), () => call(id), !message && !isMate) : nothing}
      ${contacts(id).flatMap(contactLinks).map(contactButton)}
    </div>`;
  }

  private checkLine(id: string, isKnown: boolean): unknown {
    const { name, reading } = this;
    // While a card is on screen a running read goes unmentioned. A failed one is told even then,
    // as the card shown may be out of date.
    if (reading === "ready" || (reading === "reading" && isKnown)) return nothing;
    if (reading === "reading") return html`<p class="qm-line" role="status">${t("posts.person.reading", { name })}</p>`;
    return html`<p class="qm-line" role="status">
      ${t("posts.person.readFailed", { name })}
      <button type="button" class="qm-link" @click=${() => void this.read(id)}>${t("posts.person.retry")}</button>
    </p>`;
  }

  private viewPhotos(id: string): void {
    const { name } = this;
    const report = (photo: string) =>
      reportContent("photo", photo, t("posts.photos.thisPhoto"), { person: { userId: id, name } });
    // Only a photo that is a string gets the report button, since that string is what names it in
    // the report.
    const foot = (photo: ViewedPhoto) =>
      typeof photo === "string"
        ? html`<button type="button" class="qm-button" @click=${() => report(photo)}>${t("posts.photos.report")}</button>`
        : nothing;
    openPhotoViewer({
      ...{ title: t("posts.person.photos", { name }), foot },
      photos: () => profileCards.card(id)?.photos ?? [],
    });
  }

  private report(id: string): void {
    const { name } = this;
    void reportContent("person", id, name, { person: { userId: id, name } });
  }

  private async block(id: string): Promise<void> {
    // The dialog takes time, and the page may show somebody else by the end of it. It closes only
    // if the block went through and the same person is still shown.
    if ((await blockPersonDialog(id, this.name, this.host.sharedBoat(id))) && this.id === id) this.close();
  }
}

/**
 * An action is either a link, which opens in a new tab without access to this window, or a text
 * that a tap copies.
 */
function contactButton(action: ContactAction): unknown {
  if ("href" in action) {
    return html`<a class="qm-button" href=${action.href} target="_blank" rel="noopener noreferrer">${action.word}</a>`;
  }
  // The browser may refuse the clipboard; the refusal is logged so that it does not end as an
  // unhandled rejection.
  const copy = () => navigator.clipboard.writeText(action.copy).catch((error) => console.warn("not copied:", error));
  return html`<button type="button" class="qm-button" @click=${copy}>${action.word}</button>`;
}
