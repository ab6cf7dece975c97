/*
 * Feeds `ProfileCards` two scripted answers and asks `isNone` after each step, since only a stored
 * null counts as nothing shown.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { madeKv } from "../../../test/made/madeKv.ts";
import { blocksChanged } from "./blockedPeople.ts";
import { ProfileCards, type ProfileCardsParts } from "./profileCards.ts";

test("somebody who shows the user nothing is told from one who is not read yet", async () => {
  const account = { snapshot: { user: { id: "ann" } }, subscribe() {}, afterAccountExit() {} };
  // The first is no card, so `read` fails and stores nothing; the second is stored as null.
  const answers: unknown[] = [["…"], null];
  const client = { rpc: async () => ({ data: answers.shift(), status: 200, error: null }) };
  const cards = new ProfileCards({ account, client, kv: madeKv() } as unknown as ProfileCardsParts);
  const known = [cards.isNone("ben")];
  for (let i = 0; i < 2; i += 1) {
    await cards.read("ben");
    known.push(cards.isNone("ben"));
  }
  // This empties the cards, so null turns back into unknown.
  blocksChanged.tell();
  known.push(cards.isNone("ben"));
  expect(known).toEqual([false, false, true, false]);
});
