// The card of a boat: who she is, what she is doing and who is aboard; and her page with photos, words and log.
import { html, nothing } from "lit-html";
import { durationText } from "../../../../src/i18n/dateWords.ts";
import { t } from "../../../../src/i18n/index.ts";
import type { BoatOwner, BoatPerson } from "../../../../src/social/boatProfile.ts";
import type { BoatSample } from "../../../../src/social/boatSample.ts";
import type { TaggedPhoto } from "../../../../src/social/photoTag.ts";
import { icon } from "../../../elements/icon.ts";
import { face, photosFace } from "../../../elements/photos/face.ts";
import { photoStrip } from "../../../elements/photos/photoTile.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../../elements/photos/photoViewer.ts";
import { type Follow, View } from "../../../elements/view.ts";
import type { TaskOptions, TaskPanel } from "../../../layout/tasks.ts";
import type { WayBack } from "../../../model/social/socialOpeners.ts";
import { reportContent } from "../reportContent.ts";
import type { AwayBoat, BoatCardFacts, BoatCardSocial, CardLine, NamedBoat } from "./boatCardFacts.ts";
import { boatInstrumentLines } from "./instrumentLines.ts";
import { peopleAboard, personName } from "./peopleAboard.ts";
import "../social.css";
import "./boatCard.css";

/** What can be done with an own boat. */
export interface OwnBoatActions {
  /** Who sees her, in words. */
  readonly sharing: string | null;
  readonly openSharing: () => void;
  /** Null: she says herself where she is. */
  readonly move: (() => void) | null;
  /**
   * Null: own() draws no button for it, as for `move`.
   */
  readonly archive: (() => void) | null;
}

export interface BoatCardHost {
  readonly tasks: TaskPanel;
  /** Null: nobody sees her any more. */
  readonly factsOf: (boat: AwayBoat) => BoatCardFacts | null;
  /**
   * Each takes a callback and answers the function that ends it. The card uses them twice: the
   * view redraws by them, and followGone checks by them whether she is still there.
   */
  readonly follows: readonly Follow[];
  /** Which boat the card is about now; null: none. */
  readonly shown: (boat: AwayBoat | null) => void;
  readonly openPerson: (person: BoatPerson) => void;
  readonly openBoat: (boat: NamedBoat, way: WayBack) => void;
  readonly message: (people: readonly BoatPerson[], way: WayBack) => void;
  readonly markOf: (person: string) => "friend" | "following" | null;
  /**
   * Asked for again by the retry button and after a photo has been reported.
   */
  readonly readProfile: (boat: string) => void;
  readonly openJourney: (boat: NamedBoat, back: () => void) => void;
  /** Plots what her instruments read. */
  readonly openHistory: (boat: NamedBoat, back: () => void) => void;
  readonly ownActions: (boat: NamedBoat) => OwnBoatActions;
  /** Photos on which she is tagged, without those that her log shows. */
  readonly tagged: (boat: string) => readonly TaggedPhoto[];
  readonly openTagged: (boat: NamedBoat, photos: readonly TaggedPhoto[], start: number, way: WayBack) => void;
  /** Her log, for her page. */
  readonly log: (boat: NamedBoat, way: WayBack) => unknown;
}

/**
 * Card and page share this one task name, so the close handler set in the constructor serves both.
 */
const TASK = "boat";
/** Of her own. */
const PHOTOS_MAX = 4;
/** Beside the first of her own. */
const TAGGED_MAX = 4;

/**
 * Shows one boat at a time in a task panel, as a card or as her page. open() picks the boat and
 * show() draws her; the facts are asked from the host at each drawing instead of being kept, so
 * only the boat, the mode, the title and the note are state here.
 */
export class BoatCard {
  private readonly host: BoatCardHost;
  private readonly view: View;
  private boat: AwayBoat | null = null;
  private options: TaskOptions = {};
  private isPage = false;
  private title = "";
  /** What just went wrong with moving or archiving her. */
  private note = "";

