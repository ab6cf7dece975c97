// One sign-in for the page and its watch core: each gets the other's, whoever refreshes it.
import { type Session, sessionLineage } from "../../../src/watch/crew/account/session.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import type { BackendSession } from "../../backend/backendSession.ts";
import { endedSignIns } from "../../backend/endedSignIns.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { sessionHandOff } from "../../core/sessionHandOff.ts";

/** One that ends sooner is not taken over: the core is getting the next. */
const USELESS_MS = 10_000;

export class CoreSignIn {
  private readonly core: CoreHandle;
  private readonly client: BackendClient;
  /** What was decided upon last: the same facts are not looked at again. */
  private looked: readonly unknown[] | null = null;

  constructor(core: CoreHandle, client: BackendClient) {
    this.core = core;
    this.client = client;
  }

  start(): void {
    this.client.onSession(() => this.settle());
    this.core.onWatchState(() => this.settle());
    // A core that was started anew may have missed the last word.
    this.core.onStanding(({ state }) => {
      if (state === "running") this.looked = null;
    });
  }

  private settle(): void {
    const { core, client } = this;
    const crew = core.watchState?.crew;
    const page = sessionOf(client.session);
    const own = crew?.session ?? null;
    const refused = crew?.sessionRefused ?? null;
    const now = [crew !== undefined, page?.accessToken, own?.accessToken, refused];
    if (this.looked?.every((fact, i) => fact === now[i])) return;
    this.looked = now;
    const ended = endedSignIns();
    const coreRefreshes = core.where !== "page";
    const facts = { coreRefreshes, coreReady: crew !== undefined, page, core: own, refused, signedOut: ended };
    const answer = sessionHandOff(facts);
    if (answer === "drop-page") client.dropSession();
    else if (answer === "take-core" && own && own.expiresAt - Date.now() > USELESS_MS) client.takeSession(own);
    else if (answer === "hand-page") {
      // A session that was merely lost takes no device out of its crew.
      const signedOut = page === null && own !== null && ended.has(sessionLineage(own.accessToken));
      core.command({ type: "crew.session", session: page, signedOut });
    }
  }
}

const sessionOf = (session: BackendSession | null): Session | null =>
  session && {
    ...{ accessToken: session.access_token, refreshToken: session.refresh_token },
    expiresAt: session.expires_at * 1000,
  };
