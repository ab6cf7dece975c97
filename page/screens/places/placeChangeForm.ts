// The form in which a place is changed: one's own, one that was not sent yet, or another's, as a suggestion.
import { html, nothing } from "lit-html";
import type { OutboxItem, OutboxState } from "../../../src/account/outboxItem.ts";
import { t } from "../../../src/i18n/index.ts";
import type { JsonRecord } from "../../../src/json.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { breaksTextRule } from "../../../src/places/textRule.ts";
import { outboxFailureWords } from "../../../src/social/refusalWords.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import type { Outbox } from "../../model/outbox/outbox.ts";
import type { DestinationCard } from "../compose/destinationCard.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";
import { type PlaceDraft, PlaceEditor } from "./placeEditor.ts";
import { type PlaceSending, sendNewPlace } from "./sendPlace.ts";

/**
 * The kind decides the way out: "unsent" sends the new place again, "edit" queues a change, and
 * "suggest" queues a proposal with a note.
 */
export type ChangeMode =
  | { readonly kind: "unsent"; readonly item: string; readonly state: OutboxState | null }
  /**
   * `rev`: null where the card could not be told it. `refused`: a change that came too late; the new one takes its place.
   */
  | { readonly kind: "edit"; readonly rev: number | null; readonly refused?: OutboxItem<"place_edit"> }
  | { readonly kind: "suggest" };

export interface ChangeHost extends PlaceSending {
  readonly outbox: PlaceSending["outbox"] & Pick<Outbox, "retry">;
  readonly form: DestinationCard;
  readonly showPlace: (id: string) => void;
  /** What was read of the place no longer holds. */
  readonly forget: (id: string) => void;
}

/** What the draft says anew. */
export function placeChanges(place: ShownPlace, draft: PlaceDraft): JsonRecord {
  // Name and description are compared trimmed, so a blank at the end is no change. A missing
  // description equals an empty one. Spreading `false` adds nothing, so an untouched draft gives
  // an empty object; a move gives both coordinates, even if one stayed the same.
  const name = draft.name.trim();
  const description = draft.description.trim();
  const isMoved = draft.lat !== place.lat || draft.lon !== place.lon;
  return {
    ...(draft.kind !== place.kind && { kind: draft.kind }),
    ...(name !== place.name && { name }),
    ...(isMoved && { lat: draft.lat, lon: draft.lon }),
    ...(description !== (place.description ?? "") && { description }),
  };
}

/**
 * For the changed fields alone, the values that the form started from. They go along when no
 * revision is known.
 */
const fieldsSeen = (place: ShownPlace, fields: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.keys(fields).map((name) => [name, place[name as keyof PlaceDraft]]));

function leadOf(mode: ChangeMode, { source, own }: ShownPlace): string {
  if (mode.kind === "suggest") return t(source === "sailor" ? "placeEdits.leadSailor" : "placeEdits.leadOurs");
  const isWaiting = mode.kind === "unsent" || own?.why === "check";
  return t(isWaiting ? "places.waiting.line" : "placeEdits.form.changeLead");
}

/**
 * The object is not handed out; the callbacks given to the form keep it alive.
 */
export function openPlaceChangeForm(host: ChangeHost, mode: ChangeMode, place: ShownPlace): void {
  new PlaceChange(host, mode, place);
}

/** Lives until its form closes. */
class PlaceChange {
  private readonly host: ChangeHost;
  private readonly mode: ChangeMode;
  private readonly place: ShownPlace;
  private readonly editor: PlaceEditor;
  /**
   * Made in every mode but placed in the form for a suggestion only. Elsewhere it stays out of the
   * page.
   */
  private readonly why = document.createElement("textarea");
  private readonly foot = new View(() => this.footTemplate());
  private readonly status = new StatusLine(() => this.foot.draw());
  /**
   * Ends the form with the id of the place to show next, or with null to show none.
   */
  private readonly end: (next: string | null) => void;
  /**
   * The outbox item of the new place. It changes after a failed try, so that the next one goes on
   * with the same item.
   */
  private item: string | null;
  private isDifferent = false;

  constructor(host: ChangeHost, mode: ChangeMode, place: ShownPlace) {
    this.host = host;
    this.mode = mode;
    this.place = place;
    this.item = mode.kind === "unsent" ? mode.item : null;
    const { name, kind, description, lat, lon } = place;
    this.editor = new PlaceEditor(
      { kind, name, words: description ?? "", at: { lat, lon } },
      { changed: () => this.changed() },
    );
    this.why.className = "qm-input";
    this.why.rows = 2;
    this.why.maxLength = PLACE_LIMITS.whyLength;
    this.why.addEventListener("input", () => this.changed());
    this.foot.root.className = "qm-compose-foot";
    const lead = new View(() => leadOf(mode, place), { root: document.createElement("p") });
    lead.root.className = "qm-hint";
    const isSuggestion = mode.kind === "suggest";
    const title = () =>
      isSuggestion
        ? t("placeEdits.suggestChange")
        : t("placeEdits.form.changeTitle", { name: name || t("placeEdits.thisPlace") });
    this.end = host.form.openForm<string | null>({
      title,
      parts: [lead.root, this.editor.root, isSuggestion ? this.why : null, this.foot.root],
      at: { lat, lon },
      // The editor takes the position first, as changed() redraws from it.
      moved: (at) => {
        this.editor.moveTo(at);
        this.changed();
      },
      words: {
        key: `place:${mode.kind}:${place.id}`,
        fields: [this.editor.nameField, this.editor.wordsField, this.why],
      },
      dismissed: null,
      // Runs however the form ends. Cancel passes the place's id and so leads back to its card,
      // while a dismissal passes null and shows nothing.
      done: (next) => {
        lead.close();
        this.editor.close();
        this.foot.close();
        if (next !== null) host.showPlace(next);
      },
    });
    // Stands last because it uses the editor, the status line and, through the match, `end`, which
    // must all be set by then.
    if (mode.kind === "unsent" && mode.state?.state === "failed") this.refused(mode.state);
  }

