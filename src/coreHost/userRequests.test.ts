/*
 * Runs each request through both translators, so that a request meant for one of them must also
 * yield nothing from the other.
 */
import { expect, test } from "vitest";
import type { CoreRequest } from "../watch/request.ts";
import { noteOf, noticeOf } from "./userRequests.ts";

test("notifications and notices among the requests", () => {
  const now = 100_000;
  // 3000 ms old, within the 4000 ms for which a notice is still spoken; the 4500 ms case below is
  // past it. A notice without a time counts as stale.
  const notice = { kind: "notice", tone: "hazard", m: now - 3000 } as const;
  // A notification without a thread takes its key as thread, and its missing texts become empty
  // ones; without a key there is no note.
  const cases: [request: CoreRequest, note: unknown, notice: unknown][] = [
    [{ kind: "notify", key: "k" }, { key: "k", title: "", body: "", thread: "k" }, undefined],
    [
      { kind: "notify", key: "k", title: "Ann", body: "Hello", thread: "t", quiet: true },
      { key: "k", title: "Ann", body: "Hello", thread: "t", quiet: true },
      undefined,
    ],
    [{ kind: "notify", title: "no key" }, undefined, undefined],
    [{ kind: "notify-clear", key: "k" }, { key: "k", clear: true }, undefined],
    [notice, undefined, { tone: "hazard" }],
    [{ ...notice, tone: "vessel", words: "Ship ahead" }, undefined, { tone: "vessel", words: "Ship ahead" }],
    [{ ...notice, m: now - 4500 }, undefined, undefined],
    [{ kind: "notice", tone: "hazard" }, undefined, undefined],
    [{ ...notice, tone: "other" }, undefined, undefined],
    [{ kind: "speak", key: "k" }, undefined, undefined],
  ];
  for (const [request, note, spoken] of cases) {
    expect([noteOf(request), noticeOf(request, now)], JSON.stringify(request)).toEqual([note, spoken]);
  }
});
