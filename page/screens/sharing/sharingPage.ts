// The menu's page "Sharing": who sees where the boat is, who sees the user, and what a link shows to anybody.
import { html, nothing, type TemplateResult } from "lit-html";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { boatShareLine } from "../../../src/social/sharingWords.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import type { Follow } from "../../elements/view.ts";
import type { OwnBoat } from "../../model/boats/ownBoatShare.ts";
import type { SharingSection } from "../../model/social/socialOpeners.ts";
import type { TrackLinks } from "../../model/tracks/trackLinks.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { BoatChoice, type BoatChoiceHost } from "./boatChoice.ts";
import { LiveLinkSection } from "./liveLinkSection.ts";
import { ProfileChoice, type ProfileChoiceHost } from "./profileChoice.ts";
import { trackLinkRows } from "./trackLinkRows.ts";
import "./sharing.css";

export interface SharingPageHost extends BoatChoiceHost, ProfileChoiceHost {
  readonly call: CallBackend;
  /** The boats that the user may choose among. */
  readonly boats: () => readonly OwnBoat[];
  /** What they are called side by side, by their ids. */
  readonly namesOf: (boats: readonly OwnBoat[]) => ReadonlyMap<string, string>;
  /** The one that this device is on. */
  readonly aboard: () => string | null;
  /** The one that shows first. */
  readonly first: () => OwnBoat | null;
  readonly trackStart: (vessel: string) => number | null;
  readonly follows: readonly Follow[];
  readonly trackLinks: TrackLinks;
  readonly titleOfTrack: (id: string) => string | null;
  /** Brings the page onto the screen. */
  readonly show: () => void;
  readonly signIn: () => void;
}

/**
 * What an opening shows when open() was not called before it.
 */
const FIRST = { section: "boat", boat: null } as const;

/**
 * open() notes what is wanted and brings the page up; opened() takes that over and starts the
 * reads. From then on a change of boat, of account or of whether the boat's status is known passes
 * through readSections(), which reads again what depends on it, until left() resets the page.
 */
export class SharingPage {
  private readonly host: SharingPageHost;
  /**
   * Carries the redraws asked for by the parts and by the page itself to the view, through the
   * last of the `follows`.
   */
  private readonly changes = new Listeners<void>();
  private readonly choice: BoatChoice;
  private readonly you: ProfileChoice;
  private readonly link: LiveLinkSection;
  private readonly trackStatus: StatusLine;
  private chosen: string | null = null;
  /** What the next opening shows. */
  private wanted: { readonly section: SharingSection; readonly boat: string | null } = FIRST;
  /** For which boat and account the sections were read; null while the page is closed. */
  private readFor: string | null = null;

  constructor(host: SharingPageHost) {
    this.host = host;
    const changed = () => this.changes.tell();
    this.choice = new BoatChoice(host, changed);
    this.you = new ProfileChoice(host, changed);
    // The target is passed as a function, since the boat and the account can change while the
    // section lives.
    this.link = new LiveLinkSection(host.call, () => this.linkTarget(), changed);
    this.trackStatus = new StatusLine(changed);
  }

  get menuPage(): MenuPage {
    const { host } = this;
    return {
      ...{ name: "sharing", icon: "people", titleKey: "menu.sharing", isOwn: true },
      // Empty when signed out or without a boat.
      summary: () => {
        const boat = host.account() === null ? null : host.first();
        return boat ? boatShareLine(host.sharing.lineOf(boat.id), boat.name, Date.now()) : "";
      },
      template: () => this.template(),
      follows: [
        ...[...host.follows, host.sharing.follow(() => this.boat?.id ?? null)].map(
          (follow): Follow =>
            (changed) =>
              follow(() => {
                // Comes before the redraw, so that a new account or boat is noticed and its reads
                // begin before the page is drawn for it.
                this.readSections();
                changed();
              }),
        ),
        (changed) => host.trackLinks.onChange(changed),
        (changed) => this.changes.add(changed),
      ],
      opened: () => this.opened(),
      left: () => this.left(),
    };
  }

  /** `boat`: the first one unless it is given. */
  open(section: SharingSection = "boat", boat: string | null = null): void {
    // Set before show(), because opened() takes its section and boat from here.
    this.wanted = { section, boat };
    this.host.show();
  }

  private get boat(): OwnBoat | null {
    // Falls back to the first boat when none is chosen or the chosen one is gone from the list.
    return this.host.boats().find(({ id }) => id === this.chosen) ?? this.host.first();
  }

  private opened(): void {
    const { section } = this.wanted;
    this.chosen = this.wanted.boat;
    // Used up here: the next opening from the menu starts at the first boat again rather than at
    // this one.
    this.wanted = FIRST;
    this.read();
    this.changes.tell();
    // That section is at the top of the page and needs no scrolling.
    if (section === "boat") return;
    // What it scrolls to is drawn at the next frame.
    requestAnimationFrame(() =>
      requestAnimationFrame(() => document.querySelector(`[data-sharing="${section}"]`)?.scrollIntoView()),
    );
  }

  /** There is a network again. */
  readAgain(): void {
    // Nothing is read for a closed page.
    if (this.readFor !== null) this.read();
  }

  private read(): void {
    const { boat, host } = this;
    // The empty string means open with nothing read. It differs from any key that readSections()
    // builds, so that method goes on even for the same boat and account, as a retry needs.
    this.readFor = "";
    if (boat) void host.sharing.read(boat.id);
    this.you.shown();
    host.trackLinks.read();
    this.readSections();
  }

  private left(): void {
    this.chosen = null;
    // From here on readSections() returns at once, even if the host still announces changes.
    this.readFor = null;
    this.choice.left();
    this.you.left();
    this.trackStatus.clear();
  }

