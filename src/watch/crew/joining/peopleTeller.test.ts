/*
 * Takes one CrewPeopleTeller through a single long story: the clock, document, proof and server
 * state carry over from one expectation to the next, so their order matters. The step helper lets
 * time pass and lists the requests still waiting, while answered removes them and replies to the
 * first.
 */
import { expect, it } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { madeServer } from "../../../../test/made/madeServer.ts";
import { CrewPeopleTeller } from "./peopleTeller.ts";

it("tells of its crew's people once for each change and each key, at once also where the last try failed, and after a while again", () => {
  const c = new MadeStep();
  const { server } = madeServer(c.t);
  let isHeard = false;
  const teller = new CrewPeopleTeller("0a0a0a0a0a0a", { server }, () => ({
    boatHeardM: () => (isHeard ? c.m : null),
    keyToPass: () => null,
  }));
  let doc = wrote(madeCrewDoc("ann", "ben"), "ben", { account: "B" }, 10);
  const without = doc;
  let proof = "first";
  doc = written(doc, { t: "captain-settings", values: { vesselId: "v1" } }, 10, "ann");
  /** What is told now. */
  const step = (ms = 0, crew = doc) => {
    teller.step(c.pass(ms), crew, proof, null);
    return c.requests.map(({ body }) => JSON.parse(`${body}`)).map(({ p_proof, p_people }) => [p_proof, p_people]);
  };
  const answered = (ok: boolean, status = ok ? 200 : 500) => {
    const { id } = c.requests.splice(0)[0] ?? {};
    teller.step(c, doc, proof, { kind: "fetched", id, ok, status, body: "null" });
  };
  const people = (word: string, ...stays: readonly (readonly [from: number, until: number | null])[]) => [
    [proof, [{ account: "B", word, stays: stays.map(([from, until]) => ({ from, until })) }]],
  ];
  // The crew may have another key by now.
  expect(step()).toEqual([]);
  isHeard = true;
  // The older document names no vessel, so nothing goes out. The second step asks at 0 ms, and due
  // then gives the end of that call, 20 000 ms.
  expect([step(0, without), step(), teller.due()]).toEqual([[], people("aboard", [1, null]), 20_000]);
  answered(true);
  doc = wrote(doc, "ben", { label: "Phone" }, 11);
  // A label changes the document but not the people's JSON, so what was told still holds.
  expect([step(1000), teller.due()]).toEqual([[], null]);
  proof = "second";
  expect(step()).toEqual(people("aboard", [1, null]));
  answered(true);

  doc = written(doc, { t: "member", id: "ben", status: "removed" }, 12, "ann");
  server.online = false;
  expect([step(), teller.due()]).toEqual([[], null]);
  server.online = true;
  expect(step()).toEqual(people("off", [1, 12]));
  answered(false);
  expect([step(), teller.due()]).toEqual([[], c.m + 600_000]);
  // Changed news resets the wait of 600 000 ms, so the next step asks after only 1 000 ms.
  doc = written(doc, { t: "member", id: "ben", status: "active" }, 13, "ann");
  expect(step(1000)).toEqual(people("aboard", [1, 12], [13, null]));
  answered(false);
  expect([step(599_999), step(1)]).toEqual([[], people("aboard", [1, 12], [13, null])]);
  // Its page takes the seat just now.
  answered(false, 403);
  expect([step(29_999), step(1)]).toEqual([[], people("aboard", [1, 12], [13, null])]);
  doc = written(doc, { t: "member", id: "ben", status: "removed" }, 14, "ann");
  // A call is still open, so this step only stores the newer news. The failure that follows
  // belongs to older news and sets no wait: the next request leaves within that same step.
  step();
  answered(false);
  expect(step(1)).toEqual(people("off", [1, 12], [13, 14]));
});
