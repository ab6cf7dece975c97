import "../../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import type { BackendAnswer } from "../../../backend/backendClient.ts";
import { ChatFileStore } from "./chatFileStore.ts";

const ref = { uploader: "ada", id: "photo", ext: "jpg", size: 400_000 };

test("a photo that the server takes no notice of is told as not sent while its sender still waits", async () => {
  vi.useFakeTimers();
  const upload = () => new Promise<BackendAnswer>(() => {});
  const store = new ChatFileStore({ client: { upload, signedUrls: vi.fn() }, fetch: vi.fn() });
  const ended = vi.fn();
  void store.upload([ref], [new File([new Uint8Array(ref.size)], "photo.jpg")]).then(ended);
  await vi.advanceTimersByTimeAsync(180_000);
  vi.useRealTimers();
  expect(ended).toHaveBeenCalledWith(expect.stringMatching(/^Not sent: /));
});

test("a photo that never comes can be asked for again", async () => {
  vi.useFakeTimers();
  const signedUrls = async (_: string, [path = ""]: readonly string[]) => ({
    urls: new Map([[path, path]]),
    error: null,
  });
  const store = new ChatFileStore({
    client: { upload: vi.fn(), signedUrls },
    fetch: () => new Promise<Response>(() => {}),
  });
  expect(store.open(ref)).toBe("loading");
  await vi.advanceTimersByTimeAsync(180_000);
  vi.useRealTimers();
  expect(store.open(ref)).toBe("failed");
});