  constructor(host: BoatCardHost) {
    this.host = host;
    this.view = new View(() => this.template(), { follows: [...host.follows, () => this.followGone()] });
    this.view.root.className = "qm-boat-card";
    // Nothing is to be drawn before show() opens the view.
    this.view.close();
    // The fields are cleared here and not in close(), which only asks the panel to close.
    host.tasks.onClose(TASK, () => {
      this.boat = null;
      this.view.close();
      host.shown(null);
    });
  }

  /** Answers whether there is such a boat for the user. */
  open(boat: NamedBoat & { readonly preview?: boolean }, options: TaskOptions = {}): boolean {
    const { factsOf, shown } = this.host;
    // A preview counts as away from the start, even if she is on the chart, since she is to be
    // shown as others see her. Any other boat is first sought on the chart, and only if the host
    // has no facts for her there is she tried again as away. If that fails too, the card keeps
    // what it showed before.
    const onChart = { preview: false, ...boat, isAway: boat.preview ?? false };
    const opened = factsOf(onChart) ? onChart : { ...onChart, isAway: true };
    if (!factsOf(opened)) return false;
    // Whoever taps her twice may have opened her page in between.
    if (this.isPage && this.boat?.id === boat.id) return true;
    // These fields must be set before show(), which reads the boat and the options from them. The
    // note is emptied so that a failure of the last boat is not shown on this one.
    this.boat = opened;
    this.options = options;
    this.note = "";
    shown(opened);
    this.show(false);
    return true;
  }

  close(): void {
    // Without a boat the panel may hold some other task, which must stay open.
    if (this.boat) this.host.tasks.close();
  }

  /** Said on the card of that boat, while it is open. */
  say(boat: string, note: string): void {
    // An answer that comes late, after another boat was opened, is dropped here.
    if (this.boat?.id !== boat) return;
    this.note = note;
    this.view.draw();
  }

  /**
   * Switches between card and page of the current boat. Mode and title are set before the view
   * draws and before `wayBack` is read, as both use them; the view is drawn at once, so the panel
   * gets a root that is already filled.
   */
  private show(isPage: boolean): void {
    const { boat, host, options, view } = this;
    const facts = boat && host.factsOf(boat);
    if (!facts) return;
    this.isPage = isPage;
    this.title = facts.name;
    view.open();
    view.drawNow();
    // From the page, back leads to the card; the card itself uses the options that open() was
    // given.
    const page: TaskOptions = { back: () => this.show(false) };
    const again = this.wayBack.back;
    host.tasks.open(TASK, facts.name, [view.root], { ...(isPage ? page : options), again });
  }

  /** From what was opened from her card or her page, back to it. */
  private get wayBack(): WayBack {
    // Copied when the getter is read, so a way back still leads to this boat and this mode after
    // the card has moved on to another one. A boat that is gone by then makes open() answer false,
    // and nothing is shown. If the page was left, the card is opened first and the page on top of
    // it.
    const { boat, options, isPage, title } = this;
    return {
      backFrom: title,
      back: () => {
        if (boat && this.open(boat, options) && isPage) this.show(true);
      },
    };
  }

  /** Whoever ended a friendship, or was blocked, takes her boat along. */
  private followGone(): () => void {
    // Runs on each change that the host's follows tell. A boat without facts closes the card; a
    // new name goes into the panel's title, but only while the card is shown, not the page.
    const check = () => {
      const { boat, host } = this;
      const facts = boat && host.factsOf(boat);
      if (boat && !facts) this.close();
      else if (facts && facts.name !== this.title && !this.isPage) {
        this.title = facts.name;
        host.tasks.panel.show(facts.name);
      }
    };
    // One check hangs on all follows, so ending this follow has to end each of them.
    const ends = this.host.follows.map((follow) => follow(check));
    return () => {
      for (const end of ends) end();
    };
  }

  private template(): unknown {
    const { boat, host, isPage } = this;
    const facts = boat && host.factsOf(boat);
    if (!facts) return nothing;
    const { social } = facts;
    // Until the profile is read, head and reading line stand in for both card and page. An own
    // boat has no `social`, so she skips this and always gets the card.
    if (social && social.read !== "ok") return html`${this.head(facts)} ${this.readLine(facts, social)}`;
    return isPage && social ? this.page(facts, social) : this.card(facts);
  }

