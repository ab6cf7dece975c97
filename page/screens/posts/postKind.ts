// A post for the chart, as one kind of what can be written.
import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { dayText, type MapPost, POST_KIND_WORDS } from "../../../src/social/mapPost.ts";
import { type PostKind, SOCIAL_LIMITS } from "../../../src/social/sharingRules.ts";
import { chooseByKeys } from "../../elements/focusKeys.ts";
import { View } from "../../elements/view.ts";
import type { ComposerDraft, ComposerForm, ComposerKind } from "../compose/composerKind.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";
import type { PhotoPicker, PhotoPickerOptions } from "../compose/photoPicker.ts";
import { pendingWords } from "./postWords.ts";
import { type PostSender, sendPost } from "./sendPost.ts";
import "./posts.css";

/**
 * Lets the composer write a post, or mend one that was refused. mount() builds a PostForm for a
 * draft; the form writes title and words into the draft itself, and kind and day into a PostChoice
 * kept per draft. Every edit draws the form and then calls the composer's `changed`. ready() asks
 * the mounted form, and send() gathers draft, choice and photo for sendPost, so both depend on a
 * mount before them. A refusal comes back as an error with its reason, and the next attempt mends
 * that post.
 */
export interface PostKindHost extends PostSender {
  readonly isSignedIn: () => boolean;
  /** The own boat, where it is known where she lies. */
  readonly boat: () => (LatLon & { readonly name: string }) | null;
  readonly centre: () => LatLon;
  readonly pickPhotos: (options: PhotoPickerOptions) => PhotoPicker;
  /** The user has read why this one was refused. */
  readonly refusalSeen: (id: string) => void;
  readonly show: (id: string) => void;
}

/**
 * The buttons stand in the order of these keys.
 */
const KINDS = Object.keys(POST_KIND_WORDS) as PostKind[];
/** She swings while the form is open. */
const AT_BOAT_M = 30;

export class PostComposerKind implements ComposerKind {
  readonly what = "post";
  private readonly host: PostKindHost;
  /** What was chosen stays while another kind of writing is looked at. */
  private readonly choices = new WeakMap<ComposerDraft, PostChoice>();
  /**
   * The form mounted last; without one ready() answers false and send() throws.
   */
  private form: PostForm | null = null;
  /** The one that is mended. */
  private refused: MapPost | null = null;

  constructor(host: PostKindHost) {
    this.host = host;
  }

  isAvailable(): boolean {
    return this.host.isSignedIn();
  }

  mount(draft: ComposerDraft, changed: () => void): ComposerForm {
    // An edit is taken to be a refused post without a check at run time; null means a new one.
    const refused = draft.edit as MapPost | null;
    // Found by the draft object itself, not by its content: a copied draft would start with fresh
    // choices.
    const choice = this.choices.get(draft) ?? choiceOf(draft.preset, refused);
    this.choices.set(draft, choice);
    this.refused = refused;
    const form = new PostForm(this.host, draft, choice, changed);
    this.form = form;
    return {
      root: form.view.root,
      // Only the line about the place depends on the pin, so drawing is enough and `changed` isn't
      // called.
      pinMoved: () => form.view.draw(),
      close: () => {
        form.close();
        // A newer form may have been mounted before this one is closed; it must not be dropped
        // along with it.
        if (this.form === form) this.form = null;
      },
    };
  }

  title(): string {
    return t(this.refused ? "posts.notPostedTitle" : "posts.newPost");
  }

  lead(): string {
    return this.refused?.pending ? pendingWords(this.refused.pending) : t("posts.publicLine");
  }

  sendLabel(): string {
    return t(this.refused ? "posts.sendAgain" : "posts.post");
  }

  ready(): boolean {
    return this.form?.isReady ?? false;
  }

  pinStart(): LatLon {
    const { lat, lon } = this.host.boat() ?? this.host.centre();
    // Picks out the two numbers, so the boat's name doesn't travel along in the position.
    return { lat, lon };
  }

  /**
   * Answers with what to do after success, which is to show the post. Everything else ends in a
   * throw.
   */
  async send(draft: ComposerDraft): Promise<() => void> {
    // Taken before the waits below, during which another mount could replace the form.
    const { form, host } = this;
    const choice = this.choices.get(draft);
    if (!form?.isReady || !choice || !draft.at) throw new Error("");
    // Asked before anything is sent; without consent the draft stays as it was.
    if (!(await askFirstContribution())) throw new Error("");
    const { kind, day, refusedId } = choice;
    const { id, refusal } = await sendPost(host, {
      args: {
        ...{ p_kind: kind, p_lon: draft.at.lon, p_lat: draft.at.lat, p_title: draft.title.trim() },
        ...{ p_body: draft.words.trim(), p_event_on: kind === "event" ? day : null },
      },
      photo: form.picker.items[0] ?? null,
      keptPhoto: form.picker.kept[0] ?? null,
      mends: refusedId,
    });
    // Reached only when sendPost did not throw, so after a failed attempt the old id is still
    // there to mend. A new refusal puts its own id in its place.
    choice.refusedId = null;
    if (refusal === null) return () => host.show(id);
    choice.refusedId = id;
    host.refusalSeen(id);
    throw new Error(t("posts.notPosted", { why: refusal }));
  }
}

/**
 * Written by the form while the user chooses, and by send() after a refusal.
 */
interface PostChoice {
  kind: PostKind;
  /** Of an event: its day, as date fields have it. */
  day: string;
  /** The refused one that this form mends. */
  refusedId: string | null;
}

/**
 * The refused post's kind wins, then the preset if it is among KINDS, then a question. An unknown
 * preset therefore ends as a question.
 */
