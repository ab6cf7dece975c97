// A tapped notification opens its thread, whoever showed it.
import { isRecord } from "../../../src/json.ts";
import type { ServiceBridge } from "../../core/serviceBridge.ts";
import { nativeHost } from "../../platform/nativeHost.ts";

/**
 * Taps arrive from the native host, the desktop's service, the service worker or the page's own
 * address, and all end in openFrom, which passes a thread on to the current opener. Data without a
 * text as thread is ignored.
 */
type OpenThread = (thread: string) => void;

/**
 * Null also means that nothing listens yet.
 */
let opener: OpenThread | null = null;

function openFrom(data: unknown): void {
  if (isRecord(data) && typeof data.thread === "string") opener?.(data.thread);
}

/** The last opener counts. `service`: the desktop's. */
export function onMessageOpen(open: OpenThread, service?: ServiceBridge): void {
  const isFirst = opener === null;
  opener = open;
  // Later calls only swap the opener; listening again would open a thread twice for one tap.
  if (!isFirst) return;
  nativeHost?.on("messageOpen", openFrom).catch((error) => console.warn("taps on messages are not heard", error));
  service?.onEvent("message-open", openFrom);
  if ("serviceWorker" in navigator) {
    navigator.serviceWorker.addEventListener("message", ({ data }) => {
      if (isRecord(data) && data.type === "MESSAGE_OPEN") openFrom(data);
    });
  }
  openFromAddress();
}

/** A tap without any window opened this one. */
function openFromAddress(): void {
  const address = new URL(location.href);
  const thread = address.searchParams.get("thread");
  if (thread === null) return;
  // Taken out of the address so that a reload doesn't open the thread again.
  address.searchParams.delete("thread");
  history.replaceState(history.state, "", address);
  openFrom({ thread });
}
