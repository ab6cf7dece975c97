/*
 * Plays the whole way of a problem report against a made backend: saved on a device, sent by
 * ReportDelivery, answered, and read back through readToldReports and mergedReports. A page is
 * opened over key-value stores that outlive it, so opening a second one over the same stores
 * stands for a restart or for another person on the same device. The backend is shared by all
 * tests, and faults set on it by table name make it refuse, stall or talk nonsense. The remaining
 * tests check the sorting of failures and the context text without a page.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Refusal } from "../../../standin/backend/refusal.ts";
import { AlarmLog, usePageAlarmLog } from "../../../storage/alarmLog/alarmLog.ts";
import { memoryRows } from "../../../storage/alarmLog/alarmLogRows.ts";
import { madeBackend } from "../../../test/made/madeBackend.ts";
import { madeKv } from "../../../test/made/madeKv.ts";
import { BackendClient } from "../../backend/backendClient.ts";
import { aloneAs } from "../../run/oneTab.ts";
import type { AccountState } from "../account/accountState.ts";
import { mergedReports, readToldReports, statusWords } from "./ownReports.ts";
import { endOf, type ProblemReport } from "./problemReport.ts";
import { reportContextText } from "./reportContext.ts";
import { ReportDelivery } from "./reportDelivery.ts";
import { readSentMedia } from "./reportMedia.ts";
import { type NewReport, type SavingParts, saveProblemReport } from "./reportSaving.ts";
import { ReportStore } from "./reportStore.ts";

/**
 * Made once for the file, so delivered reports stay in it from test to test; only the faults are
 * cleared.
 */
const { backend, ann, ben } = await madeBackend();

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Each attempt writes a row to the alarm log; here the rows go to memory, fresh for every test.
  usePageAlarmLog(new AlarmLog(undefined, memoryRows()));
});
afterEach(() => {
  vi.restoreAllMocks();
  backend.faults.clear();
});

/**
 * What survives the closing of a page: pass the same object to openPage again to come back to the
 * same device.
 */
const device = () => ({ reports: madeKv(), files: madeKv() });

/** A page of the application over what the device keeps. */
async function openPage(kept: ReturnType<typeof device>, person: typeof ann | null = ann) {
  // The session texts belong to one page only, so every page signs in anew or stays signed out.
  const texts = new Map<string, string>();
  const storage = {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
    removeItem: (key: string) => void texts.delete(key),
  };
  const settings = { url: backend.origin, key: backend.accounts.key };
  const client = new BackendClient(settings, storage, (_, url, options) => fetch(url, options));
  if (person) await client.signIn(person.email, "correct horse");
  const store = new ReportStore({ ...kept, channel: null });
  // Fixed when the page opens: a later change of the session would not show here.
  const account = { snapshot: { user: client.session?.user ?? null } as AccountState };
  const delivery = new ReportDelivery({ store, client, account, aloneWith: aloneAs });
  const parts: SavingParts = {
    ...{ store, delivery, account: () => person?.id ?? null },
    diagnostics: async () => null,
  };
  // Gives the report as it stands after its first attempt, not just after saving.
  const save = async (report: Partial<NewReport> & { readonly note?: string }): Promise<ProblemReport> => {
    const { note = "It stops", ...rest } = report;
    const draft = { note, context: "", appBuild: "7-a", regionId: null, sentAt: Date.now() };
    return (await saveProblemReport({ draft, ...rest }, parts)).delivery;
  };
  return { client, store, delivery, save };
}

/**
 * The size matters, not the content: it decides how many parts the file is sent in.
 */
const picture = (bytes: number) => new File([new Uint8Array(bytes).fill(7)], "deck.jpg", { type: "image/jpeg" });

