/*
 * Checks the way through the service worker, which show takes when the page itself can't construct
 * a notification.
 */
import { afterEach, expect, test, vi } from "vitest";
import { MessageNotifications } from "./messageNotifications.ts";

afterEach(() => vi.unstubAllGlobals());

test("on a phone a notification is heard also where an older one of its kind still shows", async () => {
  const showNotification = vi.fn();
  // Permission is granted but the constructor throws, which sends show into its catch branch.
  const phones = class {
    static readonly permission = "granted";
    constructor() {
      throw new TypeError("Illegal constructor");
    }
  };
  vi.stubGlobal("Notification", phones);
  vi.stubGlobal("navigator", { serviceWorker: { ready: Promise.resolve({ showNotification }) } });
  const notes = new MessageNotifications({ openThread: () => {}, receivesPushes: () => false });
  notes.show("anchor-watch", "Anchor raised", "Ann", "", false);
  notes.show("battery", "Battery low", "", "", true);
  // The worker's calls are chained on promises, so none has happened yet when show returns.
  await vi.waitFor(() => expect(showNotification).toHaveBeenCalledTimes(2));
  expect(showNotification.mock.calls.map(([, { tag, renotify }]) => [tag, renotify])).toEqual([
    ["anchor-watch", true],
    ["battery", false],
  ]);
});
