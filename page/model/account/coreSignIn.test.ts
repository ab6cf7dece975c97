/*
 * Checks how CoreSignIn keeps the sign-in of the page and that of the core alike, judged by the
 * commands it sends and the session the client ends up with. MadeCore stands in for the core: it
 * records commands, tells a handed session back at once, and speaks for the core through `says`.
 * Each `join` makes a new core and a client with empty cookies, so a second one in a test plays a
 * later page, which can know of the first through localStorage.
 */
import "../../../test/made/pageGlobals.ts";
import { beforeEach, expect, it } from "vitest";
import type { Session } from "../../../src/watch/crew/account/session.ts";
import type { CrewView } from "../../../src/watch/crew/crewView.ts";
import type { PageCommand } from "../../../src/watch/pageCommand.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { accessToken } from "../../../standin/backend/accounts/tokens.ts";
import { madeCrewView } from "../../../test/made/madeCrewView.ts";
import { MadeCookies } from "../../../test/made/pageGlobals.ts";
import { QUIET_OUTPUT } from "../../../test/made/quietCore.ts";
import { BackendClient } from "../../backend/backendClient.ts";
import { CookieSessionStorage } from "../../backend/sessionCookies.ts";
import type { CoreHandle, CorePlace } from "../../core/coreHandle.ts";
import { CoreSignIn } from "./coreSignIn.ts";

const HOUR = 3_600_000;
/**
 * `count` tells renewals of one sign-in apart: 2 gives the refresh token "r2". The expiry is
 * rounded to whole seconds, so two calls made moments apart usually compare equal: 12_400 and
 * 12_499 both become 12_000.
 */
const session = (session_id: string, count = 1, leftMs = HOUR): Session => ({
  accessToken: accessToken({ sub: "ann", session_id, iat: 0, exp: 1, jti: `${count}` }, "secret"),
  refreshToken: `r${count}`,
  expiresAt: Math.round((Date.now() + leftMs) / 1000) * 1000,
});

/** Takes what it is handed, as the core does, and tells of it. */
class MadeCore {
  watchState: WatchState | undefined;
  readonly commands: PageCommand[] = [];
  private hear: (state: WatchState) => void = () => {};
  readonly where: CorePlace;

  constructor(where: CorePlace) {
    this.where = where;
  }

  onWatchState(hear: (state: WatchState) => void): () => void {
    this.hear = hear;
    return () => {};
  }

  onStanding(): void {}

  command(command: PageCommand): void {
    this.commands.push(command);
    // The answer comes while the command is still being sent, so CoreSignIn has to bear hearing a
    // state in the middle of its own call.
    if (command.type === "crew.session") this.says({ session: command.session });
  }

  says(crew: Partial<CrewView>): void {
    this.watchState = { ...QUIET_OUTPUT.state, crew: madeCrewView(crew) };
    this.hear(this.watchState);
  }
}

let core: MadeCore;
let client: BackendClient;
/** The backend answers nothing. */
const away = () => Promise.reject(new Error("away"));
const join = (where: CorePlace, held: Session | null) => {
  core = new MadeCore(where);
  client = new BackendClient({ url: "", key: "" }, new CookieSessionStorage({ jar: new MadeCookies() }), away);
  // Taken before `start`, as in a page that was signed in when it opened.
  if (held) client.takeSession(held);
  new CoreSignIn(core as unknown as CoreHandle, client).start();
};
const held = () => client.session?.refresh_token;
// What is kept under this key outlives a test, and the tests use the session id "s1" again and
// again.
beforeEach(() => localStorage.removeItem("quillomarn:ended-sign-ins"));

it("hands the page's sign-in to the core once, and then takes what the core makes of it", () => {
  join("service", session("s1"));
  core.says({});
  core.says({ session: session("s1"), reachable: true });
  expect(core.commands).toEqual([{ type: "crew.session", session: session("s1"), signedOut: false }]);
  // With five seconds left this one is not worth taking, so the page stays with r1. The next has
  // an hour left and is taken, and neither sends a command back.
  core.says({ session: session("s1", 2, 5000) });
  expect(held()).toBe("r1");
  core.says({ session: session("s1", 3) });
  expect([held(), client.storedSession()?.user.id, core.commands.length]).toEqual(["r3", "ann", 1]);
});

it("signs the page in as the core is, unless the user signed out here, also in an earlier page", async () => {
  join("service", null);
  core.says({ session: session("s1") });
  expect(held()).toBe("r1");
  await client.signOut();
  expect(core.commands).toEqual([{ type: "crew.session", session: null, signedOut: true }]);
  // The core still holds the sign-in that the user ended. The new page does not take it, and tells
  // the core of the sign-out again.
  join("service", null);
  core.says({ session: session("s1") });
  expect([held(), core.commands]).toMatchObject([undefined, [{ session: null, signedOut: true }]]);
});

it("signs the page out when the core's sign-in was refused", () => {
  join("service", session("s1"));
  // The refusal came from the core, so nothing is sent back to it.
  core.says({ sessionRefused: "s1" });
  expect([held(), core.commands]).toEqual([undefined, []]);
});

it("keeps the core of a browser's page up to date; a session that was lost is no sign-out", () => {
  join("page", session("s1"));
  // With a core in the page the client leads: the core's r0 is answered with the page's r1, and
  // each later change of the client follows.
  core.says({ session: session("s1", 0) });
  client.takeSession(session("s1", 2));
  client.dropSession();
  expect(core.commands).toMatchObject([
    { session: { refreshToken: "r1" } },
    { session: { refreshToken: "r2" } },
    { session: null, signedOut: false },
  ]);
});
