// Messages that the server pushed to this device, as notifications that lead to their thread.
import { isRecord } from "../../src/json.ts";

declare const self: ServiceWorkerGlobalScope;

const text = (value: unknown) => (typeof value === "string" ? value : "");

/** Every window of the page, also those that no worker serves yet. */
export const windows = () => self.clients.matchAll({ type: "window", includeUncontrolled: true });

/**
 * A message that is no JSON, is null or has no text under `key` ends here without a notification.
 */
export async function onPush(data: PushMessageData | null): Promise<void> {
  let message: unknown;
  try {
    message = data?.json();
  } catch {
    return;
  }
  if (!isRecord(message) || text(message.key) === "") return;
  const open = await windows();
  // Hidden windows are told too, but only a visible one makes the notification needless.
  for (const window of open) window.postMessage({ type: "PUSHED" });
  if (open.some(({ visibilityState }) => visibilityState === "visible")) return;
  const key = text(message.key);
  // With `key` as the tag, a later message of the same key takes the place of the shown one, and
  // `renotify` alerts again. Without a `thread`, `key` leads the click.
  const options: NotificationOptions & { renotify: boolean } = {
    body: text(message.body),
    tag: key,
    renotify: true,
    data: { thread: text(message.thread) || key },
  };
  await self.registration.showNotification(text(message.title), options);
}

export async function onNotificationClick(notification: Notification): Promise<void> {
  notification.close();
  // Empty where the notification carries no thread: a new window then opens at the plain root,
  // while an open one still gets the message.
  const thread = isRecord(notification.data) ? text(notification.data.thread) : "";
  const [first] = await windows();
  if (first === undefined) {
    await self.clients.openWindow(thread === "" ? "./" : `./?thread=${encodeURIComponent(thread)}`);
    return;
  }
  first.postMessage({ type: "MESSAGE_OPEN", thread });
  await first.focus();
}
