// An entry of the log, as one kind of what can be written: a new one, or changes of one.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { LogEntry, WrittenEntry } from "../../../src/social/logbookEntry.ts";
import { SOCIAL_LIMITS } from "../../../src/social/sharingRules.ts";
import type { Follow } from "../../elements/view.ts";
import type { LogWrites } from "../../model/social/logWrites.ts";
import type { ComposerDoor, ComposerDraft, ComposerForm, ComposerKind } from "../compose/composerKind.ts";
import type { DestinationCard } from "../compose/destinationCard.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";
import { PhotoPicker } from "../compose/photoPicker.ts";
import { type LogBoat, LogEditor } from "./logEditor.ts";

/**
 * What the log's composer asks of its surroundings. `boats` and `here` are functions, so they are
 * asked at the moment of need and not when the composer is built.
 */
export interface LogComposerHost {
  readonly writes: Pick<LogWrites, "post" | "edit">;
  readonly isSignedIn: () => boolean;
  /** Those in whose log the account can write; the one that this device is aboard comes first. */
  readonly boats: () => readonly LogBoat[];
  readonly followBoats: Follow;
  /** Where the boat is, else what the chart shows. */
  readonly here: () => LatLon;
  readonly form: Pick<DestinationCard, "showPin">;
  readonly showEntry: (id: string) => void;
}

/**
 * The form that stands open. `edited` is null for a new entry; the titles, labels and `send` tell
 * the two cases apart by it.
 */
interface Mounted {
  readonly editor: LogEditor;
  readonly picker: PhotoPicker;
  readonly edited: LogEntry | null;
}

/** What the other kinds don't know of a draft; it comes back when this one is chosen again. */
interface Choices {
  /**
   * Three answers: undefined while nobody chose, null for no boat, else the id of one.
   */
  readonly aboard: string | null | undefined;
  readonly isSpotOut: boolean;
}

/**
 * `mount` builds the photo picker and the editor around a draft, and every change in the editor is
 * copied back to that draft. The labels, `ready` and `send` then read from `mounted`, so without
 * an open form nothing is ready and `send` rejects.
 */
export class LogComposer implements ComposerKind {
  readonly what = "log";
  private readonly host: LogComposerHost;
  /**
   * Keyed by the draft object itself: the choices outlast a closed form and go when the draft
   * does.
   */
  private readonly choices = new WeakMap<ComposerDraft, Choices>();
  private mounted: Mounted | null = null;

  constructor(host: LogComposerHost) {
    this.host = host;
  }

  isAvailable(): boolean {
    return this.host.isSignedIn();
  }

  mount(draft: ComposerDraft, changed: () => void): ComposerForm {
    const edited = editedEntry(draft);
    const { host } = this;
    const boats = () => {
      const own = host.boats();
      // A new entry has no `edited`, so `vessel` falls back to null and the list stays as the host
      // gave it. With own boats a and b and an entry written aboard c, the list becomes a, b, c.
      const { vessel = null, boat = null } = edited ?? {};
      // Who has left the boat may still mend what was written aboard.
      if (vessel === null || own.some(({ id }) => id === vessel)) return own;
      return [...own, { id: vessel, name: boat ?? t("boatPage.boat") }];
    };
    // The way from the form to the draft. The position isn't copied here, as it goes the other
    // way: `pinMoved` takes it from the draft.
    const refresh = () => {
      draft.title = editor.titleField.value;
      draft.words = editor.wordsField.value;
      this.choices.set(draft, { aboard: editor.chosen, isSpotOut: editor.isSpotOut });
      host.form.showPin(!editor.isSpotOut);
      changed();
    };
    // The picker comes first because the editor takes its root. `title` and `say` name the editor
    // that is declared below, so they may run only once that exists; called while the picker is
    // being built, they would throw.
    const picker = new PhotoPicker({
      max: SOCIAL_LIMITS.logPhotos,
      items: draft.photos,
      kept: edited?.photos ?? [],
      title: () => editor.titleField.value,
      say: (words) => {
        editor.refused = words;
        editor.view.draw();
      },
      changed,
    });
    // Later spreads win: what was chosen earlier for this draft replaces the values of the edited
    // entry. Without such choices, a new entry starts with no boat chosen and its spot in, while
    // an edited one without a position starts with its spot out.
    const editor = new LogEditor({
      ...{ title: draft.title, words: draft.words, at: draft.at, photos: picker.root },
      ...{ boats, followBoats: host.followBoats },
      ...{ aboard: edited ? edited.vessel : undefined, isSpotOut: edited !== null && edited.at === null },
      ...this.choices.get(draft),
      changed: refresh,
    });
    this.mounted = { editor, picker, edited };
    // `refresh` runs only on a change, so the pin has to be set to the restored choice here.
    host.form.showPin(!editor.isSpotOut);
    return {
      root: editor.root,
      pinMoved: () => {
        editor.at = draft.at;
        editor.view.draw();
      },
      close: () => {
        editor.view.close();
        picker.close();
        // Only if this form is still the current one: closing an older form late must not unmount
        // the one that took its place.
        if (this.mounted?.editor === editor) this.mounted = null;
      },
    };
  }

  title(): string {
    return t(this.mounted?.edited ? "posts.compose.title.logEdit" : "posts.compose.title.log");
  }

  lead(): string {
    return t(this.mounted?.edited ? "posts.compose.logLasts" : "posts.compose.lead.log");
  }

  sendLabel(): string {
    return t(this.mounted?.edited ? "posts.compose.save" : "posts.compose.send.log");
  }

  /**
   * False without a form and while the picker is busy. After that a title, words or a single photo
   * is enough; blanks alone are not.
   */
  ready(): boolean {
    const { editor, picker } = this.mounted ?? {};
    return editor !== undefined && !picker?.busy && (editor.hasWords || (picker?.count ?? 0) > 0);
  }

  /**
   * Null for the doors "tap" and "mark"; for the others the pin starts at the host's `here`.
   */
  pinStart(door: ComposerDoor): LatLon | null {
    return door === "tap" || door === "mark" ? null : this.host.here();
  }

  /**
   * Answers what to do after sending: show the entry. It rejects when the form isn't ready or the
   * question before a first contribution is declined.
   */
  async send(): Promise<() => void> {
    const { mounted, host } = this;
    if (!mounted || !this.ready()) throw new Error("");
    const { editor, picker, edited } = mounted;
    // Gathered before the first wait, so it holds the fields as they were when sending began.
    // `editor.aboard` is the settled boat, not the raw choice: undefined has become the first
    // boat's id, or null if there is none.
    const written: WrittenEntry = {
      ...{ aboard: editor.aboard, title: editor.titleField.value, body: editor.wordsField.value },
      at: editor.isSpotOut ? null : editor.at,
    };
    if (edited) {
      // A change passes both the photos that were kept and the new ones; a new entry has only the
      // latter. No first-contribution question is asked on this path.
      await host.writes.edit(edited.id, written, picker.kept, picker.items);
      return () => host.showEntry(edited.id);
    }
    if (!(await askFirstContribution())) throw new Error("");
    const id = await host.writes.post(written, picker.items);
    return () => host.showEntry(id);
  }
}

/** This kind is the only one that opens with an entry to change. */
const editedEntry = ({ edit }: ComposerDraft): LogEntry | null => edit as LogEntry | null;
