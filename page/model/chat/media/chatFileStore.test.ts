/*
 * Sends a film through one store and reads it back through another over the same made backend,
 * then checks which files a phone agrees to open. Each `open` builds a page with its own made
 * device, so what the reader gets has come from the backend and not from the sender's photos. The
 * mocks around upload and fetch record the size and the number of requests.
 */
import "../../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { INTERNET_REQUEST_MAX_BYTES, PAGE_HTTP_LIMITS } from "../../../../src/watch/host/net.ts";
import { madeBackend } from "../../../../test/made/madeBackend.ts";
import { madePhotoDevice, openPhotoPage } from "../../../../test/made/madePhotoPage.ts";
import { timeId } from "../../../run/timeId.ts";
import { ChatFileStore, canOpen, partCount } from "./chatFileStore.ts";

const { backend, ann } = await madeBackend();
/**
 * One `getRandomValues` call fills at most 65,536 bytes, so zeros make up the rest. 2,660,000
 * bytes in parts of 524,288 give 6 parts, the last of 38,560.
 */
const film = new File([crypto.getRandomValues(new Uint8Array(60_000)), new Uint8Array(2_600_000)], "film.mp4");
const ref = { uploader: ann.id, id: timeId(), ext: "mp4", size: film.size, parts: partCount(film.size) };

test("a film goes in pieces that a phone can send and take, and stays on the device of who has seen it", async () => {
  const open = async () => {
    const { client, photos } = await openPhotoPage(backend, madePhotoDevice(), ann.email);
    const upload = vi.fn(client.upload.bind(client));
    const asked = vi.fn((url: string, signal: AbortSignal) => fetch(url, { signal }));
    const signedUrls = client.signedUrls.bind(client);
    return { upload, asked, files: new ChatFileStore({ client: { upload, signedUrls }, fetch: asked, photos }) };
  };
  const sender = await open();
  const { signal } = new AbortController();
  for (let part = 0; part < ref.parts; part += 1) {
    expect(await sender.files.upload(ref, part, film, { signal })).toBeNull();
  }
  const sizes = sender.upload.mock.calls.map(([, , piece]) => piece.size);
  expect(Math.max(...sizes)).toBeLessThanOrEqual(INTERNET_REQUEST_MAX_BYTES);

  const reader = await open();
  const bytesOf = async (file: Blob | null) => Buffer.from((await file?.arrayBuffer()) ?? new ArrayBuffer(0));
  for (let time = 0; time < 2; time += 1) {
    expect((await bytesOf(await reader.files.read(ref))).equals(await bytesOf(film))).toBe(true);
  }
  // Two reads, yet one fetch for each part: the film is below the size limit for keeping, so the
  // second read is answered by the device.
  expect(reader.asked).toHaveBeenCalledTimes(ref.parts);
});

test("a phone opens what was sent in pieces that it can take", () => {
  const MIB = 1024 * 1024;
  const old = { size: 9 * MIB, parts: 2 };
  // At the limit itself a single part still opens. 9 MiB in 2 parts means 4.5 MiB at once, too
  // much for a phone; in 18 parts it is 0.5 MiB.
  const opened = [{ size: PAGE_HTTP_LIMITS.maxBytes }, { size: 5 * MIB }, old, { size: 9 * MIB, parts: 18 }];
  expect(opened.map((file) => canOpen({ ...ref, parts: 1, ...file }, true))).toEqual([true, false, false, true]);
  expect(canOpen({ ...ref, ...old }, false)).toBe(true);
});
