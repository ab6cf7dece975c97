// Who may read the boat's server: devices ask, and the skipper decides.
import { randomUUID } from "node:crypto";

export type Permission = "APPROVED" | "DENIED";

export interface AccessPolicy {
  /** Whether a token is needed at all. */
  readonly isOpen: boolean;
  /** How the skipper answers each request, and after what time. Without it requests wait for `decide`. */
  readonly answer?: { readonly permission: Permission; readonly afterMs: number };
}

interface AccessRequest {
  readonly href: string;
  readonly askedMs: number;
  permission: Permission | undefined;
  readonly token: string;
}

const REQUESTS = "/signalk/v1/requests/";
const REQUESTS_MAX = 100;

export class SignalKApprovals {
  private readonly policy: AccessPolicy;
  private readonly requests = new Map<string, AccessRequest>();

  constructor(policy: AccessPolicy) {
    this.policy = policy;
  }

  allows(token: string): boolean {
    if (this.policy.isOpen) return true;
    return [...this.requests.values()].some((request) => request.permission === "APPROVED" && request.token === token);
  }

  ask(): object {
    const href = REQUESTS + randomUUID();
    if (this.requests.size < REQUESTS_MAX) {
      this.requests.set(href, { href, askedMs: Date.now(), permission: undefined, token: randomUUID() });
    }
    return { state: "PENDING", requestId: href.slice(REQUESTS.length), href };
  }

  /** How a request stands, or nothing when there is none. */
  state(href: string): object | undefined {
    const request = this.requests.get(href);
    if (request === undefined) return undefined;
    const { answer } = this.policy;
    if (answer !== undefined && Date.now() - request.askedMs >= answer.afterMs)
      request.permission ??= answer.permission;
    const { permission, token } = request;
    if (permission === undefined) return { state: "PENDING", href };
    const accessRequest = { permission, ...(permission === "APPROVED" && { token }) };
    return { state: "COMPLETED", statusCode: 200, href, accessRequest };
  }

  /** Answers all requests that wait. */
  decide(permission: Permission): void {
    for (const request of this.requests.values()) request.permission ??= permission;
  }

  /** As a server that was set up anew: no token holds any more. */
  forget(): void {
    this.requests.clear();
  }
}
