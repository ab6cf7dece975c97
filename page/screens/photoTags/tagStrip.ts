// Who is in a photo, under it: the tags, the question to whom one is about, and what can be done with them.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { PhotoTag } from "../../../src/social/photoTag.ts";
import type { TagChoices } from "../../../src/social/tagChoices.ts";
import { icon } from "../../elements/icon.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { type Follow, followed } from "../../elements/view.ts";
import type { Outcome } from "../../model/outcome.ts";
import { photoTags } from "../../model/social/photoTags.ts";
import { pickTagTarget } from "./tagPicker.ts";
import "./photoTags.css";

/**
 * Without choices the strip offers no button for tagging, and without tookOff nobody is told of a
 * removal.
 */
export interface TagStripOptions {
  /** Of the user's own photos: whom they can tag. */
  readonly choices?: () => Promise<TagChoices>;
  /** The user took off a tag that was shown. */
  readonly tookOff?: (tag: PhotoTag) => void;
}

/** For one viewer of photos: what was said of a photo stands while it is open. */
export class TagStrip {
  private readonly options: TagStripOptions;
  /**
   * One line for each photo, by its id, so a message is still there when the user leafs away and
   * comes back.
   */
  private readonly lines = new Map<string, StatusLine>();
  /**
   * Does nothing until the strip is followed. The status lines call whatever stands here at that
   * moment.
   */
  private changed = () => {};
  /** The viewer may be closed, or show another photo. */
  private shown: string | null = null;
  /**
   * Keeps the redraw for the status lines as well as for changes of tags. The release also forgets
   * the photo shown, which stops a lookup still under way from opening the picker over another
   * screen.
   */
  private readonly follow: Follow = (changed) => {
    this.changed = changed;
    const release = photoTags.onChange(changed);
    return () => {
      release();
      this.shown = null;
    };
  };

  constructor(options: TagStripOptions = {}) {
    this.options = options;
  }

  /** To stand under that photo. */
  of(photo: string): unknown {
    return followed(this.follow, () => this.template(photo));
  }

  /**
   * Drawing has two effects that later steps rely on: it notes which photo is on view, and it
   * makes that photo's status line the first time.
   */
  private template(photo: string): unknown {
    const { choices } = this.options;
    this.shown = photo;
    // The arrow looks up the field at each call. Passing this.changed itself would tie the line to
    // the function that stood there when it was made.
    const status = this.lines.get(photo) ?? new StatusLine(() => this.changed());
    this.lines.set(photo, status);
    const tags = photoTags.of(photo) ?? [];
    // The user sees their own tags even while these wait; those of others only once they are
    // shown.
    const shown = tags.filter(({ mine, state }) => mine || state === "shown");
    // One question at a time: the next tag gets its turn when this one can no longer be answered.
    const asked = tags.find(({ canAnswer }) => canAnswer);
    // A shown tag that somebody else made and the user may remove. The user's own tags have a
    // cross on their chip instead.
    const about = tags.find(({ canRemove, mine, state }) => canRemove && !mine && state === "shown");
    // Answers and removals share the photo's one status line, so each replaces what the last one
    // said.
    const act = (run: () => Promise<Outcome>) =>
      void runAction(status, { failed: t("boatPage.tags.answerFailed") }, run);
    const tag = async () => {
      // Stays like this if the lookup fails or there is none; the picker then opens with empty
      // lists.
      let found: TagChoices = { people: [], boats: [] };
      // All that the page knows of people is looked up, with their faces: over a slow connection that takes a while.
      const words = { doing: t("social.following.reading"), failed: "" };
      await runAction(status, words, async () => {
        // The catch turns a failed lookup into the empty lists, so the action itself does not fail
        // and the steps after it still run.
        found = (await choices?.().catch(() => found)) ?? found;
        return undefined;
      });
      // The lookup may take long. By now the user may have leafed on, which put another id here,
      // or closed the viewer, which put null.
      if (this.shown === photo) await pickTagTarget(found, photo);
    };
    return html`<div class="qm-tags">
      ${shown.map((one) => chip(one, () => act(() => photoTags.remove(one.id))))}
      ${
        choices
          ? html`<button type="button" class="qm-button" ?disabled=${status.busy} @click=${tag}>
              ${t("boatPage.tags.tag")}
            </button>`
          : nothing
      }
      ${asked ? question(asked, (show) => act(() => answer(asked, show))) : nothing}
      ${
        about
          ? html`<button type="button" class="qm-link" @click=${() => act(() => this.takeOff(about))}>
              ${about.boat === null ? t("boatPage.tags.takeOffMine") : t("boatPage.tags.takeOffBoat", { boat: about.name })}
            </button>`
          : nothing
      }
      ${status.line()}
    </div>`;
  }

  /**
   * Unlike the cross on a chip, this confirms the removal in words and tells the owner of the
   * strip, who may drop the photo from its list. On failure neither happens, and the outcome goes
   * to the status line.
   */
  private async takeOff(tag: PhotoTag): Promise<Outcome> {
    const outcome = await photoTags.remove(tag.id);
    if (!outcome.ok) return outcome;
    this.options.tookOff?.(tag);
    const message = tag.boat === null ? t("boatPage.tags.offMine") : t("boatPage.tags.offBoat", { boat: tag.name });
    return { ok: true, message };
  }
}

/**
 * Adds words to a successful answer: one for "not shown", else one for the profile or for the
 * boat. A boat of null means that the tag is about a person.
 */
async function answer({ id, boat, name }: PhotoTag, show: boolean): Promise<Outcome> {
  const outcome = await photoTags.answer(id, show);
  if (!outcome.ok) return outcome;
  if (!show) return { ok: true, message: t("boatPage.tags.notShown") };
  const message = boat === null ? t("boatPage.tags.shownProfile") : t("boatPage.tags.shownBoat", { boat: name });
  return { ok: true, message };
}

function chip({ name, state, mine }: PhotoTag, remove: () => void): unknown {
  const words = t("boatPage.tags.takeOffName", { name });
  // Any state but "shown" counts as waiting.
  const isWaiting = state !== "shown";
  return html`<span class="qm-tag" ?data-waiting=${isWaiting}>
    ${name}${isWaiting ? ` · ${t("boatPage.tags.waiting")}` : ""}
    ${
      mine
        ? html`<button type="button" class="qm-button icon" title=${words} aria-label=${words} @click=${remove}>
            ${icon("cross")}
          </button>`
        : nothing
    }
  </span>`;
}

/**
 * Asks about a person or a boat, by whether the tag has a boat; its name is then the boat's. Both
 * buttons give their answer through the same function, false or true.
 */
function question({ boat, name, byName }: PhotoTag, answered: (show: boolean) => void): unknown {
  const who = byName?.trim() || t("social.news.aSailor");
  const [words, yes] =
    boat === null
      ? [t("boatPage.tags.askPerson", { who }), t("boatPage.tags.showProfile")]
      : [t("boatPage.tags.askBoat", { who, boat: name }), t("boatPage.tags.showBoat", { boat: name })];
  return html`<p>${words}</p>
    <button type="button" class="qm-button" @click=${() => answered(false)}>${t("boatPage.tags.dontShow")}</button>
    <button type="button" class="qm-button primary" @click=${() => answered(true)}>${yes}</button>`;
}
