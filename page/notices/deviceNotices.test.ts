/*
 * Runs DeviceNotices on a real PushRegistration that has no push device, so the state comes from
 * the page's permission and the account's own choice. Account and permission are plain variables
 * that the test changes between steps, and the functions passed in read them anew at each look.
 */
import { expect, test } from "vitest";
import { PushRegistration } from "../model/notices/pushRegistration.ts";
import { DeviceNotices } from "./deviceNotices.ts";
import type { NotifyQuestion } from "./notifyQuestion.ts";

test("where no pushes come the page's own permission counts, until the user turns notices off for this account", async () => {
  let account: string | null = null;
  let permission: NotificationPermission = "default";
  const texts = new Map<string, string>();
  const commands: unknown[] = [];
  const push = new PushRegistration({
    device: null,
    account: () => account,
    call: async () => ({ data: null, error: null, status: 200 }),
    command: (command) => commands.push(command),
    texts: {
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => void texts.set(key, text),
      removeItem: (key) => void texts.delete(key),
    },
  });
  const device = new DeviceNotices({
    push,
    question: { onChange: () => () => {}, check: async () => {} } as Partial<NotifyQuestion> as NotifyQuestion,
    // turn(true) asks here first because push.state() is "unsupported"; the grant is what makes
    // the next state "while-open".
    asker: () => async () => {
      permission = "granted";
    },
    permission: () => permission,
  });
  const stateAfter = async (act: () => unknown) => {
    await act();
    // The state is a snapshot, so a changed account or permission shows after a refresh and not
    // before.
    await device.refresh();
    return device.state;
  };
  expect(await stateAfter(() => {})).toBe("signed-out");
  account = "ann";
  expect(await stateAfter(() => {})).toBe("off");
  expect(await stateAfter(() => device.turn(true))).toBe("while-open");
  expect(await stateAfter(() => device.turn(false))).toBe("off");
  expect(commands.at(-1)).toMatchObject({ device: false });
  // Turning notices off was the first account's choice, while the granted permission is the
  // page's, so the second account starts as "while-open".
  account = "ben";
  expect(await stateAfter(() => {})).toBe("while-open");
  permission = "denied";
  expect(await stateAfter(() => {})).toBe("denied");
});