test("a report arrives once with its files, also when its page was closed half way; the answer is told back", async () => {
  const kept = device();
  const first = await openPage(kept);
  // The second part of the file meets a dead line: the page then closes.
  const upload = vi.spyOn(first.client, "upload");
  // The method is taken from the prototype because first.client.upload is already the spy. One
  // part gets through, and every later call fails.
  upload.mockImplementationOnce(BackendClient.prototype.upload.bind(first.client));
  upload.mockRejectedValue(new Error("Failed to fetch"));
  const half = await first.save({ files: [picture(1_500_000)], context: async () => "Platform: web" });
  // The part that arrived was written down before the next one failed, so the next page need not
  // begin the file again.
  expect(half).toMatchObject({ state: "queued", context: "Platform: web", media: [{ partsUp: 1, uploaded: false }] });

  const next = await openPage(kept);
  // The report's row is already on the server from the first attempt. The second insert must count
  // as success, or the files would never follow.
  const sent = await next.delivery.send(half.id);
  expect(sent).toMatchObject({ state: "sent", attempts: [{ outcome: "waiting" }, { outcome: "sent" }] });
  // The files leave the device once the report is sent.
  expect(await kept.files.keys()).toEqual([]);
  // The pattern has no m flag, so the whole listing must be this one line. As the backend is
  // shared, no test that delivers a report may run before this one.
  expect(backend.command("problems")).toMatch(/^\d+ {2}Ann: It stops$/);
  const number = Number.parseInt(backend.command("problems") ?? "", 10);
  backend.command(`answer ${number} Update, please`);
  backend.command(`problem ${number} fixed 9-b`);

  const reply = await next.save({ note: "Thank you", replyTo: sent.id });
  expect(reply.state).toBe("sent");
  const [told] = await readToldReports(next.client);
  expect(told).toMatchObject({ id: sent.id, status: "fixed", fixedIn: "9-b" });
  // The files of a new report travel in a message of their own, which therefore opens the thread.
  expect(told?.messages.map(({ body, isOwn }) => [body, isOwn])).toEqual([
    ["Attachments", true],
    ["Update, please", false],
    ["Thank you", true],
  ]);
  const [media] = told?.messages[0]?.media ?? [];
  // The parts, sent from two different pages, come back as one file of the full size.
  expect(media && (await readSentMedia(next.client, media)).size).toBe(1_500_000);
  const saved = await next.store.list();
  // The reply is saved here too, but its id stands among the told messages, so it is no longer on
  // its way.
  expect(mergedReports(told ? [told] : [], saved, ann.id)).toMatchObject([{ id: sent.id, replies: [] }]);
  // Another account on the same device sees none of them.
  expect(mergedReports([], saved, ben.id)).toEqual([]);
  expect(statusWords({ told: told ?? null, saved: null }, true)).toContain("9-b");
});

test("a browser that asks whether it may keep the storage, and is not answered, holds no report up", async () => {
  // The promise never settles: saving that waited for it would hang until the test times out.
  vi.stubGlobal("navigator", { storage: { persist: () => new Promise(() => {}) } });
  expect((await (await openPage(device())).save({})).state).toBe("sent");
  // Restoring the mocks in afterEach does not bring back a stubbed global.
  vi.unstubAllGlobals();
});

test("a report waits for a sign-in, and for its own account", async () => {
  const kept = device();
  const { id, attempts } = await (await openPage(kept, null)).save({});
  expect(attempts).toMatchObject([{ outcome: "waiting", code: "NO_SESSION" }]);
  const report = await (await openPage(kept)).store.read(id);
  // The report was saved without an owner, and would become Ben's at his first attempt. Ann is
  // written in by hand so that his attempt meets a report of somebody else.
  if (report) await kept.reports.put(id, { ...report, userId: ann.id });
  const other = await (await openPage(kept, ben)).delivery.send(id);
  // The empty object stands for the earlier attempt without a session, whatever is in it.
  expect(other).toMatchObject({ state: "queued", attempts: [{}, { code: "ACCOUNT_CHANGED" }] });
  expect((await (await openPage(kept)).delivery.send(id)).state).toBe("sent");
});

