// The built background service keeps an account's sign-in, against a backend whose tokens live for seconds.
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { builtScript } from "../made/builtScript.ts";
import { madeBackend } from "../made/madeBackend.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { RunningService, until } from "./runningService.ts";

test("it stays signed in when answers are lost and when it is killed, and hears the account's news all the time", async () => {
  const { backend, ann } = await madeBackend({ tokenLifeS: 6 });
  const { accounts, faults, realtime, origin } = backend;
  // Set before the service is started, because a process gets its environment at its start.
  // Replacing the leading "http" also turns "https" into "wss".
  process.env.QM_RELAY_URL = `${origin.replace("http", "ws")}/v1`;
  const [script, dir] = [await builtScript("service"), join(madeFolder(), "watch-core")];
  let service = new RunningService(script, dir);
  const first = accounts.signInWithLink(accounts.writeMail("sign-in", ann.email, "")?.token ?? "");
  // The 6000 ms match the backend's token life of 6 s; change both together, and the sleep further
  // down with them.
  const session = { accessToken: first.access_token, refreshToken: first.refresh_token, expiresAt: Date.now() + 6000 };
  service.command("crew.backend", { url: origin, anonKey: accounts.key });
  service.command("crew.session", { session });

  const token = () => service.state?.crew?.session?.refreshToken;
  // Remembers the token at the time of the call and waits for a different one. A missing token
  // does not count as renewed.
  const renewed = async (what: string) => {
    const before = token();
    await until(() => token() !== undefined && token() !== before, what, 20_000);
  };
  await until(() => token() === first.refresh_token, "the sign-in");
  await renewed("a new token");
  faults.set("auth/token", { kind: "lose" });
  await renewed("a new token after a lost answer");
  faults.set("auth/token", { kind: "stall" });
  // Half of a token's life later the next refresh is under way, and gets no answer.
  await sleep(4000);
  // Half of 6 s is 3 s, so after the 4 s of sleep the crash falls into the unanswered refresh. The
  // new process is sent no session and must find it in the same folder.
  await service.crash();
  service = new RunningService(script, dir);
  await until(() => token() !== undefined, "the sign-in after a start");
  await renewed("a new token after a start");

  const news = { v: 1, family: "records", stream: "marks", epoch: "e", cursor: 7 };
  // The condition itself sends the news, again at each look, since a message sent before the
  // service has joined would be missed. All copies are alike, so the first frame can be compared
  // whichever arrived.
  await until(() => {
    realtime.tell(`inbox-${ann.id}`, "delta", news);
    return service.state?.inbox?.frames.length !== undefined && service.state.inbox.frames.length > 0;
  }, "the account's news");
  expect(service.state?.inbox).toMatchObject({ account: ann.id, joined: true });
  expect(service.state?.inbox?.frames[0]).toEqual(news);
  await service.quit();
}, 120_000);
