// Puts a picture on a person or a boat: a new one, or another part of one that is there.
import { t } from "../../../src/i18n/index.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { cropDialog } from "../../elements/photos/cropDialog.ts";
import { PICTURES, pickFile } from "../../elements/pickFile.ts";
import { photoEncoder } from "../../model/photos/photoEncoder.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import type { PhotoTarget } from "../../model/photos/queuedPhoto.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";

/**
 * Takes a picture from the user's files or from the photo store, lets the user crop it, encodes
 * the result and queues it for the subject. Both entry points share the same steps and the same
 * convention: a string means that a photo was queued, and null means that nothing was. By the time
 * null comes back, any failure has already been told in a dialog, so callers needn't report it
 * again.
 */
export type PhotoSubject = Extract<PhotoTarget, { kind: "person" | "boat" | "ais" }>;

/** Answers the photo's id, or nothing when the user gave up or was told what went wrong. */
export async function addSubjectPhoto(
  subject: PhotoSubject,
  { title, lead = "" }: { readonly title: string; readonly lead?: string },
): Promise<string | null> {
  const picture = await pickFile(PICTURES);
  if (!picture) return null;
  // Empty lines drop out before joining: a person without a lead gets one sentence, a boat with a
  // lead gets all three.
  const lines = [lead, t("posts.photos.peopleLine"), subject.kind === "boat" ? t("posts.photos.boatLine") : ""];
  const question = { title, lead: lines.filter(Boolean).join(" "), yes: t("posts.photos.addYes") };
  const wrong = [t("posts.photos.cantOpenPicked"), t("posts.photos.pickAnother")] as const;
  const photo = await cropped(picture, subject, question, wrong);
  // The question about a first contribution comes after cropping, so whoever gives up earlier
  // isn't asked. It runs inside queue() so that its failure is told in the same way as one of the
  // store.
  return photo && queue(async () => ((await askFirstContribution()) ? photoStore.queue(subject, photo) : null));
}

/** `order`: the subject's photos, among which the new one takes the old one's place. */
export async function recropPhoto(subject: PhotoSubject, order: readonly string[], id: string): Promise<string | null> {
  const picture = await photoStore.photo(id, "f");
  // The lack of a stored picture gets words of its own about the connection, while a picture that
  // can't be cropped or encoded gets the pair in wrong.
  if (!picture) return say(t("posts.photos.cantOpenNow"), t("posts.photos.checkConnection"));
  const question = { title: t("posts.photos.cropTitle"), yes: t("posts.photos.save") };
  const wrong = [t("posts.photos.cantOpen"), t("posts.photos.unreadable")] as const;
  const photo = await cropped(picture, subject, question, wrong);
  return photo && queue(() => photoStore.queue(subject, photo, { replaces: id, order }));
}

async function cropped(
  picture: Blob,
  { kind }: PhotoSubject,
  question: { readonly title: string; readonly lead?: string; readonly yes: string },
  [title, lead]: readonly [string, string],
) {
  try {
    const crop = await cropDialog({ ...question, picture, isRound: kind === "person" });
    // Giving up in the crop dialog ends quietly, unlike the failures below.
    if (!crop) return null;
    const photo = await photoEncoder.encode(picture, crop);
    // Thrown only to reach the catch below: a result that doesn't fit is told in the same words as
    // a picture that can't be read. The message itself goes to the console alone.
    if (!photo.fits) throw new Error("too large");
    return photo;
  } catch (error) {
    console.warn("photo:", error);
    return say(title, lead);
  }
}

async function queue(run: () => Promise<string | null>): Promise<string | null> {
  try {
    // The await matters: returning the bare promise would let its rejection pass by this catch and
    // reach the caller.
    return await run();
  } catch (error) {
    return say(t("places.photoNotAdded"), error instanceof Error ? error.message : "");
  }
}

/**
 * Waits until the user has dismissed the message, then answers null, so that a caller can tell of
 * a failure and return in one statement.
 */
async function say(title: string, lead: string): Promise<null> {
  await confirmDialog({ title, lead, yes: t("boatPage.ok"), no: null });
  return null;
}
