/*
 * Runs placeOwnActions against a host that has just an account, an outbox and an empty places
 * object, and compares the labels offered for a refused write. The actions are not run, so the
 * bare host is enough.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { type PlaceActionsHost, placeOwnActions } from "./placeActions.ts";

test.each([
  ["place_edit", "stale", {}, ["Change", "Withdraw"]],
  ["place_edit", "fields", {}, ["Send again", "Withdraw"]],
  // Of a place that waits for a check.
  ["place_remove", "not_available", { added: true }, ["Send again", "Drop"]],
])("a %s refused as '%s' offers what can help", (rpc, refusal, added, offered) => {
  // The item is found only under the row's own kind, which is how a refused withdrawal is told
  // from a refused edit.
  const outbox = { items: (kind: string) => (kind === rpc ? [{ id: "write", rpc, args: {} }] : []) };
  const host = { account: () => "ann", outbox, places: {} } as unknown as PlaceActionsHost;
  const own = { ...added, why: "failed", item: "write", state: { state: "failed", refusal } };
  const actions = placeOwnActions(host, { id: "cove", author_id: "ann", own } as never, null);
  expect(actions.map(({ label }) => label)).toEqual(offered);
});