  private get problem(): string | null {
    return breaksTextRule(this.why.value) ? t("places.textRule") : null;
  }

  /**
   * An earlier failure speaks of words that have just been altered, so it is taken away.
   */
  private changed(): void {
    this.status.clear();
    this.editor.view.draw();
  }

  private refused(state: OutboxState): void {
    this.status.fail(t("places.notSentWhy", { why: outboxFailureWords(state, "place_add") }));
    // With a match, the failure line set above is cleared again and the question about the other
    // place stands instead. Without one the line stays.
    if (state.refusal === "may_exist") this.showMatch(state.match);
  }

  private showMatch(match: OutboxState["match"]): void {
    if (!match) return;
    this.status.clear();
    this.editor.showMatch({
      name: match.name,
      // It is the same place after all: the form ends and the existing one is shown.
      open: () => this.end(match.id),
      // The user's answer is itself the order to send, so no second press is needed.
      different: () => {
        this.isDifferent = true;
        void this.send();
      },
    });
  }

  private async send(): Promise<void> {
    const { draft, ready } = this.editor;
    // The disabled button does not cover everything, as the answer to a match calls send()
    // directly. `busy` is set before the first await, so a second call during sending returns
    // here.
    if (!draft || !ready || this.problem || this.status.busy) return;
    this.status.busy = true;
    this.status.clear();
    try {
      await (this.mode.kind === "unsent" ? this.sendNew(draft) : this.sendChange(draft));
    } catch (error) {
      const why = error instanceof Error ? error.message : "";
      this.status.fail(t("places.notSentWhy", { why }));
    } finally {
      this.status.busy = false;
      this.foot.draw();
    }
  }

  private async sendNew(draft: PlaceDraft): Promise<void> {
    // If she declines, the form stays open with all that was written.
    if (!(await askFirstContribution())) return;
    const { host, item, isDifferent } = this;
    const sent = await sendNewPlace(host, { draft, photos: [], item, isDifferent });
    // The answer held for the match just shown. A later try may meet another place and must ask
    // again.
    this.isDifferent = false;
    this.editor.showMatch(null);
    if (sent.isSent) {
      this.end(sent.id);
      return;
    }
    // Not sent, but it has an id now; passing it next time continues that item.
    this.item = sent.id;
    if (sent.match) this.showMatch(sent.match);
    else this.status.fail(t("places.notSentWhy", { why: sent.words }));
  }

  private async sendChange(draft: PlaceDraft): Promise<void> {
    const { host, mode, place } = this;
    const refused = mode.kind === "edit" ? mode.refused : undefined;
    // The new changes lie over the refused ones. Refused {kind, name "A"} with a draft that
    // renames to "B" gives {kind, name "B"}. For the same reason a refused change can be sent
    // again without touching the form.
    const p_fields = { ...refused?.args.p_fields, ...placeChanges(place, draft) };
    if (Object.keys(p_fields).length === 0) {
      this.status.fail(t("placeEdits.changeFirst"));
      return;
    }
    if (!(await askFirstContribution())) return;
    if (mode.kind === "edit") {
      // With the revision unknown, p_rev below is 0 and `seen` tells what the user had before her.
      // A refused change comes with rev 0 as a number, so it gets no `seen`.
      const seen = mode.rev === null && { seen: fieldsSeen(place, p_fields) };
      const args = { p_id: place.id, p_rev: mode.rev ?? 0, p_fields, ...seen };
      // The refused item is rewritten in place, so it does not remain beside its successor. If the
      // update does not succeed, perhaps because the item has left the outbox, the change is added
      // as a new one.
      const isReplaced = refused !== undefined && (await host.outbox.update("place_edit", refused.id, args));
      if (!isReplaced) await host.outbox.add("place_edit", args);
    } else await host.outbox.add("place_suggest", { p_place: place.id, p_fields, p_note: this.why.value.trim() });
    // Forgotten before the form ends, because ending shows the card, and the card begins with
    // whatever is still kept.
    host.forget(place.id);
    this.end(place.id);
  }

  private footTemplate(): unknown {
    const { mode, editor, problem, status, why } = this;
    // The textarea is made by hand and not by the template, so its words are set here at each
    // draw.
    why.placeholder = t("placeEdits.whyOptional");
    why.setAttribute("aria-label", t("placeEdits.why"));
    const isOff = !editor.ready || problem !== null || status.busy;
    return html`
      ${problem ? html`<p class="qm-status" role="status" data-error>${problem}</p>` : nothing} ${status.line()}
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${() => this.end(this.place.id)}>
          ${t("placeEdits.cancel")}
        </button>
        <button type="button" class="qm-button primary" ?disabled=${isOff} @click=${() => this.send()}>
          ${t(mode.kind === "suggest" ? "placeEdits.sendSuggest" : "placeEdits.save")}
        </button>
      </div>
    `;
  }
}