  private head(facts: BoatCardFacts): unknown {
    const { name, status, social } = facts;
    const photos = social?.photos ?? [];
    const view = () => this.viewPhotos(facts, 0);
    const preview = social?.preview ? html`<span class="qm-hint">${t("boatPage.card.preview")}</span>` : nothing;
    return html`<div class="qm-boat-head" data-least>
      ${photosFace(photos[0] ?? null, name, t("boatPage.photos", { name }), view)}
      <p><span>${status}</span>${preview}</p>
    </div>`;
  }

  private readLine({ id, name }: BoatCardFacts, { read }: BoatCardSocial): unknown {
    if (read === "reading")
      return html`<p class="qm-line" role="status">${t("boatPage.card.reading", { boat: name })}</p>`;
    // What is left here is a failed read, as template() calls this only while the state is not
    // "ok".
    return html`<p class="qm-line" role="status">
      ${t("boatPage.card.readFailed", { boat: name })}
      <button type="button" class="qm-link" @click=${() => this.host.readProfile(id)}>${t("boatPage.retry")}</button>
    </p>`;
  }

  private card(facts: BoatCardFacts): unknown {
    const { social, sample } = facts;
    return html`
      ${this.head(facts)} ${lineList(facts.lines)}
      ${social ? this.introduction(social) : this.own(facts)}
      <p class="qm-status" role="status" data-error>${this.note}</p>
      ${sample ? instruments(sample, () => this.host.openHistory(facts, this.wayBack.back)) : nothing}
    `;
  }

  private introduction(social: BoatCardSocial): unknown {
    const { owner, message, preview } = social;
    // A single person is named on the button; with several, the general words are used and the
    // host gets the whole list.
    const [only] = message;
    const words =
      message.length === 1 && only
        ? t("boatPage.card.messageTo", { name: personName(only) })
        : t("posts.person.message");
    return html`
      <ul class="qm-rows">
        ${owner ? html`<li>${this.ownerRow(owner)}</li>` : nothing}
        <li>
          <button type="button" class="qm-row" @click=${() => this.show(true)}>
            <span class="qm-person">${t("boatPage.card.openProfile")}</span>${icon("next")}
          </button>
        </li>
      </ul>
      ${
        message.length === 0
          ? nothing
          : html`<div class="qm-actions">
              <button
                type="button"
                class="qm-button primary"
                ?disabled=${preview}
                @click=${() => this.host.message(message, this.wayBack)}
              >
                ${icon("message")} ${words}
              </button>
            </div>`
      }
    `;
  }

  private ownerRow(owner: BoatOwner): unknown {
    const { host } = this;
    const { aboard, photo } = owner;
    const name = personName(owner);
    const words = aboard
      ? t("boatPage.card.ownedByAboard", { name, boat: aboard.name })
      : t("boatPage.card.ownedBy", { name });
    // An owner who is aboard another boat leads to that boat. If he is aboard none, or aboard the
    // one shown, his person is opened, as the card would otherwise only open itself again.
    const open = () => {
      if (!aboard || aboard.vesselId === this.boat?.id) host.openPerson(owner);
      else host.openBoat({ id: aboard.vesselId, name: aboard.name }, this.wayBack);
    };
    return html`<button type="button" class="qm-row" @click=${open}>
      ${face(photo, name)}<span class="qm-person">${words}</span>${icon("next")}
    </button>`;
  }

  private own(facts: BoatCardFacts): unknown {
    const { sharing, openSharing, move, archive } = this.host.ownActions(facts);
    // No action, no button: the host decides by null what can be done with her.
    const button = (words: string, run: (() => void) | null) =>
      run ? html`<button type="button" class="qm-button" @click=${run}>${words}</button>` : nothing;
    return html`
      ${
        sharing === null
          ? nothing
          : html`<button type="button" class="qm-row" @click=${openSharing}>
              <span class="qm-person">${sharing}</span>${icon("next")}
            </button>`
      }
      <div class="qm-boat-actions">
        ${button(t("boatPage.card.move"), move)} ${button(t("boatPage.card.archive"), archive)}
      </div>
    `;
  }

