/*
 * Runs a PushRegistration with a made device, an in-memory text store and a backend that records
 * what it hears. Tests steer it through shared variables: the account, the permission, whether the
 * backend is away, and a hook that runs while a call is being answered. That hook is how a
 * sign-out or another account gets in between the steps of a registration. The checks then look at
 * the recorded calls, the commands to the core and how often the address was ended.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import type { PushDevice } from "./pushDevice.ts";
import { PushRegistration } from "./pushRegistration.ts";

let account: string | null;
let permission: "granted" | "denied" | "default";
/**
 * Holds just what the backend heard: a call made while it is away throws before it is recorded.
 */
let calls: [name: string, args: object][];
let commands: unknown[];
let isAway: boolean;
let ended: number;
/** What happens while the backend answers. */
let meanwhile: () => Promise<void>;
let push: PushRegistration;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  account = "ann";
  permission = "default";
  calls = [];
  commands = [];
  isAway = false;
  ended = 0;
  meanwhile = async () => {};
  const device: PushDevice = {
    platform: "web",
    async permission(ask) {
      // Stands for a user who agrees when asked; without asking, the permission stays as it is.
      if (ask && permission === "default") permission = "granted";
      return permission;
    },
    address: async () => ({ endpoint: "https://push.example/1", p256dh: "k", auth: "a" }),
    onPushed() {},
    async end() {
      ended += 1;
    },
  };
  const texts = new Map<string, string>();
  push = new PushRegistration({
    device,
    account: () => account,
    async call(name, args): Promise<BackendAnswer> {
      if (isAway) throw new Error("away");
      calls.push([name, args]);
      // Runs after the call is recorded and before its answer, so the registration is still
      // waiting when the hook acts.
      await meanwhile();
      // One switch is false, one is null and the others are missing, which separates off from not
      // set.
      return { data: name === "push_prefs" ? { near_you: false, crew: null } : null, error: null, status: 200 };
    },
    command: (command) => commands.push(command),
    texts: {
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => void texts.set(key, text),
      removeItem: (key) => void texts.delete(key),
    },
  });
});

afterEach(() => {
  vi.restoreAllMocks();
});

test("turning pushes on asks, registers and stays until it is turned off", async () => {
  expect([await push.state(), await push.canAsk()]).toEqual(["off", true]);
  expect(await push.enable()).toBe("on");
  const [name, args] = calls[0] ?? [];
  expect(name).toBe("push_register");
  expect(args).toMatchObject({ p_platform: "web", p_endpoint: "https://push.example/1", p_p256dh: "k", p_auth: "a" });
  // The placeholder must reach the backend unfilled, since it puts the names in.
  expect(args).toHaveProperty("p_words.photo_tag_boat", "Tagged {boat} in a photo.");
  expect(await push.disable()).toBe("off");
  // The backend heard the sign-off, so the address itself need not be ended.
  expect([calls.at(-1)?.[0], ended]).toEqual(["push_unregister", 0]);
  expect(commands.at(-1)).toMatchObject({ type: "notify.prefs", device: false });
  calls = [];
  await push.refresh();
  // The permission is still granted, but the account is kept as turned off here, so refresh reads
  // the switches and does not register.
  expect(calls.map(([called]) => called)).toEqual(["push_prefs"]);
});

test("a sign-out that the backend does not hear ends the address itself", async () => {
  await push.enable();
  isAway = true;
  await push.unregister();
  expect(ended).toBe(1);
  // The registered mark was removed by the first call, so the second finds nothing to undo and
  // leaves the count at 1.
  await push.unregister();
  expect(ended).toBe(1);
});

test("a device that left for a deletion which failed is registered again", async () => {
  await push.enable();
  await push.unregister();
  expect(await push.state()).toBe("off");
  // Unregistering alone does not mark the device as turned off, so with the permission still
  // granted a refresh registers it again.
  await push.refresh();
  expect([await push.state(), calls.at(-1)?.[0]]).toEqual(["on", "push_register"]);
});

test("an account that left while the device was registered has no pushes here", async () => {
  const enabled = push.enable();
  // Waits until the registration has reached the backend, so that the switch falls between the
  // call and its answer.
  await vi.waitFor(() => expect(calls).toHaveLength(1));
  account = "ben";
  await enabled;
  expect(await push.state()).toBe("off");
});

test("a registration that is overtaken by a sign-out is taken back before the account goes, and ends the address", async () => {
  let left: Promise<unknown> | undefined;
  meanwhile = async () => {
    // The hook runs again for push_unregister; keeping the first promise stops it from starting a
    // second sign-out.
    left ??= push.unregister();
  };
  // The registration sees that a sign-out has begun, takes itself back and ends the address. The
  // sign-out, which waited for it, then finds no registered mark, so the backend hears just one
  // push_unregister.
  expect([await push.enable(), ended]).toEqual(["off", 1]);
  await left;
  expect(calls.map(([name]) => name)).toEqual(["push_register", "push_unregister"]);
});

test("a sign-out while the switches are read is not followed by a registration", async () => {
  permission = "granted";
  // The sign-out comes during push_prefs. Refresh compares its count of sign-outs from before and
  // after the read, and stops before registering.
  meanwhile = () => push.unregister();
  await push.refresh();
  expect(calls.map(([name]) => name)).toEqual(["push_prefs"]);
});

test("switches that cannot be read turn nothing on", async () => {
  isAway = true;
  expect(await push.readPrefs()).toMatchObject({ nearYou: true });
  // A failed read returns the defaults to the caller but sends the core nothing.
  expect(commands).toEqual([]);
  await push.enable();
  // The command carries no switches, since none were ever read; sending the defaults could turn
  // one on in the core.
  expect(commands).toEqual([{ type: "notify.prefs", device: true }]);
  isAway = false;
  await push.readPrefs();
  isAway = true;
  // The last good read still holds for the same account: near_you was false there, so it stays
  // off.
  expect(await push.readPrefs()).toMatchObject({ nearYou: false });
  account = "ben";
  // What was read for ann does not apply to ben, who gets the default of on.
  expect(push.prefs.nearYou).toBe(true);
});

test("only what the backend holds as false is off, and the core is told", async () => {
  // crew came as null and messages was missing, and both count as on.
  expect(await push.readPrefs()).toMatchObject({ nearYou: false, crew: true, messages: true });
  expect(commands.at(-1)).toMatchObject({ nearYou: false, device: true });
  // With no switch given, nothing is sent and the result is null.
  expect(await push.setPrefs({})).toBeNull();
  await push.setPrefs({ postsNearby: false });
  // Just the changed switch goes out, under the backend's column name: postsNearby becomes
  // posts_nearby.
  expect(calls.at(-1)).toEqual(["push_prefs_set", { p_prefs: { posts_nearby: false } }]);
});
