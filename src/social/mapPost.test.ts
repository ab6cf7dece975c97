/*
 * Checks how rows of the backend and entries waiting on this device become posts for the chart.
 * One complete row or set of arguments serves as the base, and the cases override a field or two
 * of it.
 */
import { describe, expect, it } from "vitest";
import { postFromOutbox, postFromRow } from "./mapPost.ts";

/**
 * `mine` and `seen` are both false, so that in the cases below only the set of opened ids or
 * `mine: true` can make the post seen.
 */
const ROW = {
  ...{ id: "a", kind: "warning", title: " Unlit buoys ", body: "", lon: -30, lat: 46.8, created_at: 5, expires_at: 9 },
  ...{ live: true, closed: false, photo: null, mine: false, seen: false, likes: 2, comments: 1, event_on: null },
  author: { id: "u", name: "Tom", photo: null },
};

describe("posts of the backend", () => {
  it("reads a post, and knows which ones this device has shown", () => {
    expect(postFromRow(ROW)).toMatchObject({ title: "Unlit buoys", body: null, seen: false, comments: 1 });
    expect(postFromRow(ROW, new Set(["a"]))?.seen).toBe(true);
    expect(postFromRow({ ...ROW, mine: true })?.seen).toBe(true);
    const event = postFromRow({ ...ROW, kind: "event", event_on: "2026-05-09" });
    expect(new Date(event?.eventAt ?? 0).toString()).toMatch(/May 09 2026 12:00/);
  });

  // "toString" is here because each object inherits that name: the kind has to be an own key of
  // `POST_KIND_WORDS`, which an `in` test would not ensure.
  it.each([[{ title: "  " }], [{ kind: "party" }], [{ kind: "toString" }], [{ lat: null }], [{ id: 4 }]])(
    "takes no row with %j",
    (wrong) => expect(postFromRow({ ...ROW, ...wrong })).toBeNull(),
  );
});

it("shows what waits on this device as the user's own", () => {
  const args = { p_kind: "event", p_lon: -30, p_lat: 46, p_title: "Race", p_body: "", p_event_on: "2026-05-09" };
  const waiting = { state: "waiting", message: "" } as const;
  expect(postFromOutbox("b", args, waiting)).toMatchObject({ id: "b", mine: true, live: true, pending: waiting });
  expect(postFromOutbox("b", { ...args, p_kind: "party" }, waiting)).toBeNull();
});
