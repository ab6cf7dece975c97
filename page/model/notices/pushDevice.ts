// This device as the backend's pushes reach it: its permission and its address.

import { b64url, fromB64url } from "../../../src/bytes.ts";
import { isRecord } from "../../../src/json.ts";
import { backendSettings } from "../../backend/buildSettings.ts";
import type { NativeHost } from "../../platform/nativeHost.ts";

export type PushPermission = "granted" | "denied" | "default";

/**
 * Web pushes need both keys to encrypt for the browser; the native address is a token in endpoint,
 * with both keys null.
 */
export interface PushAddress {
  readonly endpoint: string;
  readonly p256dh: string | null;
  readonly auth: string | null;
}

export interface PushDevice {
  readonly platform: "web" | "android";
  /** Asks the user only when told to, and when the answer is still open. */
  permission(ask: boolean): Promise<PushPermission>;
  address(): Promise<PushAddress | null>;
  onPushed(hear: () => void): void;
  /** The address is dead from then on. */
  end(): Promise<void>;
  openSettings?(): Promise<unknown>;
}

/**
 * The browser's ready promise does not settle while no worker is active, so waiting for it needs a
 * limit.
 */
const WORKER_READY_MS = 10_000;

/** Nothing where the browser takes no pushes, or the build has no key to send any with. */
export function webPushDevice(): PushDevice | null {
  const { pushKey } = backendSettings;
  // The three are tested separately because a browser may have service workers and still lack push
  // or notifications.
  const canPush = "serviceWorker" in navigator && "PushManager" in globalThis && "Notification" in globalThis;
  return canPush && pushKey !== "" ? new WebPushDevice(pushKey) : null;
}

class WebPushDevice implements PushDevice {
  readonly platform = "web";
  private readonly key: string;

  constructor(key: string) {
    this.key = key;
  }

  async permission(ask: boolean): Promise<PushPermission> {
    const { permission } = Notification;
    // A settled answer is returned without a prompt, even when asking was wanted.
    return ask && permission === "default" ? Notification.requestPermission() : permission;
  }

  async address(): Promise<PushAddress | null> {
    const worker = await workerReady();
    if (!worker) return null;
    // An existing subscription is used again, which keeps its endpoint; subscribe runs just when
    // there is none. The browser takes the key as bytes, so the text is decoded first.
    const subscription =
      (await worker.pushManager.getSubscription()) ??
      (await worker.pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: fromB64url(this.key) }));
    const keyText = (name: PushEncryptionKeyName) => {
      const key = subscription.getKey(name);
      return key && b64url(new Uint8Array(key));
    };
    const p256dh = keyText("p256dh");
    const auth = keyText("auth");
    // An address without both keys could not be encrypted for, so it counts as none.
    return p256dh && auth ? { endpoint: subscription.endpoint, p256dh, auth } : null;
  }

  onPushed(hear: () => void): void {
    navigator.serviceWorker.addEventListener("message", ({ data }) => {
      // Workers post other messages to the page too; just those of type "PUSHED" count.
      if (isRecord(data) && data.type === "PUSHED") hear();
    });
  }

  async end(): Promise<void> {
    // Without a ready worker or a subscription there is nothing to end, and the call resolves
    // quietly.
    const subscription = await (await workerReady())?.pushManager.getSubscription();
    await subscription?.unsubscribe();
  }
}

function workerReady(): Promise<ServiceWorkerRegistration | null> {
  // The timer is not cleared when the worker wins the race; its late null then has no effect.
  const tooLate = new Promise<null>((resolve) => setTimeout(() => resolve(null), WORKER_READY_MS));
  return Promise.race([navigator.serviceWorker.ready, tooLate]);
}

/**
 * Wraps the native host's calls in the same interface as the web device, so registration need not
 * tell the two apart.
 */
export function nativePushDevice(host: NativeHost): PushDevice {
  // An answer that is no record gives undefined, which the callers below treat as not allowed or
  // as no token.
  const field = async (method: string, name: string, args?: { readonly ask: boolean }) => {
    const answer = await host.call(method, args);
    return isRecord(answer) ? answer[name] : undefined;
  };
  return {
    platform: "android",
    async permission(ask) {
      if ((await field("push.allow", "allowed", { ask })) === true) return "granted";
      // The host says just whether pushes are allowed. A no without asking may still be open,
      // hence "default"; a no after asking is "denied".
      return ask ? "denied" : "default";
    },
    async address() {
      // A failed call becomes null, so it ends as no address instead of a rejection.
      const token = await field("push.token", "token").catch(() => null);
      return typeof token === "string" && token !== "" ? { endpoint: token, p256dh: null, auth: null } : null;
    },
    onPushed(hear) {
      host.on("pushed", hear).catch((error) => console.warn("push: pushes are not heard", error));
    },
    // The host's address belongs to the application; the backend drops it when it learns of the sign-out.
    end: async () => {},
    openSettings: () => host.call("push.settings"),
  };
}
