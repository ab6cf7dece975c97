// The sheet in which something is written for the chart or the profile: a post, a log entry, a place.
import { html, nothing } from "lit-html";
import type { MessageKey } from "../../../src/i18n/index.ts";
import { t } from "../../../src/i18n/index.ts";
import { segments } from "../../elements/segments.ts";
import { View } from "../../elements/view.ts";
import "./compose.css";
import {
  COMPOSER_KINDS,
  type ComposerDraft,
  type ComposerForm,
  type ComposerKind,
  type ComposerOptions,
  type ComposerWhat,
} from "./composerKind.ts";
import type { DestinationCard } from "./destinationCard.ts";

/**
 * `satisfies` makes a kind without words here a type error, while the values keep their literal
 * types.
 */
const KIND_WORDS = {
  post: "posts.compose.what.post",
  log: "posts.compose.what.log",
  place: "posts.compose.what.place",
} as const satisfies Record<ComposerWhat, MessageKey>;

export class PostComposer {
  private readonly card: DestinationCard;
  /** A new kind joins here. */
  readonly kinds: ComposerKind[] = [];
  /**
   * Chosen first at the next opening that names no kind, as long as that kind is available.
   */
  private lastSent: ComposerWhat | null = null;

  constructor(card: DestinationCard) {
    this.card = card;
  }

  /** There is something to write. */
  get isAvailable(): boolean {
    return this.available().length > 0;
  }

  private available(): readonly ComposerKind[] {
    // `filter` makes a new array, so the sort in place below leaves `kinds` in the order of
    // joining. What is shown follows COMPOSER_KINDS instead.
    const kinds = this.kinds.filter((kind) => kind.isAvailable());
    return kinds.sort((a, b) => COMPOSER_KINDS.indexOf(a.what) - COMPOSER_KINDS.indexOf(b.what));
  }

  /** True once something was sent. */
  open(options: ComposerOptions = {}): Promise<boolean> {
    const { what, only = false } = options;
    const kinds = this.available().filter((kind) => !only || what === undefined || kind.what === what);
    // The named kind comes first, then the one sent last, then the first in order. With `only`, a
    // named kind that isn't available leaves the list empty and the answer is false; without
    // `only`, another kind opens in its place.
    const first = kinds.find((kind) => kind.what === what) ?? kinds.find((kind) => kind.what === this.lastSent);
    const start = first ?? kinds[0];
    if (!start) return Promise.resolve(false);
    return new Promise((resolve) => {
      new ComposerSheet(this.card, kinds, start, options, (sent) => {
        // A change of something old says nothing about what comes next.
        if (sent !== null && !options.edit) this.lastSent = sent;
        resolve(sent !== null);
      });
    });
  }
}

/** Lives until it closes. */
class ComposerSheet {
  private readonly card: DestinationCard;
  private readonly kinds: readonly ComposerKind[];
  private readonly draft: ComposerDraft;
  private readonly head = new View(() => this.headTemplate());
  private readonly foot = new View(() => this.footTemplate());
  private readonly body = document.createElement("div");
  /** They carry the typed words for the card, which brings them back after the sheet was dismissed. */
  private readonly title = document.createElement("input");
  private readonly words = document.createElement("textarea");
  /**
   * Every form mounted so far. A switch of kind takes the old form out of the page but doesn't
   * close it; `done` closes them all together.
   */
  private readonly mounted: ComposerForm[] = [];
  private readonly end: (sent: ComposerWhat | null) => void;
  private kind: ComposerKind;
  private form: ComposerForm | null = null;
  private isOpen = true;
  private isSending = false;
  private problem = "";

