/*
 * Runs `ProfileEdits` with a real `AccountStore` and `BackendClient` against a made backend, and
 * checks what an edit leaves in the store, on the device and in the database. The cookie jar, `kv`
 * and the network switch are shared by the pages of one test, so a second `openPage` acts like the
 * same browser opened again. From a signed-in page the tests hinder the sending or change the edit
 * meanwhile, then compare which edits went, waited or were taken back.
 */
import "../../../test/made/pageGlobals.ts";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { setLang, worded } from "../../../src/i18n/index.ts";
import { type MadeBackend, madeBackend } from "../../../test/made/madeBackend.ts";
import { madeKv } from "../../../test/made/madeKv.ts";
import { MadeCookies } from "../../../test/made/pageGlobals.ts";
import { BackendClient } from "../../backend/backendClient.ts";
import { backendFetch } from "../../backend/backendFetch.ts";
import { CookieSessionStorage } from "../../backend/sessionCookies.ts";
import { aloneAs } from "../../run/oneTab.ts";
import { AccountStore } from "./accountStore.ts";
import { ProfileEdits } from "./profileEdits.ts";

let made: MadeBackend;
let jar: MadeCookies;
let isOnline: boolean;
let kv: ReturnType<typeof madeKv>;
/** What earlier versions left. */
const held = new Map<string, string>();
const texts = {
  getItem: (key: string) => held.get(key) ?? null,
  removeItem: (key: string) => void held.delete(key),
};

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  made = await madeBackend();
  jar = new MadeCookies();
  isOnline = true;
  kv = madeKv();
});

/**
 * Renews client, store and edits but not the jar or `kv`, so the sign-in and the kept edits reach
 * the next page through those. `isOnline` is read at each request: the switch also works on pages
 * that are already open.
 */
function openPage() {
  const { backend } = made;
  const client = new BackendClient(
    { url: backend.origin, key: backend.accounts.key },
    new CookieSessionStorage({ jar }),
    (keeper, url, options) =>
      isOnline ? backendFetch(keeper, null, url, options) : Promise.reject(new TypeError("Failed to fetch")),
  );
  const store = new AccountStore(client);
  // With 20 ms as the first wait, a retry falls within the test; the usual one is 5000.
  const device = { kv, texts, alone: aloneAs("edits"), online: () => isOnline };
  return { store, edits: new ProfileEdits({ account: store, client, ...device, retryMs: 20 }) };
}

const signedIn = async () => {
  const page = openPage();
  await page.store.signInWithEmail("ann@boats.example", "correct horse");
  await vi.waitFor(() => expect(page.store.snapshot.contacts).not.toBeNull());
  return page;
};

/**
 * Asks the database itself, since the store already shows an edit that the account does not have.
 */
const profileThere = () =>
  made.backend.db.get("SELECT display_name, bio FROM profiles WHERE id = :id", { id: made.ann.id });
const phone = { kind: "phone", value: "+14105550123", label: "" } as const;

test("an edit made without a network shows at once, outlives the page, and goes when there is one", async () => {
  const { edits, store } = await signedIn();
  isOnline = false;
  expect(await edits.edit({ profile: { display_name: "Ann B" } })).toMatchObject({ ok: true });
  expect([edits.waitsForField("display_name"), edits.waitsForField("bio")]).toEqual([true, false]);
  // The bio is merged into the kept edit, not put in place of it: both fields arrive below.
  await edits.edit({ profile: { bio: "Slow boats" }, contacts: { methods: [phone], emergency: null } });
  expect([edits.isWaiting, store.snapshot.profile?.display_name]).toEqual([true, "Ann B"]);
  expect(profileThere()).toMatchObject({ display_name: "Ann" });

  isOnline = true;
  const later = openPage();
  // The push reads the edit from `kv` under the account's id, and deletes it there once the
  // backend took it.
  await later.edits.push();
  expect(later.store.snapshot.profile?.display_name).toBe("Ann B");
  expect(profileThere()).toEqual({ display_name: "Ann B", bio: "Slow boats" });
  expect((await made.ann.select("account_contacts", { columns: ["methods"] })).body).toEqual([{ methods: [phone] }]);
  expect([later.edits.isWaiting, await kv.keys()]).toEqual([false, []]);
});

