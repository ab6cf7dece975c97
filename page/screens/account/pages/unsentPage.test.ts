/*
 * Runs one story through the page of unsent writes, using the real Outbox and UnsentWrites over a
 * made key-value store and a mocked backend call. The backend first refuses every call, so the
 * badge, the summary and the drawn rows can be checked with their reasons. Then it accepts, the
 * list is sent again, and the review that is left is dropped, which empties the page. Each step
 * needs the queue that the step before it left behind, so the order cannot be changed.
 */
import "../../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { madeKv } from "../../../../test/made/madeKv.ts";
import { said } from "../../../../test/made/said.ts";
import { BackendError } from "../../../backend/backendError.ts";
import { Outbox } from "../../../model/outbox/outbox.ts";
import { OutboxStore } from "../../../model/outbox/outboxStore.ts";
import { UnsentWrites } from "../../../model/social/unsentWrites.ts";
import { UnsentPage } from "./unsentPage.ts";

test("what nothing else shows is told with its reason, is sent again, and can be given up", async () => {
  const alone = <Answer>(run: () => Promise<Answer>) => run();
  const error = new BackendError("No", 400, "P0001", "gone", null);
  const rpc = vi.fn(async () => ({ data: null, error, status: 400 }));
  const outbox = new Outbox({
    account: { snapshot: { user: { id: "ann" } }, subscribe() {}, afterAccountExit() {} } as never,
    ...{ client: { rpc }, store: new OutboxStore({ kv: madeKv(), alone, channel: null }), online: () => true, alone },
  });
  const photos = { waitingFor: () => [], pendingLogEntries: [], onChange: () => () => {} };
  const unsent = new UnsentWrites({ outbox, photos, log: {}, posts: {} } as never);
  unsent.names.push((id) => ({ cove: "Otter Cove" })[id]);
  const { badge, isNeeded, summary, template } = new UnsentPage(unsent).menuPage;
  expect([isNeeded?.(), badge?.()]).toEqual([false, null]);

  // This write is queued as well, but the summary expected below has no words for it.
  await outbox.add("set_contributor_since", {});
  const list = await outbox.add("list_create", { p_name: "Summer" });
  await outbox.add("list_item_add", { p_list: list, p_place: "cove" });
  const review = { p_id: "r", p_rating: 4, p_body: "Quiet", p_visited: null, p_topics: [] };
  await outbox.add("review_put", { ...review, p_place: "gone" });
  // The badge counts refused writes only: the list and the review. The place for the list reads
  // "Not sent yet", so it is shown without being counted.
  await vi.waitFor(() => expect(badge?.()).toBe("2"));
  expect([isNeeded?.(), summary()]).toEqual([true, "New list · Place for a list · Your review"]);
  expect(said(template(""))).toMatch(
    /New list Summer Not sent: .* Place for a list Summer · Otter Cove Not sent yet.* Your review Quiet Not sent: /,
  );

  const [made] = unsent.all;
  rpc.mockResolvedValue({ data: null, error: null as never, status: 200 });
  await made?.sendAgain();
  // Only the list was sent again, yet its place leaves the summary too. The refused review stays
  // until somebody acts on it.
  await vi.waitFor(() => expect(summary()).toBe("Your review"));
  expect(await unsent.all[0]?.drop()).toBe(true);
  expect(isNeeded?.()).toBe(false);
});
