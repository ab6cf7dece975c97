// The worker that makes photos ready for sending.
import { errorMessage } from "../../src/errorMessage.ts";
import type { PhotoAnswer, PhotoRequest } from "../../storage/photos/photoMessages.ts";
import { encodePhoto } from "./encodePhoto.ts";

/** One at a time: each takes the memory of its whole picture. */
let last: Promise<unknown> = Promise.resolve();

addEventListener("message", ({ data }: MessageEvent<PhotoRequest>) => {
  const { id, file, crop } = data;
  last = last.then(async () => {
    try {
      postMessage({ id, photo: await encodePhoto(file, crop) } satisfies PhotoAnswer);
    } catch (error) {
      postMessage({ id, error: errorMessage(error) } satisfies PhotoAnswer);
    }
  });
});
