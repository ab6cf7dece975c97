// A new place for the chart, as one kind of what can be written.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { type PlaceKind, placeKindOf } from "../../../src/places/placeKinds.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import type { ComposerDoor, ComposerDraft, ComposerForm, ComposerKind } from "../compose/composerKind.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";
import type { PhotoPicker, PhotoPickerOptions } from "../compose/photoPicker.ts";
import { PlaceEditor } from "./placeEditor.ts";
import { type PlaceSending, sendNewPlace } from "./sendPlace.ts";

export interface PlaceComposerHost extends PlaceSending {
  readonly isSignedIn: () => boolean;
  readonly centre: () => LatLon;
  readonly showPlace: (id: string) => void;
  readonly pickPhotos: (options: PhotoPickerOptions) => PhotoPicker;
}

interface Mounted {
  readonly editor: PlaceEditor;
  readonly picker: PhotoPicker;
  readonly send: () => void;
}

export class PlaceComposer implements ComposerKind {
  /**
   * Tells this kind of composer apart from the others.
   */
  readonly what = "place";
  private readonly host: PlaceComposerHost;
  /**
   * The kind chosen for each draft, remembered here so that a form mounted again for the same
   * draft starts with it. The map is weak, so an entry doesn't keep its draft alive.
   */
  private readonly kinds = new WeakMap<ComposerDraft, PlaceKind>();
  /**
   * Null while no form is on show; then `ready` answers false and `send` throws.
   */
  private mounted: Mounted | null = null;
  /** Refused because a like place is there: it waits for the sailor's word. */
  private item: string | null = null;
  /**
   * Set when the sailor says that the match is another place, and passed on with the next try.
   */
  private isDifferent = false;

  constructor(host: PlaceComposerHost) {
    this.host = host;
  }

  isAvailable(): boolean {
    return this.host.isSignedIn();
  }

  /**
   * Each mount starts afresh with no refused item and no word given on a match, so neither can
   * leak from one draft into the next.
   */
  mount(draft: ComposerDraft, changed: () => void, send: () => void): ComposerForm {
    this.item = null;
    this.isDifferent = false;
    // Copies the form into the draft on every change. It uses `editor`, which is declared further
    // down, so it can't run before the editor has been made.
    const refresh = () => {
      if (editor.kind) this.kinds.set(draft, editor.kind);
      draft.title = editor.nameField.value;
      draft.words = editor.wordsField.value;
      editor.view.draw();
      changed();
    };
    const picker = this.host.pickPhotos({
      max: PLACE_LIMITS.photos,
      items: draft.photos,
      title: () => editor.nameField.value,
      // The picker's words are stored on the editor, which shows them as its problem until the
      // sailor types in a field.
      say: (words) => {
        editor.refused = words;
        refresh();
      },
      changed: refresh,
    });
    // A kind remembered for this draft wins over the preset one.
    const start = {
      kind: this.kinds.get(draft) ?? placeKindOf(draft.preset.kind),
      at: draft.at,
      name: draft.title,
      words: draft.words,
    };
    const editor = new PlaceEditor(start, { photos: picker.root, stays: true, changed: refresh });
    this.mounted = { editor, picker, send };
    return {
      root: editor.root,
      pinMoved: () => {
        if (draft.at) editor.moveTo(draft.at);
      },
      close: () => {
        editor.close();
        picker.close();
        // Another form may have been mounted before this one is closed. Only its own entry is
        // cleared, so that the newer form can still be sent.
        if (this.mounted?.editor === editor) this.mounted = null;
      },
    };
  }

  title(): string {
    return t("placeEdits.form.title");
  }

  lead(): string {
    return t("placeEdits.form.lead");
  }

  sendLabel(): string {
    return t("placeEdits.form.send");
  }

  /**
   * The draft is checked apart from `editor.ready`, because that one doesn't ask for a pin.
   */
  ready(): boolean {
    const { editor, picker } = this.mounted ?? {};
    return editor?.draft != null && editor.ready && !picker?.busy;
  }

  /**
   * For "tap" and "mark" no starting pin is given; through the other doors it starts at the
   * chart's centre.
   */
  pinStart(door: ComposerDoor): LatLon | null {
    return door === "tap" || door === "mark" ? null : this.host.centre();
  }

  /**
   * Resolves to what to do once the place is sent, which is to show it. Every other outcome is
   * thrown; the message is empty where there is nothing to add in words.
   */
  async send(): Promise<() => void> {
    const { editor, picker, send } = this.mounted ?? {};
    const draft = editor?.draft;
    if (!editor || !picker || !send || !draft || !this.ready()) throw new Error(editor?.problem ?? "");
    if (!(await askFirstContribution())) throw new Error("");
    // Both are read before the call, since they change after it: `item` names an earlier refused
    // try, if there was one. If sendNewPlace throws, the lines after it are skipped and the
    // sailor's word still counts for the next try.
    const { item, isDifferent, host } = this;
    const sent = await sendNewPlace(host, { draft, photos: picker.items, item, isDifferent });
    this.isDifferent = false;
    editor.showMatch(null);
    if (sent.isSent) return () => host.showPlace(sent.id);
    // Kept so that the next send refers to the same item.
    this.item = sent.id;
    const { match } = sent;
    if (!match) throw new Error(t("places.notSentWhy", { why: sent.words }));
    editor.showMatch({
      name: match.name,
      open: () => host.showPlace(match.id),
      different: () => {
        this.isDifferent = true;
        // Starts again through the callback given to `mount`, with the flag already set.
        send();
      },
    });
    // The match box explains what happened, so the error has no words, but it must be thrown
    // because nothing is on the chart yet.
    throw new Error("");
  }
}