  private page(facts: BoatCardFacts, social: BoatCardSocial): unknown {
    const { host } = this;
    const { id, name, pageLines, aboardLabel, crew } = facts;
    const { about, journey, people, photos, preview } = social;
    const openJourney = () => host.openJourney(facts, this.wayBack.back);
    const report = () => void reportContent("boat", id, name);
    const own = photos.slice(0, PHOTOS_MAX);
    // A preview shows no tagged photos. Otherwise those already among her own in the strip are
    // left out, so none stands there twice.
    const tagged = preview ? [] : host.tagged(id).filter(({ photo }) => !own.includes(photo));
    // The first of her own takes no place from the tagged ones, each further one takes one. With 3
    // of her own, 4 - 2 = 2 tagged are shown; with 4 it is 1, and with none the `Math.max` keeps
    // it at 4.
    const shownTags = tagged.slice(0, TAGGED_MAX - Math.max(0, own.length - 1));
    // Tells by the position in the strip which list was tapped. With 3 of her own, position 3 is
    // the first tagged photo and 4 the second. The viewer gets the whole tagged list, not just
    // those in the strip, and the positions still agree because the strip shows its beginning.
    const view = (at: number) =>
      at < own.length ? this.viewPhotos(facts, at) : host.openTagged(facts, tagged, at - own.length, this.wayBack);
    return html`
      ${this.head(facts)} ${photoStrip([...own, ...shownTags.map(({ photo }) => photo)], view)}
      ${lineList(pageLines)}
      ${
        about
          ? html`<section>
              <h3>${t("boatPage.about")}</h3>
              <p class="qm-words">${about}</p>
            </section>`
          : nothing
      }
      ${peopleAboard({ label: aboardLabel, people, crew, markOf: host.markOf, open: host.openPerson })}
      ${
        journey
          ? html`<button type="button" class="qm-row" @click=${openJourney}>
              <span class="qm-person">${t("boatPage.journey")}</span>${icon("next")}
            </button>`
          : nothing
      }
      ${host.log(facts, this.wayBack)}
      ${
        preview
          ? nothing
          : html`<p>
              <button type="button" class="qm-link" @click=${report}>${t("boatPage.reportBoat")}</button>
            </p>`
      }
    `;
  }

  private viewPhotos({ id, name, social }: BoatCardFacts, start: number): void {
    const photos = social?.photos ?? [];
    const foot = (photo: ViewedPhoto) => {
      // Only a photo given as a plain id can be reported, and not in a preview, where the user
      // looks at his own boat.
      if (typeof photo !== "string" || social?.preview) return nothing;
      const report = async () => {
        // The profile is read again only if the report went through, not if reportContent answers
        // false.
        if (await reportContent("photo", photo, t("boatPage.thisPhoto"))) this.host.readProfile(id);
      };
      return html`<button type="button" class="qm-link" @click=${report}>${t("posts.photos.report")}</button>`;
    };
    openPhotoViewer({ title: t("boatPage.photos", { name }), photos: () => photos, start, foot });
  }
}

/**
 * An empty list leaves out the `dl` altogether, so callers need not check for it.
 */
const lineList = (lines: readonly CardLine[]): unknown =>
  lines.length === 0
    ? nothing
    : html`<dl class="qm-facts">${lines.map(([label, words]) => html`<dt>${label}</dt><dd>${words}</dd>`)}</dl>`;

function instruments(sample: BoatSample, openHistory: () => void): unknown {
  const lines = boatInstrumentLines(sample);
  if (lines.length === 0) return nothing;
  // `at` is in milliseconds and durationText is given seconds, so 90,000 ms become 90. The
  // `Math.max` keeps a sample stamped ahead of this device's clock from getting a negative age.
  const age = t("format.ago", { time: durationText(Math.max(0, Date.now() - sample.at) / 1000) });
  return html`<section>
    <h3>${t("boatPage.card.instruments")} <span class="qm-hint">${age}</span></h3>
    ${lineList(lines)}
    <button type="button" class="qm-button" @click=${openHistory}>${t("boatPage.card.history")}</button>
  </section>`;
}
