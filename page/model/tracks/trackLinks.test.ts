import { expect, test, vi } from "vitest";
import { Listeners } from "../../../storage/listeners.ts";
import { callWithDeadline } from "../../backend/backendCall.ts";
import type { Outbox } from "../outbox/outbox.ts";
import { TrackLinks } from "./trackLinks.ts";

vi.mock("../../backend/backendCall.ts", () => ({ callWithDeadline: vi.fn() }));

const LINK = { id: "link", trip: "track", token: "abc", name: "Round the island" };

test("a link whose stop still waits is shown as open by a page that opens without a connection, to its own account", async () => {
  const kept = new Map<string, string>();
  const texts = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  };
  const heard = new Listeners<void>();
  let waiting: { readonly id: string; readonly args: { readonly p_id: string } }[] = [];
  const wait = (next: typeof waiting) => {
    waiting = next;
    heard.tell();
  };
  const outbox = {
    items: () => waiting,
    state: () => ({ state: "waiting" }),
    onChange: (hear: () => void) => heard.add(hear),
  };
  const opened = (account: string) => {
    const links = new TrackLinks(outbox as unknown as Outbox, texts, async () => true);
    links.setAccount(account);
    return links;
  };
  const shown = (links: TrackLinks) => links.links.map((link) => [link.id, links.state(link)]);

  vi.mocked(callWithDeadline).mockResolvedValueOnce({ data: [LINK], error: null } as never);
  const page = opened("me");
  await vi.waitFor(() => expect(shown(page)).toEqual([["link", "open"]]));
  // From here each read fails, so what a new page shows can only come from the kept texts.
  vi.mocked(callWithDeadline).mockResolvedValue({ data: null, error: new Error("offline") } as never);
  const stop = [{ id: "stop", args: { p_id: "link" } }];
  wait(stop);
  expect(shown(opened("me"))).toEqual([["link", "stopping"]]);
  // The kept list names its account, and another one starts empty.
  expect(shown(opened("other"))).toEqual([]);

  // A sign-in that ends takes the waiting writes out of sight, and sends none.
  wait([]);
  // The emptied outbox has just marked the link as stopped; changing the account clears that mark,
  // and the link shows again.
  page.setAccount(null);
  page.setAccount("me");
  wait(stop);
  expect(shown(page)).toEqual([["link", "stopping"]]);
  vi.mocked(callWithDeadline).mockResolvedValue({ data: [], error: null } as never);
  wait([]);
  // Checked without waiting: the link is hidden as soon as its stop leaves the outbox, before the
  // new list arrives.
  expect(shown(page)).toEqual([]);
  await vi.waitFor(() => expect(shown(opened("me"))).toEqual([]));
});
