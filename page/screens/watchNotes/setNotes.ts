// What the user is told once an anchor is set: one line at a time, the gravest first.
import { html, nothing } from "lit-html";
import { t, type Worded, worded } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import "./watchNotes.css";

/** The gravest first. */
const SET_NOTES = [
  "tab",
  "screen",
  "unheard",
  "muted",
  "quiet",
  "sleeps",
  "lid",
  "restarts",
  "location",
  "notify",
  "size",
  "sound",
] as const;
export type SetNoteName = (typeof SET_NOTES)[number];

export interface SetNote {
  readonly words: Worded;
  readonly answer?: { readonly words: Worded; readonly run: () => void };
  /** The user does not want it; without this it is not told again for the same anchor. */
  readonly later?: () => void;
}

/** All that the user reads of it. */
const wordsOf = (note: SetNote | null | undefined): string =>
  note ? `${worded(note.words)} ${worded(note.answer?.words ?? "")}` : "";

export class SetNotes {
  private readonly changed: () => void;
  private readonly view = new View(() => this.line());
  readonly root = this.view.root;
  private readonly notes = new Map<SetNoteName, SetNote>();
  private readonly dismissed = new Set<SetNoteName>();
  private isAnchored = false;
  private alarmOn = false;
  private isDragging = false;

  /** `changed`: the page has to make room. */
  constructor(changed: () => void) {
    this.changed = changed;
    this.root.className = "qm-set-notes";
  }

  show(name: SetNoteName, note: SetNote | null): void {
    const told = this.notes.get(name);
    if (wordsOf(told) === wordsOf(note)) return;
    if (note) this.notes.set(name, note);
    else this.notes.delete(name);
    this.draw();
  }

  /**
   * While no alarm is set for the anchor, that alone is told: nothing here is as grave. Nobody whose boat drags is asked
   * anything.
   */
  setAnchored(isAnchored: boolean, alarmOn = isAnchored, isDragging = false): void {
    if (isAnchored === this.isAnchored && alarmOn === this.alarmOn && isDragging === this.isDragging) return;
    if (isAnchored !== this.isAnchored) this.dismissed.clear();
    this.isAnchored = isAnchored;
    this.alarmOn = alarmOn;
    this.isDragging = isDragging;
    this.draw();
  }

  /** The one that is told now. */
  get told(): SetNoteName | undefined {
    if (!this.isAnchored || !this.alarmOn) return undefined;
    return SET_NOTES.find((name) => {
      const note = this.notes.get(name);
      return note && !this.dismissed.has(name) && !(this.isDragging && note.answer);
    });
  }

  private draw(): void {
    this.view.drawNow();
    this.changed();
  }

  private line(): unknown {
    const name = this.told;
    const note = name && this.notes.get(name);
    if (!note) return nothing;
    const { words, answer, later } = note;
    const dismiss = () => {
      this.dismissed.add(name);
      this.draw();
      later?.();
    };
    return html`<div class="qm-sline" data-whole data-sev="warn" ?data-asks=${answer !== undefined} role="status">
      <span>${worded(words)}</span>
      <div class="qm-set-answers">
        <button type="button" class="qm-button" @click=${dismiss}>
          ${t(answer ? "anchorConsole.notNow" : "anchorConsole.noted")}
        </button>
        <button type="button" class="qm-button" ?hidden=${!answer} @click=${answer?.run}>${worded(answer?.words ?? "")}</button>
      </div>
    </div>`;
  }
}
