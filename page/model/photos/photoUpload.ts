// Sends one photo step by step, and goes on where it stopped.
import { isFinalRefusal } from "../../../src/account/refusals.ts";
import { type LabelledOptions, labelledCall, notTaken } from "../../backend/backendCall.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import type { BackendError } from "../../backend/backendError.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import type { Outbox } from "../outbox/outbox.ts";
import type { PhotoSize, QueuedPhoto } from "./queuedPhoto.ts";
import type { UploadOutcome } from "./uploadQueue.ts";

export const PHOTO_BUCKET = "social";
export const photoPath = (id: string, size: PhotoSize): string => `${id}/${size}.jpg`;

export interface PhotoUploadParts {
  readonly client: Pick<BackendClient, "rpc" | "upload">;
  readonly outbox: Pick<Outbox, "add">;
  /** Keeps how far it came. */
  readonly save: (photo: QueuedPhoto) => Promise<unknown>;
  /** The photo that it replaces is deleted. */
  readonly replaced: (id: string) => void;
  /** Others of the same log entry still wait: the entry goes with the last one. */
  readonly isLastOfEntry: (photo: QueuedPhoto) => boolean;
  readonly signal: AbortSignal;
}

/** A slow connection is given the time that two megabytes take. */
const UPLOAD_MS = 150_000;

/**
 * Carries the backend's problem out of the steps, so that `sendPhoto` can tell an answer from an
 * abort or a failure on the device.
 */
class Stopped extends Error {
  readonly problem: BackendError;

  constructor(problem: BackendError) {
    super(problem.message);
    this.problem = problem;
  }
}

const isNotThere = (error: unknown): boolean => error instanceof Stopped && error.problem.hint === "not_uploaded";

/**
 * Does not throw for a failed step: each failure becomes an outcome by which the queue knows
 * whether to try again, drop the photo or show the refusal.
 */
export async function sendPhoto(photo: QueuedPhoto, parts: PhotoUploadParts): Promise<UploadOutcome> {
  try {
    await runSteps(photo, parts);
    return { kind: "done" };
  } catch (error) {
    if (!(error instanceof Stopped)) {
      console.warn("photo send:", error);
      return { kind: "retry" };
    }
    const { problem } = error;
    // Asked before the final refusals: `runSteps` has emptied `sent` by now, so another try
    // uploads the files again.
    if (isNotThere(error)) return { kind: "retry" };
    // What it belongs to was dropped or taken away.
    if (problem.hint === "gone") return { kind: "gone" };
    if (isFinalRefusal(problem)) return { kind: "refused", message: problemWords(problem) };
    return { kind: "retry" };
  }
}

/**
 * Each step is saved only after the backend took it. A page closed after the first file keeps
 * `begun` and `sent: ["f"]`, and the next run goes on with "t". One closed between answer and save
 * repeats that step, so the calls must bear repetition.
 */
async function runSteps(photo: QueuedPhoto, parts: PhotoUploadParts): Promise<void> {
  const { client, signal } = parts;
  const { id, target, replaces, order } = photo;
  let now = photo;
  const save = async (step: Partial<QueuedPhoto>) => {
    // Builds on `now`, not on `photo`: otherwise saving one step would undo those saved before it.
    now = { ...now, ...step };
    await parts.save(now);
  };
  const step = async (label: string, ask: (given: AbortSignal) => Promise<BackendAnswer>, more?: LabelledOptions) => {
    const { problem } = await labelledCall(label, ask, { signal, problemOf: notTaken, ...more });
    // Comes before the problem is looked at: an aborted call must not count as a refusal. `more`
    // is spread last above, so that the upload can replace `problemOf`.
    signal.throwIfAborted();
    if (problem) throw new Stopped(problem);
  };

  if (replaces !== null && !now.replaced) {
    await step("photo delete", (given) => client.rpc("photo_delete", { p_id: replaces }, given));
    await save({ replaced: true });
    parts.replaced(replaces);
  }
  if (!now.begun) {
    // For a kind other than "place" the spread of `false` adds nothing: those two arguments are
    // absent, while `p_vessel` and `p_mmsi` go as null.
    const args = {
      ...{ p_id: id, p_kind: target.kind },
      p_vessel: target.kind === "boat" ? target.vessel : null,
      p_mmsi: target.kind === "ais" ? target.mmsi : null,
      ...(target.kind === "place" && { p_place: target.place, p_review: target.review ?? null }),
    };
    await step("photo begin", (given) => client.rpc("photo_begin", args, given));
    await save({ begun: true });
  }
  for (const size of ["f", "t"] as const) {
    if (now.sent.includes(size)) continue;
    const upload = async (given: AbortSignal): Promise<BackendAnswer> => {
      const answer = await client.upload(PHOTO_BUCKET, photoPath(id, size), photo[size], given);
      // It arrived before the page was closed.
      return answer.status === 409 ? { ...answer, error: null } : answer;
    };
    await step("photo upload", upload, { deadlineMs: UPLOAD_MS, problemOf: () => null });
    await save({ sent: [...now.sent, size] });
  }
  // When the backend lacks a file, both count as unsent again, but `begun` stays. The error goes
  // on, so this run ends here and the next one starts at the uploads.
  await step("photo done", (given) => client.rpc("photo_done", { p_id: id }, given)).catch(async (error) => {
    // Somebody else answered the upload.
    if (isNotThere(error)) await save({ sent: [] });
    throw error;
  });
  // Neither this step nor "photo done" is marked as saved: if the order fails for a passing
  // reason, the next run asks for both again.
  if (order) {
    // A refused order is no reason to keep the photo back.
    await step("photo order", (given) => client.rpc("photo_order", { p_ids: order }, given)).catch((error) => {
      if (!(error instanceof Stopped) || !isFinalRefusal(error.problem)) throw error;
    });
  }
  // Stands last, so that no post or entry names a photo that the backend has not finished.
  await handOn(photo, parts);
}

/** What waited for the photo goes on its way. */
async function handOn(photo: QueuedPhoto, { outbox, isLastOfEntry }: PhotoUploadParts): Promise<void> {
  const { target } = photo;
  if (target.kind === "map_post") {
    const { id, args } = target.post;
    // The id was fixed when the photo was queued, so a repeated run hands on the write under the
    // same one.
    await outbox.add("map_post_add", { ...args, p_photo_id: photo.id }, id);
  }
  // Of three photos of an entry, the first two to finish still find others in the queue and stop
  // here; the third adds the entry with all three ids.
  if (target.kind !== "log" || !isLastOfEntry(photo)) return;
  const { id, args, photos, edit } = target.entry;
  const all = { ...args, p_photos: photos };
  // A new entry's id serves as the write's id too. A change has two: the entry's goes as `p_id`,
  // the write's own is `edit`.
  if (edit === undefined) await outbox.add("log_entry_add", all, id);
  else await outbox.add("log_entry_edit", { ...all, p_id: id }, edit);
}