function choiceOf({ kind }: ComposerDraft["preset"], refused: MapPost | null): PostChoice {
  return {
    kind: refused?.kind ?? KINDS.find((one) => one === kind) ?? "question",
    day: refused?.eventAt ? dayText(refused.eventAt) : "",
    refusedId: refused?.id ?? null,
  };
}

class PostForm {
  readonly view = new View(() => this.template());
  readonly picker: PhotoPicker;
  private readonly host: PostKindHost;
  private readonly draft: ComposerDraft;
  private readonly choice: PostChoice;
  private readonly changed: () => void;
  private photoProblem: string | null = null;

  constructor(host: PostKindHost, draft: ComposerDraft, choice: PostChoice, changed: () => void) {
    this.host = host;
    this.draft = draft;
    this.choice = choice;
    this.changed = changed;
    this.view.root.className = "qm-post-form";
    const refused = draft.edit as MapPost | null;
    this.picker = host.pickPhotos({
      ...{ max: 1, items: draft.photos, kept: refused?.photo ? [refused.photo] : [] },
      // A function, so the picker gets the title as it stands when it asks, not as it was at the
      // start.
      title: () => draft.title,
      say: (words) => {
        // Draws nothing by itself; the words show with the next drawing.
        this.photoProblem = words;
      },
      changed: () => this.refresh(),
    });
  }

  get isReady(): boolean {
    const { draft, choice, picker } = this;
    // Days are compared as text, which works because date fields put year, month and day in that
    // order with leading zeros. Today still counts, and an empty day sorts before every other, so
    // an event without one is not ready.
    const isDated = choice.kind !== "event" || choice.day >= dayText(Date.now());
    // The text field has no maxlength: words may run over while being written, count() says so,
    // and sending waits until they are shortened.
    const isShort = draft.words.length <= SOCIAL_LIMITS.wordsLength;
    return draft.title.trim() !== "" && isDated && isShort && !picker.busy && picker.count <= 1;
  }

  close(): void {
    this.picker.close();
    this.view.close();
  }

  private refresh(): void {
    // Draws first, then lets the composer react to the new state.
    this.view.draw();
    this.changed();
  }

  private choose(kind: PostKind): void {
    this.choice.kind = kind;
    this.refresh();
  }

  private template(): unknown {
    const { draft, choice, picker } = this;
    const { kind } = choice;
    // Makes an input handler from a setter: store the field's text, then refresh. The fields use
    // live(), which compares with what the element holds now rather than with the last drawn
    // value.
    const typed =
      (take: (words: string) => void) =>
      ({ target }: Event) => {
        if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) take(target.value);
        this.refresh();
      };
    // Only the chosen kind can be reached by Tab, as is usual in a radio group; the key handler on
    // the group serves the rest. The date field is hidden rather than left out, and its day
    // survives a change of kind and back.
    return html`
      <div class="qm-post-kinds" role="radiogroup" aria-label=${t("posts.kindLabel")} @keydown=${chooseByKeys}>
        ${KINDS.map(
          (one) => html`<button
            type="button"
            class="qm-button"
            role="radio"
            aria-checked=${one === kind}
            tabindex=${one === kind ? 0 : -1}
            @click=${() => this.choose(one)}
          >${t(POST_KIND_WORDS[one])}</button>`,
        )}
      </div>
      <input
        class="qm-input"
        aria-label=${t("posts.titleField")}
        placeholder=${t("posts.titleField")}
        maxlength=${SOCIAL_LIMITS.titleLength}
        .value=${live(draft.title)}
        @input=${typed((words) => {
          draft.title = words;
        })}
      />
      <textarea
        class="qm-input"
        rows="3"
        aria-label=${t("posts.wordsLabel")}
        placeholder=${t("posts.wordsField")}
        .value=${live(draft.words)}
        @input=${typed((words) => {
          draft.words = words;
        })}
      ></textarea>
      ${this.count()}
      <label class="qm-field" ?hidden=${kind !== "event"}>
        ${t("posts.date")}
        <input
          type="date"
          class="qm-input"
          aria-label=${t("posts.eventDateLabel")}
          min=${dayText(Date.now())}
          .value=${live(choice.day)}
          @input=${typed((day) => {
            choice.day = day;
          })}
        />
      </label>
      ${picker.root}
      <p class="qm-hint">${t("posts.photoLine")}</p>
      <p class="qm-hint">${this.pinLine()} ${t("posts.tapToMove")}</p>
      <p class="qm-hint">
        ${t(kind === "event" ? "posts.lastsEvent" : "posts.lasts")}
        ${kind === "warning" ? t("posts.warningPlaceLine") : nothing}
      </p>
      <p class="qm-status" role="status" data-error>
        ${this.photoProblem ?? ""}
      </p>
    `;
  }

  private count(): unknown {
    const { length } = this.draft.words;
    const { wordsLength: max, wordsCountedFrom } = SOCIAL_LIMITS;
    // Short texts get no counter. From `wordsCountedFrom` on it appears, and beyond the limit it
    // also says that the text is too long.
    if (length < wordsCountedFrom) return nothing;
    return html`<p class="qm-hint" role="status">
      ${t("posts.compose.count", { n: length, max })} ${length > max ? t("posts.compose.wordsTooLong", { max }) : nothing}
    </p>`;
  }

  private pinLine(): unknown {
    const { at } = this.draft;
    const boat = this.host.boat();
    if (!at) return nothing;
    // A pin 12 m from the boat is described by her name; at exactly 30 m or further the position
    // is written out. Without a pin there is nothing to say.
    if (boat && distanceM(at, boat) < AT_BOAT_M) return t("posts.pinAtBoat", { boat: boat.name });
    return html`<b>${positionTexts(at).join(" ")}</b>`;
  }
}
