/*
 * Drives messages with a photo through whole made pages: one that ends midway, one that is refused
 * and one that is taken back. `openPage` puts a `FileMessages` over a key-value store, and handing
 * it the store of an earlier page acts as a restart. Sending runs in the background, so the tests
 * poll with `until` for what `state` reads and for calls of `give`. The backend is shared by all
 * tests, which is why its faults are cleared after each.
 */
import "../../../../test/made/pageGlobals.ts";
import { afterEach, expect, test, vi } from "vitest";
import { parseBody } from "../../../../src/watch/chat/chatBody.ts";
import { Refusal } from "../../../../standin/backend/refusal.ts";
import { madeBackend } from "../../../../test/made/madeBackend.ts";
import { madeKv } from "../../../../test/made/madeKv.ts";
import { madePhotoDevice, openPhotoPage } from "../../../../test/made/madePhotoPage.ts";
import { ChatFileStore, filePaths } from "./chatFileStore.ts";
import { FileMessages, type GiveMessage } from "./fileMessages.ts";
import { prepareAttachments } from "./prepareAttachments.ts";

const { backend, ann } = await madeBackend();
const THREAD = "c:boat";
/**
 * 1,200,000 bytes in parts of 524,288 make 3 parts, the number of uploads expected below.
 */
const photo = new File([new Uint8Array(1_200_000)], "sunset.gif");

afterEach(() => {
  vi.restoreAllMocks();
  backend.faults.clear();
});

/** A page as it starts, over what the device kept. */
async function openPage(kv = madeKv()) {
  // The device is new on each call, so only `kv` carries anything from one page to the next.
  const { account, client, photos, signOut } = await openPhotoPage(backend, madePhotoDevice(), ann.email);
  const upload = vi.fn(client.upload.bind(client));
  const signedUrls = client.signedUrls.bind(client);
  const messages = new FileMessages({
    ...{ account, kv, online: () => true, alone: (run) => run(), channel: null, prepare: prepareAttachments },
    files: new ChatFileStore({ client: { upload, signedUrls }, fetch: vi.fn(), photos }),
  });
  return { kv, messages, upload, signOut };
}

const given = () => vi.fn<GiveMessage>(async () => true);
/**
 * Undefined once nothing waits in the thread; a failed message shows its own words, so a test can
 * match the reason.
 */
const state = ({ messages }: Awaited<ReturnType<typeof openPage>>) => {
  const [message] = messages.waiting(THREAD);
  return message && (message.state === "failed" ? message.message : message.waiting ? "waits" : "goes");
};
const until = (check: () => void) => vi.waitFor(check, { timeout: 20_000 });

test("a photo whose page ended on the way goes with the next page, which sends no part again", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const first = await openPage();
  // A core that answers false turns the outcome into a retry: the message stays kept with all 3
  // parts counted as sent.
  const core = vi.fn<GiveMessage>(async () => false);
  first.messages.serve(core);
  expect(await first.messages.add(THREAD, "Look", [photo])).toBe(true);
  // All of it arrived, and no core was there to tell the others.
  await until(() => expect([core.mock.calls.length, state(first)]).toEqual([1, "waits"]));
  expect(first.upload).toHaveBeenCalledTimes(3);

  const second = await openPage(first.kv);
  const give = given();
  second.messages.serve(give);
  await until(() => expect([give.mock.calls.length, second.messages.waiting()]).toEqual([1, []]));
  // The kept `sent` is 3, so the loop over the parts skips them all and goes straight to `give`.
  expect(second.upload).not.toHaveBeenCalled();
  const [command] = give.mock.calls[0] ?? [];
  // The id and the body must be the same in both attempts, or the core could not tell that it is
  // one message.
  expect(command).toEqual(core.mock.calls[0]?.[0]);
  const { text, files } = parseBody(command?.body ?? "");
  expect([text, files]).toEqual(["Look", [expect.objectContaining({ size: photo.size, parts: 3 })]]);
  // The paths differ only in the part number, so sorting by path gives the order of `filePaths`. A
  // part stored twice or under another name would show here.
  const kept = backend.db.all<{ path: string }>("SELECT path FROM files WHERE bucket = 'chat' ORDER BY path");
  expect(kept.map(({ path }) => path)).toEqual(files.flatMap(filePaths));
  // Both entries, the message and its files, are gone after the handover.
  expect(await first.kv.keys()).toEqual([]);
});

test("a refused photo goes back to who sent it, and nothing of it stays", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const page = await openPage();
  const give = given();
  page.messages.serve(give);
  backend.faults.set("chat", { kind: "refuse", refusal: new Refusal(403, "42501", "No") });
  await page.messages.add(THREAD, "Look", [photo]);
  await until(() => expect(state(page)).toMatch(/^Not sent: /));
  // Sent again it goes, once nothing is against it.
  const [refused] = page.messages.waiting();
  if (refused) await page.messages.sendAgain(refused);
  await until(() => expect([give.mock.calls.length, state(page)]).toEqual([1, undefined]));

  give.mockClear();
  backend.faults.set("chat", { kind: "refuse", refusal: new Refusal(403, "42501", "No") });
  await page.messages.add(THREAD, "Look", [photo]);
  await until(() => expect(state(page)).toMatch(/^Not sent: /));
  const take = vi.fn(() => true);
  // `waiting` returns a new array, so dropping messages inside the loop does not disturb it.
  // `take` has to return true, or the message would stay.
  for (const message of page.messages.waiting()) await page.messages.takeBack(message, take);
  expect(take).toHaveBeenCalledWith([photo]);
  expect([page.messages.waiting(), await page.kv.keys(), give.mock.calls]).toEqual([[], [], []]);
});

test("what is taken back while it is on its way does not go, and a sign-out takes what still waits", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const page = await openPage();
  const give = given();
  page.messages.serve(give);
  let goOn = () => {};
  const takenBack = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Holds the first part until the message has been taken back. The inner call reaches the real
  // upload, because this implementation is used up by the first call.
  page.upload.mockImplementationOnce(async (...part) => {
    await takenBack;
    return page.upload(...part);
  });
  await page.messages.add(THREAD, "Look", [photo]);
  await until(() => expect(page.upload).toHaveBeenCalled());
  // The upload is still held here. Once `goOn` lets it finish, the sender finds its message gone
  // and stops before `give`.
  for (const message of page.messages.waiting()) await page.messages.takeBack(message, () => true);
  goOn();
  // The first one may still have a part on its way.
  backend.faults.set("chat", { kind: "lose", times: 9 });
  await page.messages.add(THREAD, "Look again", [photo]);
  await until(() => expect(state(page)).toBe("waits"));
  expect(give).not.toHaveBeenCalled();
  // The lost uploads kept the second message waiting, so there is something on the device for the
  // sign-out to remove.
  await page.signOut();
  expect(await page.kv.keys()).toEqual([]);
});