  constructor(
    card: DestinationCard,
    kinds: readonly ComposerKind[],
    start: ComposerKind,
    { door = "menu", title = "", words = "", photos = [], edit, preset = {}, at }: ComposerOptions,
    done: (sent: ComposerWhat | null) => void,
  ) {
    this.card = card;
    this.kinds = kinds;
    this.kind = start;
    this.title.value = title;
    this.words.value = words;
    // Only the starting kind is asked for a pin. A later switch keeps the spot that the draft has
    // by then.
    const pin = at ?? start.pinStart(door);
    // Must run before the draft is made: the card may write kept words into the two fields, and
    // the draft reads them from there. An edit has a key of its own, so its words don't turn up in
    // a new text.
    this.end = card.openForm<ComposerWhat | null>({
      title: () => start.title(),
      parts: [this.head.root, this.body, this.foot.root],
      at: pin,
      moved: (place) => this.pinMoved(place),
      words: { key: edit ? `compose:${edit.id}` : "compose", fields: [this.title, this.words] },
      dismissed: null,
      // Reached by a finished send as well as by a dismissal, which passes null.
      done: (sent) => {
        this.isOpen = false;
        for (const form of this.mounted) form.close();
        this.head.close();
        this.foot.close();
        done(sent);
      },
    });
    this.draft = {
      ...{ title: this.title.value, words: this.words.value, at: pin },
      ...{ door, photos, preset, edit: edit?.subject ?? null },
    };
    this.head.root.className = "qm-compose-head";
    this.foot.root.className = "qm-compose-foot";
    // Last, since a kind's form is given the draft.
    this.mount(start);
  }

  private mount(kind: ComposerKind): void {
    this.kind = kind;
    // A former kind may have hidden the pin. This comes before the kind mounts, so that a pin
    // hidden during the mount stays hidden.
    this.card.showPin(true);
    this.problem = "";
    this.form = kind.mount(
      this.draft,
      () => this.refresh(),
      () => void this.send(),
    );
    this.mounted.push(this.form);
    this.body.replaceChildren(this.form.root);
    this.refresh();
  }

  /**
   * The two fields are never put on the page: they mirror the draft for the card, which compares
   * them with their first values. A form that changes `words` to "Calm bay" has to call `changed`,
   * or the card would not see those words and could not bring them back.
   */
  private refresh(): void {
    this.title.value = this.draft.title;
    this.words.value = this.draft.words;
    this.card.setTitle(() => this.kind.title());
    this.head.draw();
    this.foot.draw();
  }

  private pinMoved(at: ComposerDraft["at"]): void {
    // The draft gets the new spot before the form is told, because the form reads it there.
    this.draft.at = at;
    this.form?.pinMoved();
    this.refresh();
  }

  private choose(what: ComposerWhat): void {
    const kind = this.kinds.find((one) => one.what === what);
    // The kind stays fixed while something is being sent.
    if (kind && kind !== this.kind && !this.isSending) this.mount(kind);
  }

  private async send(): Promise<void> {
    const { kind } = this;
    // The disabled button is not enough of a guard, as a form can call this too through its `send`
    // callback.
    if (this.isSending || !kind.ready()) return;
    this.isSending = true;
    this.problem = "";
    this.refresh();
    try {
      const after = await kind.send(this.draft);
      // Who left the sheet meanwhile is doing something else.
      const isWaitedFor = this.isOpen;
      // `isOpen` had to be read before this, because `end` runs `done`, which sets it to false. If
      // the sheet was left during the wait, `end` does nothing: `open` has already answered false,
      // and `after` is not run.
      this.end(kind.what);
      if (isWaitedFor) after();
    } catch (error) {
      // Only a failure frees the button again; after a success the sheet is gone. An error without
      // a message, or a thrown value that is no Error, leaves the status line empty.
      this.isSending = false;
      this.problem = error instanceof Error ? error.message : "";
      this.refresh();
    }
  }

  private headTemplate(): unknown {
    const choices = this.kinds.map(({ what }) => ({ value: what, words: t(KIND_WORDS[what]) }));
    const lead = this.kind.lead();
    return html`
      ${
        choices.length > 1
          ? segments(t("posts.compose.whatLabel"), choices, this.kind.what, (what) => this.choose(what))
          : nothing
      }
      ${lead === "" ? nothing : html`<p class="qm-hint">${lead}</p>`}
    `;
  }

  private footTemplate(): unknown {
    return html`
      <p class="qm-status" role="status" data-error>${this.problem}</p>
      <div class="qm-actions">
        <button
          type="button"
          class="qm-button primary"
          ?disabled=${this.isSending || !this.kind.ready()}
          @click=${() => this.send()}
        >
          ${this.kind.sendLabel()}
        </button>
      </div>
    `;
  }
}
