// What a simulated crew asks of the account server: whose seats there are, which crews have ended, who publishes a boat.
import { b64url, utf8 } from "../../src/bytes.ts";
import { isRecord, type JsonRecord, parseJson } from "../../src/json.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";

/** Nobody watches the boat, and nobody asks to join her crew. */
const PROJECTION = { at: 0, requests: [], owner: null, start: null, revision: 1, viewed_until: null };
/** It ends in 2097. */
const TICKET_HEAD = [1, 0, 0xef, 0xff, 0xff, 0xff];

export class CrewServer {
  private readonly ends = new Set<unknown>();
  /** Which device publishes each boat. */
  private readonly leases = new Map<unknown, unknown>();

  /** Answers like a host whose request came through. */
  answer({ id, url, body }: CoreRequest): CoreInput {
    const args = parseJson(`${body}`);
    const answer = this.call(`${url}`.split("/rpc/")[1], isRecord(args) ? args : {});
    if (answer === undefined) return { kind: "fetched", id, ok: false, status: 404, body: "" };
    return { kind: "fetched", id, ok: true, status: 200, body: JSON.stringify(answer) };
  }

  private call(procedure: string | undefined, args: JsonRecord): unknown {
    const { p_token: token, p_vessel: vessel, p_device: device, p_publish: place } = args;
    switch (procedure) {
      case "crew_device_seat":
        return "mine";
      case "crew_people":
        return null;
      case "crew_ended":
        return this.ends.has(token);
      case "end_crew":
        this.ends.add(token);
        return null;
      case "relay_ticket":
        return b64url(Uint8Array.from([...TICKET_HEAD, ...utf8(`${args.p_topic}`)]));
      case "boat_projection":
        return PROJECTION;
      case "boat_live_save":
        if (isRecord(place) && (place.takeover === true || !this.leases.has(vessel))) this.leases.set(vessel, device);
        return { status: "ok", held: isRecord(place) && this.leases.get(vessel) === device, projection: PROJECTION };
      case "release_boat_lease":
        if (this.leases.get(vessel) === device) this.leases.delete(vessel);
        return null;
      default:
        return undefined;
    }
  }
}
