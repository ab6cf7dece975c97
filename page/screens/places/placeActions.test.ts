import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { type PlaceActionsHost, placeOwnActions } from "./placeActions.ts";

test.each([
  ["stale", ["Change", "Withdraw"]],
  ["fields", ["Send again", "Withdraw"]],
])("a change refused as '%s' offers what can help", (refusal, offered) => {
  const outbox = { items: () => [{ id: "write", rpc: "place_edit", args: {} }] };
  const host = { account: () => "ann", outbox, places: {} } as unknown as PlaceActionsHost;
  const own = { why: "failed", item: "write", state: { state: "failed", refusal } };
  const actions = placeOwnActions(host, { id: "cove", author_id: "ann", own } as never, null);
  expect(actions.map(({ label }) => label)).toEqual(offered);
});