  /** Another boat, or another account, has another link. */
  private readSections(): void {
    const { boat, host } = this;
    const account = host.account();
    const isKnown = boat !== null && host.sharing.of(boat.id).status !== null;
    // For example "ann 7 false" while the status of boat 7 is unknown, then "ann 7 true": the key
    // differs, so the link, which needs a known boat, is read at that moment.
    const now = `${account} ${boat?.id} ${isKnown}`;
    if (this.readFor === null || now === this.readFor) return;
    // After an empty `readFor`, read() has already called you.shown(), so it is not repeated. The
    // space after the account keeps "ann" from matching a key that begins with "anna".
    const isNewAccount = this.readFor !== "" && !this.readFor.startsWith(`${account} `);
    // Noted before the calls below, so that a change announced while they run comes back to an
    // equal key and stops there.
    this.readFor = now;
    host.sharing.sync();
    if (isNewAccount) this.you.shown();
    if (isKnown && account !== null) void this.link.shown();
  }

  private linkSection(): unknown {
    return this.linkTarget() ? this.link.template() : html`<p class="qm-line">${t("sharing.link.waitingBoat")}</p>`;
  }

  private linkTarget() {
    const { boat, host } = this;
    const account = host.account();
    // A boat that the backend does not know yet has no links.
    if (!boat || account === null || !host.sharing.of(boat.id).status) return null;
    return { account, vessel: boat.id, name: boat.name, start: host.trackStart(boat.id) };
  }

  private template(): TemplateResult {
    const { host, boat, you } = this;
    if (host.account() === null) {
      return html`<p class="qm-line">${t("sharing.page.signedOut")}</p>
        <div class="qm-actions">
          <button type="button" class="qm-button primary" @click=${host.signIn}>${t("sharing.page.signIn")}</button>
        </div>`;
    }
    const sharing = host.sharing.of(boat?.id ?? null);
    // Without a boat the profile's state decides alone.
    const states = boat ? [sharing.state, you.state] : [you.state];
    // With a boat, one failed read of the two still leaves the whole page drawn. The button here
    // starts both anew.
    if (states.every((state) => state === "failed")) {
      return html`<p class="qm-line" role="status">
        ${t("sharing.page.failed")}
        <button type="button" class="qm-link" @click=${() => this.read()}>${t("sharing.retry")}</button>
      </p>
      ${
        // Without a connection too one can be stopped, which is carried out later.
        host.trackLinks.links.length === 0
          ? nothing
          : html`<section class="qm-sharing" data-sharing="links">${this.trackLinks()}</section>`
      }`;
    }
    // The first state is the boat's, or the profile's when there is no boat. A profile still being
    // read beside a ready boat does not hold the page back.
    if (states[0] === "reading") return html`<p class="qm-line" role="status">${t("sharing.page.reading")}</p>`;
    // The `data-sharing` values are what opened() looks for when it scrolls, so they must match
    // the names of the sections.
    return html`
      ${sharing.isStale && sharing.readAt !== null ? staleLine(sharing.readAt) : nothing}
      <section class="qm-sharing" data-sharing="boat">
        ${this.heading(boat)}
        ${boat ? this.choice.template(boat) : html`<p class="qm-line">${t("sharing.boat.none")}</p>`}
      </section>
      <section class="qm-sharing" data-sharing="you">${you.template()}</section>
      <section class="qm-sharing" data-sharing="links">
        <h3>${t("sharing.links.heading")}</h3>
        <p class="qm-hint">${t("sharing.links.lead")}</p>
        ${boat && !sharing.hasOtherCrew ? html`<h4>${t("sharing.link.heading")}</h4>${this.linkSection()}` : nothing}
        <h4>${t("sharing.links.profile")}</h4>
        ${you.link()}
        ${this.trackLinks()}
      </section>
    `;
  }

  /**
   * Drawn on the full page and also when the reads have failed, hence apart from both.
   */
  private trackLinks(): TemplateResult {
    const { trackLinks, titleOfTrack } = this.host;
    return html`<h4>${t("sharing.links.tracks")}</h4>
      ${trackLinkRows(trackLinks, this.trackStatus, titleOfTrack)} ${this.trackStatus.line()}`;
  }

  private heading(boat: OwnBoat | null): unknown {
    const boats = this.host.boats();
    // A list to choose from needs two boats; with fewer the name stands alone, or general words if
    // there is none.
    if (!boat || boats.length < 2) return html`<h3>${boat?.name || t("sharing.boat.headingUnnamed")}</h3>`;
    const aboard = this.host.aboard();
    const choose = ({ target }: Event) => {
      // `chosen` comes first, because readSections() takes the boat from it. The page is then
      // drawn again even if there was nothing to read.
      if (target instanceof HTMLSelectElement) this.chosen = target.value;
      this.readSections();
      this.changes.tell();
    };
    const names = this.host.namesOf(boats);
    const wordsOf = ({ id, name }: OwnBoat) => {
      // A boat missing from the map goes by its own name.
      const words = names.get(id) ?? name;
      return id === aboard ? t("sharing.boat.onBoard", { boat: words }) : words;
    };
    return html`<select class="qm-input qm-sharing-boat" aria-label=${t("sharing.boat.select")} @change=${choose}>
      ${boats.map((one) => html`<option value=${one.id} ?selected=${one.id === boat.id}>${wordsOf(one)}</option>`)}
    </select>`;
  }
}

const staleLine = (readAt: number): TemplateResult => {
  // Milliseconds become seconds: a reading from 120000 ms ago gives 120.
  const age = t("format.ago", { time: durationText((Date.now() - readAt) / 1000) });
  return html`<p class="qm-line" role="status">${t("sharing.page.lastRead", { age })}</p>`;
};
