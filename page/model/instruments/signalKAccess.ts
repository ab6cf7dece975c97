// Asks a Signal K server for leave to read, and keeps each server's token.
import { asText, isRecord, parseJson, recordOf } from "../../../src/json.ts";
import { type DeviceTexts, deviceTexts } from "../../platform/deviceTexts.ts";
import { timeId } from "../../run/timeId.ts";
import { askServer, type ServerAnswer, serverUrl } from "./signalKServer.ts";

const KEY = "quillomarn:signalk";
const REQUESTS = "/signalk/v1/access/requests";
const ANSWER_MS = 10_000;
/** So many answers in a row that say nothing of the request: the server no longer knows it. */
const LOST_AFTER = 2;

/** Of one server: the path of a request that waits, or the token that it gave. */
interface ServerEntry {
  readonly href?: string;
  readonly token?: string;
}

function parseEntry(value: unknown): ServerEntry {
  const { href, token } = recordOf(value);
  if (typeof token === "string") return { token };
  return typeof href === "string" ? { href } : {};
}

export interface SignalKAccessOptions {
  readonly pollMs: number;
  /** What the server's skipper reads beside the request. */
  readonly client: () => string;
  readonly texts?: Pick<DeviceTexts, "getItem" | "setItem">;
}

export class SignalKAccess {
  private readonly options: SignalKAccessOptions;
  private readonly texts: Pick<DeviceTexts, "getItem" | "setItem">;
  private readonly servers: Map<string, ServerEntry>;
  private clientId: string;

  constructor(options: SignalKAccessOptions) {
    this.options = options;
    this.texts = options.texts ?? deviceTexts;
    const kept = parseJson(this.texts.getItem(KEY));
    const { clientId, servers } = recordOf(kept);
    this.clientId = asText(clientId) || timeId();
    this.servers = new Map(Object.entries(recordOf(servers)).map(([server, entry]) => [server, parseEntry(entry)]));
  }

  token(host: string, port: number): string | undefined {
    return this.servers.get(`${host}:${port}`)?.token;
  }

  forget(host: string, port: number): void {
    if (this.servers.delete(`${host}:${port}`)) this.keep();
  }

  /** Lasts until the server's skipper has decided, or until `isCurrent` says no. */
  async request(
    host: string,
    port: number,
    isCurrent: () => boolean,
    onWaiting: () => void,
  ): Promise<"approved" | "denied" | "stale"> {
    let lost = 0;
    while (isCurrent()) {
      const href = this.servers.get(`${host}:${port}`)?.href ?? (await this.ask(host, port));
      if (!isCurrent()) break;
      onWaiting();
      if (href !== undefined) {
        const answer = await askServer(serverUrl(host, port, href), ANSWER_MS);
        const decision = this.decisionIn(answer, host, port);
        if (decision) return decision;
        lost = answer.ok ? 0 : lost + 1;
        if (answer.status === 404 || lost >= LOST_AFTER) {
          this.forget(host, port);
          lost = 0;
        }
      }
      // Also before a new request: a server that loses each one is not flooded.
      await new Promise((resolve) => setTimeout(resolve, this.options.pollMs));
    }
    return "stale";
  }

  /** Answers where to hear of the decision, if the server says so. */
  private async ask(host: string, port: number): Promise<string | undefined> {
    const request = { clientId: this.clientId, description: this.options.client(), permissions: "readonly" };
    const { status, body } = await askServer(serverUrl(host, port, REQUESTS), ANSWER_MS, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify(request),
    });
    const { href, statusCode, message } = recordOf(body);
    if (status === 403 || statusCode === 403) throw new Error("Signal K does not take access requests");
    if (/already requested/.test(asText(message) ?? "")) {
      // The path of that request is lost here: whoever approves it would approve nobody.
      this.clientId = timeId();
      return undefined;
    }
    if (typeof href !== "string" || href === "") return undefined;
    const { pathname } = serverUrl(host, port, href);
    this.set(host, port, { href: pathname });
    return pathname;
  }

  private decisionIn({ body }: ServerAnswer, host: string, port: number): "approved" | "denied" | undefined {
    if (!isRecord(body) || body.state !== "COMPLETED") return undefined;
    const { permission, token } = recordOf(body.accessRequest);
    if (body.statusCode === 200 && permission === "APPROVED" && typeof token === "string" && token !== "") {
      this.set(host, port, { token });
      return "approved";
    }
    this.forget(host, port);
    if (body.statusCode === 200 && permission === "DENIED") return "denied";
    throw new Error("Signal K refused the access request");
  }

  private set(host: string, port: number, entry: ServerEntry): void {
    this.servers.set(`${host}:${port}`, entry);
    this.keep();
  }

  private keep(): void {
    const { clientId, servers } = this;
    this.texts.setItem(KEY, JSON.stringify({ clientId, servers: Object.fromEntries(servers) }));
  }
}
