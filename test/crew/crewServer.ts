// What a simulated crew asks of the account server: whose seats there are, and which crews have ended.
import { isRecord, parseJson } from "../../src/json.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";

export class CrewServer {
  private readonly ends = new Set<unknown>();

  /** Answers like a host whose request came through. */
  answer({ id, url, body }: CoreRequest): CoreInput {
    const args = parseJson(`${body}`);
    const token = isRecord(args) ? args.p_token : undefined;
    const procedure = `${url}`.split("/rpc/")[1];
    if (procedure === "crew_device_seat") return fetched(id, "mine");
    if (procedure === "crew_ended") return fetched(id, this.ends.has(token));
    if (procedure !== "end_crew") return { kind: "fetched", id, ok: false, status: 404, body: "" };
    this.ends.add(token);
    return fetched(id, null);
  }
}

const fetched = (id: unknown, answer: unknown): CoreInput => ({
  ...{ kind: "fetched", id, ok: true, status: 200 },
  body: JSON.stringify(answer),
});
