// A page's photos and the writes that they belong to, signed in at the stand-in backend, for tests of what it sends and keeps.
import { BackendClient, type SessionStorage } from "../../page/backend/backendClient.ts";
import type { AccountState } from "../../page/model/account/accountState.ts";
import { Outbox } from "../../page/model/outbox/outbox.ts";
import { OutboxStore } from "../../page/model/outbox/outboxStore.ts";
import { PhotoCache } from "../../page/model/photos/photoCache.ts";
import { PhotoStore } from "../../page/model/photos/photoStore.ts";
import type { BackendServer } from "../../standin/backend/server.ts";
import { madeKv } from "./madeKv.ts";

/**
 * Opens a page's outbox and photo store over a device that outlives it, against a backend that is
 * reached by real fetches. Writes, photos and cached pictures lie in the device, so opening a
 * second page with the same one finds what the first left, while the session lies in the page and
 * is signed in anew. The caches here are one map, whatever name is opened.
 */
export function madePhotoCaches() {
  const held = new Map<string, Blob>();
  const cache = {
    put: async (key: string, answer: Response) => void held.set(key, await answer.blob()),
    // Each match builds a new Response from the kept blob, because a body can be read only once.
    match: async (key: string) => (held.has(key) ? new Response(held.get(key)) : undefined),
    delete: async (key: string) => held.delete(key),
  };
  return { held, open: async () => cache as unknown as Cache, wipe: async () => held.clear() };
}

/** What outlives a page. */
export const madePhotoDevice = () => ({ writes: madeKv(), photos: madeKv(), caches: madePhotoCaches() });
export type MadePhotoDevice = ReturnType<typeof madePhotoDevice>;

export async function openPhotoPage(backend: BackendServer, device: MadePhotoDevice, email: string) {
  const texts = new Map<string, string>();
  const storage: SessionStorage = {
    getItem: (key) => texts.get(key) ?? null,
    setItem: (key, text) => void texts.set(key, text),
    removeItem: (key) => void texts.delete(key),
  };
  const settings = { url: backend.origin, key: backend.accounts.key };
  const client = new BackendClient(settings, storage, (_, url, options) => fetch(url, options));
  // Has to come before the account is made, as its snapshot takes the user once and does not
  // follow the client.
  await client.signIn(email, "correct horse");
  const exits: (() => unknown)[] = [];
  const hearers: ((state: AccountState) => void)[] = [];
  const account = {
    snapshot: { user: client.session?.user ?? null } as AccountState,
    subscribe: (hear: (state: AccountState) => void) => {
      hearers.push(hear);
      return () => {};
    },
    afterAccountExit: (exit: () => unknown) => void exits.push(exit),
  };
  let isOnline = true;
  const online = () => isOnline;
  // Runs the work straight away and takes no lock, so nothing keeps two pages on one device apart.
  const alone = <Answer>(run: () => Promise<Answer>) => run();
  const writes = new OutboxStore({ kv: device.writes, alone, channel: null });
  const outbox = new Outbox({ account, client, store: writes, online, alone });
  const { open, wipe } = device.caches;
  const photos = new PhotoStore({
    ...{ account, client, outbox, online, alone, kv: device.photos, channel: null },
    cache: new PhotoCache({ kv: device.photos, open, wipe }),
    fetch: (url, signal) => fetch(url, { signal }),
  });
  // The page is handed out only when the outbox is ready.
  await outbox.ready;
  const send = async () => {
    // Writes go first, so that a photo is sent after the write that it belongs to has had its
    // turn.
    await outbox.send();
    await photos.send();
  };
  return {
    ...{ account, client, outbox, photos, send },
    setOnline: (on: boolean) => {
      isOnline = on;
    },
    // Runs what was registered for an account's exit, all at once, and waits for it. The client's
    // session and the snapshot stay as they were.
    signOut: () => Promise.all(exits.map((exit) => exit())),
  };
}
