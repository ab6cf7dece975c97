/*
 * Checks that drafts outlive the object that wrote them, stay with their account, and are gone
 * once deleted or forgotten.
 */
import { IDBFactory } from "fake-indexeddb";
import "../../../test/made/madeDatabases.ts";
import { expect, test } from "vitest";
import { openKvStore } from "../../../storage/database.ts";
import { ChatDrafts } from "./chatDrafts.ts";

test("a page that starts anew finds what was begun, and another account does not", async () => {
  const factory = new IDBFactory();
  // Each start has an empty memory over the same database, so what it finds was really stored.
  const start = () => new ChatDrafts(openKvStore("drafts", factory));
  const begun = { account: "ada", text: "Look", picks: [] };
  const first = start();
  for (const thread of ["c:v1", "c:v2"]) await first.keep(thread, begun);
  await first.keep("c:v2", null);
  const next = start();
  // The same thread is asked for by both accounts.
  const found = [await next.get("c:v1", "ada"), await next.get("c:v1", "ben"), await next.get("c:v2", "ada")];
  expect(found).toEqual([begun, undefined, undefined]);
  await start().forget();
  expect(await start().get("c:v1", "ada")).toBeUndefined();
});