test("nothing is called saved that the device has not kept; what an earlier version kept goes too", async () => {
  const { edits } = await signedIn();
  isOnline = false;
  // A `put` that answers false clears `isKept`, so the edit still shows but `waitsFor` denies it.
  const put = vi.spyOn(kv, "put").mockResolvedValue(false);
  const { ok, message = "" } = await edits.edit({ profile: { bio: "Slow boats" } });
  expect([ok, worded(message), edits.waitsFor("profile")]).toEqual([false, "The device could not keep it.", false]);
  put.mockRestore();

  // While nothing is kept, the page's own copy is the base, so this writes the unsaved bio along
  // with the new name.
  await edits.edit({ profile: { display_name: "Ann C" }, contacts: { methods: [phone], emergency: null } });
  await edits.giveUp("contacts");
  expect([edits.waitsFor("contacts"), edits.waitsFor("profile")]).toEqual([false, true]);
  await edits.giveUp("profile");
  expect([edits.isWaiting, await kv.keys()]).toEqual([false, []]);

  isOnline = true;
  const edit = { profile: { display_name: "Ann B" } };
  // This older entry names its account within; it moves to `kv` first, and is removed here only
  // when that was kept.
  held.set("quillomarn:profile-edit", JSON.stringify({ account: made.ann.id, edit }));
  await openPage().edits.push();
  expect([profileThere(), held.size]).toEqual([{ display_name: "Ann B", bio: "" }, 0]);
});

test("a refused name is taken back with its reason; a backend in trouble loses no edit", async () => {
  const { edits, store } = await signedIn();
  const { ok, message = "" } = await edits.edit({ profile: { display_name: "www.boats.example" } });
  expect([ok, worded(message)]).toEqual([false, "A name cannot hold a web address."]);
  // Its line stands while another language is chosen.
  setLang("nl", { "account.profile.nameLink": "In een naam kan geen webadres staan." });
  onTestFinished(() => setLang("en"));
  expect(worded(message)).toBe("In een naam kan geen webadres staan.");
  // Told where it was typed, and nowhere else afterwards.
  expect([store.snapshot.profile?.display_name, await kv.keys(), edits.problem]).toEqual(["Ann", [], null]);

  const contacts = { methods: [phone], emergency: null };
  // Either fault has to count as passing: any other error would take the contacts back and stop
  // the waiting.
  for (const kind of ["nonsense", "refuse"] as const) {
    made.backend.faults.set("set_my_contacts", { kind });
    await edits.edit({ contacts });
    expect([edits.isWaiting, store.snapshot.contacts]).toEqual([true, contacts]);
  }
  // Nobody has to press anything, and no event tells that the backend is well again.
  await vi.waitFor(() => expect(edits.isWaiting).toBe(false), 5000);
  expect((await made.ann.select("account_contacts", { columns: ["methods"] })).body).toEqual([{ methods: [phone] }]);
});

test("an edit changed while it is sent goes right after, and another account never gets it", async () => {
  const { edits, store } = await signedIn();
  const first = edits.edit({ profile: { display_name: "Ann B" } });
  // The second edit is made before the first is done. After sending, the device's copy is emptied
  // only if it equals what was sent, so a differing "Ann C" stays and is sent next.
  await Promise.all([first, edits.edit({ profile: { display_name: "Ann C" } })]);
  expect(profileThere()).toMatchObject({ display_name: "Ann C" });

  isOnline = false;
  await edits.edit({ profile: { display_name: "Ann D" } });
  isOnline = true;
  const kept = await kv.entries();
  await store.signInWithEmail("ben@boats.example", "correct horse");
  await vi.waitFor(() => expect(store.snapshot.profile?.display_name).toBe("Ben"));
  await edits.push();
  // Ben's push reads only his own key. The length of 1 proves that Ann's entry was there to be
  // left alone.
  expect([await kv.entries(), kept.length]).toEqual([kept, 1]);
  expect(made.backend.db.all("SELECT display_name FROM profiles ORDER BY display_name")).toEqual([
    { display_name: "Ann C" },
    { display_name: "Ben" },
  ]);
});