test("what the server refuses stays on the device, and goes again only when asked; nonsense is no answer", async () => {
  const page = await openPage(device());
  backend.faults.set("problem_reports", { kind: "nonsense" });
  const unheard = await page.save({});
  // An answer that cannot be understood leaves the report queued, so a plain second send may try
  // it again.
  expect([unheard.state, (await page.delivery.send(unheard.id)).state]).toEqual(["queued", "sent"]);
  backend.faults.set("problem_reports", {
    kind: "refuse",
    refusal: new Refusal(422, "22023", "Not like this"),
  });
  const refused = await page.save({});
  expect(refused).toMatchObject({ state: "refused", message: "Not like this" });
  backend.faults.clear();
  // The fault is gone already, so only the kept state holds this one back; the next line shows
  // that force gets it through.
  expect((await page.delivery.send(refused.id)).state).toBe("refused");
  expect((await page.delivery.send(refused.id, true)).state).toBe("sent");
  // A file of a type that is not taken fails the saving itself, with the file's name in the error.
  await expect(page.save({ files: [new File(["x"], "a.svg", { type: "image/svg+xml" })] })).rejects.toThrow("a.svg");
});

// The rows also fix the order of the rules. Code 22023 alone would be refused, but with status 429
// the report waits. A 404 without code or words matches no rule, and what matches none waits.
test.each([
  [503, "", "", "waiting"],
  [429, "22023", "", "waiting"],
  [400, "42501", "", "waiting"],
  [400, "", "JWT expired", "waiting"],
  [413, "", "", "refused"],
  [400, "23514", "", "refused"],
  [400, "P0001", "note too long", "refused"],
  [400, "P0001", "busy", "waiting"],
  [404, "", "", "waiting"],
])("status %i, code %s, words %s: %s", (status, code, message, outcome) => {
  expect(endOf({ status, code, message }).outcome).toBe(outcome);
});

test("the context names what could not be read, and holds no key of an address", async () => {
  const facts = { about: "Test", platform: "web", centre: { lat: 38.70001, lng: 20.7, zoom: 12.34 }, regionId: null };
  // The part after the question mark must not reach the text.
  const message = "Failed to fetch https://a.example/p.jpg?token=abc";
  const text = await reportContextText(facts, Date.now(), {
    log: async () => [{ t: 0, kind: "note", source: "web", data: { long: "y".repeat(900) } }],
    // A diary that fails must cost the report only that one part.
    diary: async () => {
      throw new Error("disk gone");
    },
    errors: () => [{ t: 0, kind: "error", message }],
  });
  expect(text).toContain("Map centre: 38.7000, 20.7000 at zoom 12.3\nChart region under the centre: none");
  expect(text).toContain("error Failed to fetch https://a.example/p.jpg\n");
  expect(text).toContain("Crash diary not read in time or unavailable: disk gone");
  expect(text).not.toContain("abc");
  // The row with 900 letters is cut to 400 characters, and the ellipsis makes it 401.
  expect(Math.max(...text.split("\n").map((line) => line.length))).toBe(401);
});

test("a server that says nothing holds up neither the report nor those behind it", async () => {
  const page = await openPage(device());
  // The client's own time limit is cut to 50 ms, so that the stalled call ends soon.
  vi.spyOn(AbortSignal, "timeout").mockImplementation(() => timeUp(50));
  backend.faults.set("problem_reports", { kind: "stall" });
  const report = await page.save({});
  expect(report).toMatchObject({ state: "queued", attempts: [{ outcome: "waiting", httpStatus: 0 }] });
  // Brings the real time limit back before the second attempt.
  vi.restoreAllMocks();
  expect(await page.delivery.send(report.id)).toMatchObject({ state: "sent" });
});

/**
 * Ends as AbortSignal.timeout does, with a TimeoutError as the reason, so the code under test
 * cannot tell the difference.
 */
function timeUp(ms: number): AbortSignal {
  const ending = new AbortController();
  setTimeout(() => ending.abort(new DOMException("time is up", "TimeoutError")), ms);
  return ending.signal;
}
