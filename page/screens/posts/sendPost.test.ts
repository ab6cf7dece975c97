/*
 * Sends a post that mends a refused one through `sendPost`, against a fake sender that logs in
 * `did` what took effect. Each case sets the flags of `madeSender` and compares the whole log, so
 * order counts as well as content: the new post or photo must be kept before the old post is
 * discarded.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { type PostSender, sendPost } from "./sendPost.ts";

const args = { p_kind: "question", p_lon: -30, p_lat: 46, p_title: "Ice?", p_body: "", p_event_on: null } as const;
const mended = { args, photo: null, keptPhoto: "old photo", mends: "refused" };

/** `waits`: the photo was refused, and is on the device alone. */
function madeSender({ waits = false, isFull = false }): { readonly sender: PostSender; readonly did: unknown[][] } {
  const did: unknown[][] = [];
  // Stands in for both queues. It throws before it logs, so a full device leaves the log empty,
  // and a discard after a failed keep would show up.
  const keep = async (...what: unknown[]) => {
    if (isFull) throw new Error("Not kept");
    did.push(what);
    return "new";
  };
  const sender = {
    outbox: {
      add: (_: string, { p_photo_id }: { p_photo_id: string }) => keep("post", p_photo_id),
      outcome: () => null,
    },
    photos: {
      queue: (_: object, { f, t }: { f: string; t: string }) => keep("photo", f, t),
      photo: async (id: string, size: string) => `${id} ${size}`,
      // Any state but null makes `sendPost` fetch both sizes of the photo and queue them anew;
      // null makes it reuse the old id.
      state: () => (waits ? { state: "failed" } : null),
    },
    discard: async (id: string) => did.push(["discard", id]),
  };
  return { sender: sender as unknown as PostSender, did };
}

test.each([
  [
    "keeps the photo that the backend has",
    {},
    [
      ["post", "old photo"],
      ["discard", "refused"],
    ],
  ],
  [
    "takes its refused photo along",
    { waits: true },
    [
      ["photo", "old photo f", "old photo t"],
      ["discard", "refused"],
    ],
  ],
  ["stays as it was where the device can't keep the new one", { isFull: true }, []],
])("a refused post that is sent again %s", async (_, world, expected) => {
  const { sender, did } = madeSender(world);
  // With a full device the rejection is expected. It is swallowed so that the log can still be
  // compared.
  await sendPost(sender, mended).catch(() => undefined);
  expect(did).toEqual(expected);
});
