// Tags on photos, as the backend has them, and the photos on which a person or a boat is tagged.
import { t } from "../../../src/i18n/index.ts";
import { recordsOf } from "../../../src/json.ts";
import {
  type PhotoTag,
  parsePhotoTag,
  parseTaggedPhoto,
  type TaggedPhoto,
  tagRefusalText,
} from "../../../src/social/photoTag.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend, isNoList } from "../../backend/backendCall.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { blocksChanged } from "../account/blockedPeople.ts";
import { onOtherAccount } from "../account/otherAccount.ts";
import type { Outcome } from "../outcome.ts";

/** Who or what is tagged. */
export type TagTarget = { readonly person: string } | { readonly boat: string };

/**
 * Both arguments are sent, the one that does not apply as null.
 */
const argsOf = (target: TagTarget) => ({
  p_person: "person" in target ? target.person : null,
  p_boat: "boat" in target ? target.boat : null,
});
/**
 * Keys by content, so two equal targets share an entry, while a person and a boat with the same id
 * stay apart: {"p_person":"ben","p_boat":null} is not the key of boat "ben".
 */
const keyOf = (target: TagTarget): string => JSON.stringify(argsOf(target));

/**
 * Calls to the backend fill the maps, and listeners then draw from them. forget() replaces the
 * maps, so a read that began earlier can tell by identity that its answer is no longer wanted.
 */
export class PhotoTags {
  private readonly call: CallBackend;
  private readonly listeners = new Listeners<void>();
  /** Hear that the user has answered a tag. */
  readonly answered = new Listeners<void>();
  private tags = new Map<string, readonly PhotoTag[]>();
  private asked = new Set<string>();
  private photos = new Map<string, readonly TaggedPhoto[]>();

  constructor(call: CallBackend = callBackend) {
    this.call = call;
  }

  /** What is known now; null: nothing yet. The first question reads it. */
  of(photo: string): readonly PhotoTag[] | null {
    // read() marks the photo as asked before it first waits, so repeated drawings start one read.
    // A failure removes the mark without telling the listeners, so it does not itself cause a
    // redraw that asks again.
    if (!this.asked.has(photo)) void this.read(photo);
    return this.tags.get(photo) ?? null;
  }

  async read(photo: string): Promise<void> {
    const { tags, asked } = this;
    asked.add(photo);
    const { data, problem } = await this.call("photo_tags", { p_photo: photo });
    // forget() came in between: the answer belongs to what was dropped, and must not reach the new
    // maps.
    if (tags !== this.tags) return;
    // What was known stays, and the next question reads again.
    if (problem || isNoList(data)) asked.delete(photo);
    else {
      tags.set(
        photo,
        recordsOf(data).flatMap((row) => parsePhotoTag(row) ?? []),
      );
      this.listeners.tell();
    }
  }

  /** `name`: whom the refusal is about. */
  async add(photo: string, target: TagTarget, name: string): Promise<Outcome> {
    // The hint is worded with the name where it is a known refusal; otherwise the general words
    // for the problem are used.
    const { problem } = await this.call("photo_tag_add", { p_photo: photo, ...argsOf(target) });
    if (problem) return { ok: false, message: tagRefusalText(problem.hint ?? "", name) ?? problemWords(problem) };
    // Awaited so that of() can already show the new tag when the caller hears ok. If only this
    // read fails, the tag was still added and the outcome stays ok.
    await this.read(photo);
    return { ok: true };
  }

  async answer(tag: string, show: boolean): Promise<Outcome> {
    const outcome = await this.change("photo_tag_answer", { p_id: tag, p_show: show });
    // Told after change() has read the affected lists again, and not when the tag turned out to be
    // gone.
    if (outcome.ok) this.answered.tell();
    return outcome;
  }

  async remove(tag: string): Promise<Outcome> {
    return this.change("photo_tag_remove", { p_id: tag });
  }

  /** As last read, the newest first; null: never. */
  photosOf(target: TagTarget): readonly TaggedPhoto[] | null {
    // Unlike of(), this starts no read; readPhotosOf() has to be called first.
    return this.photos.get(keyOf(target)) ?? null;
  }

  async readPhotosOf(target: TagTarget): Promise<void> {
    const { photos } = this;
    const { data, problem } = await this.call("photos_of", argsOf(target));
    // On a failure the earlier list stays, and after forget() the answer is dropped.
    if (problem || isNoList(data) || photos !== this.photos) return;
    photos.set(
      keyOf(target),
      recordsOf(data).flatMap((row) => parseTaggedPhoto(row) ?? []),
    );
    this.listeners.tell();
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  forget(): void {
    // New maps instead of clearing the old ones: running reads compare them by identity, and a
    // cleared map would still look like theirs.
    this.tags = new Map();
    this.asked = new Set();
    this.photos = new Map();
    this.listeners.tell();
  }

  private async change(name: string, args: { readonly p_id: string; readonly p_show?: boolean }): Promise<Outcome> {
    const { problem } = await this.call(name, args);
    // A tag that is gone is no success, but what is held still shows it. The lists are therefore
    // read again before the message is returned.
    const isGone = problem?.hint === "gone";
    if (problem && !isGone) return { ok: false, message: problemWords(problem, t("boatPage.tags.answerFailed")) };
    // Looked up before the reads below, which would take a removed tag out of the map. Only tags
    // of photos that were read are found; for others nothing is read again.
    const tag = [...this.tags.values()].flat().find(({ id }) => id === args.p_id);
    if (tag) {
      const { boat, person, photo } = tag;
      const target = boat === null ? { person: person ?? "" } : { boat };
      // It stands on a profile from now on, or no longer.
      await Promise.all([
        photo === null ? undefined : this.read(photo),
        this.photos.has(keyOf(target)) ? this.readPhotosOf(target) : undefined,
      ]);
    }
    return isGone ? { ok: false, message: t("boatPage.tags.gone") } : { ok: true };
  }
}

export const photoTags = new PhotoTags();

// What was read for one account must not be shown to the next. Since the asked marks go too, the
// next of() reads afresh.
onOtherAccount(() => photoTags.forget());
// Blocking changes whose tags may be seen, so everything held is dropped here as well.
blocksChanged.add(() => photoTags.forget());
