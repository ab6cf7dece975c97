/*
 * Takes one problem report through a made backend with two accounts: the tables are used as a
 * device would, the commands as the team would. The steps build on each other, since the message
 * needs the stored report and the last reads expect both the message and the answer.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { madeBackend } from "../../../test/made/madeBackend.ts";

test("a report is stored once, and its sender alone reads it and what the team answered", async () => {
  const { backend, ann, ben } = await madeBackend();
  // The context of three million characters shows that a report may be large, as long as it stays
  // below the limit of 8 MiB.
  const report = {
    ...{ id: randomUUID(), user_id: ann.id, note: "It stops", context: "x".repeat(3_000_000), app_build: "1" },
    ...{ region_id: null, sent_at: new Date().toISOString(), process_log: [{ kind: "page-error" }] },
  };
  // Ben sends a row that names Ann as its owner.
  expect((await ben.insert("problem_reports", report)).body.code).toBe("42501");
  expect((await ann.insert("problem_reports", report)).status).toBe(200);
  expect((await ann.insert("problem_reports", report)).body.code).toBe("23505");
  expect((await ann.insert("problem_reports", { ...report, sent_at: "soon" })).body.code).toBe("22023");

  const message = {
    id: randomUUID(),
    report_id: report.id,
    author: "reporter",
    body: "Attachments",
    media: [{ parts: 2 }],
  };
  expect((await ben.insert("problem_report_messages", message)).body.code).toBe("23503");
  expect((await ann.insert("problem_report_messages", message)).status).toBe(200);
  // The list is read before the answer is given; 1 is the number that the database gave to the
  // first report.
  expect([backend.command("problems"), backend.command("answer 1 Fixed now")]).toEqual([
    "1  Ann: It stops",
    "Answered.",
  ]);
  expect(backend.command("answer 7 no")).toContain("Report 7 does not exist");
  const read = async (who: typeof ann) =>
    (await who.select("problem_report_messages", { columns: ["author", "body", "media"] })).body;
  expect(await read(ann)).toEqual([
    { author: "reporter", body: "Attachments", media: [{ parts: 2 }] },
    { author: "team", body: "Fixed now", media: null },
  ]);
  // Rows of others are left out without an error.
  expect(await read(ben)).toEqual([]);
});
