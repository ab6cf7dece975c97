// Notifications of messages, as the watch core asks for them.
import { type NoteMessage, noteOf } from "../../../src/coreHost/userRequests.ts";
import type { Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";

export interface MessageNotificationsOptions {
  readonly openThread: (thread: string) => void;
  /** The backend pushes to this device already. */
  readonly receivesPushes: () => boolean;
}

const canNotify = (): boolean => "Notification" in globalThis;

export class MessageNotifications {
  private readonly options: MessageNotificationsOptions;
  private readonly shown = new Map<string, Notification>();
  /** Calls of the service worker go one after the other, or a late one would bring back what was cleared. */
  private worker: Promise<unknown> = Promise.resolve();

  constructor(options: MessageNotificationsOptions) {
    this.options = options;
  }

  /** Beside the desktop's service the main process shows them, also while there is no page. */
  follow(core: CoreHandle): Release {
    if (core.where === "service") return () => {};
    return core.onHost(({ requests }) => {
      for (const request of requests) {
        const note = noteOf(request);
        if (note) this.take(note, "pushed" in request && request.pushed === true);
      }
    });
  }

  show(key: string, title: string, body: string, thread: string, quiet: boolean): void {
    if (!canNotify() || Notification.permission !== "granted") return;
    this.clear(key, false);
    // One that is replaced while it still shows would make no sound otherwise.
    const options = { body, tag: key, renotify: !quiet, silent: quiet, data: { thread } };
    try {
      const note = new Notification(title, options);
      this.shown.set(key, note);
      note.onclick = () => {
        window.focus();
        this.options.openThread(thread);
        note.close();
      };
      note.onclose = () => {
        if (this.shown.get(key) === note) this.shown.delete(key);
      };
    } catch (error) {
      // Phones' browsers let only the service worker show one.
      if ("serviceWorker" in navigator) this.byWorker((worker) => worker.showNotification(title, options));
      else console.warn("message notification not shown", error);
    }
  }

  clear(key: string, alsoWorker: boolean): void {
    const note = this.shown.get(key);
    this.shown.delete(key);
    if (note) note.close();
    else if (alsoWorker && "serviceWorker" in navigator) {
      this.byWorker(async (worker) => {
        for (const other of await worker.getNotifications({ tag: key })) other.close();
      });
    }
  }

  /** Nothing unless the user can still be asked. */
  asker(): (() => Promise<void>) | null {
    if (!canNotify() || Notification.permission !== "default") return null;
    return async () => {
      await Notification.requestPermission().catch((error) => {
        console.warn("notification permission not asked", error);
      });
    };
  }

  private take(note: NoteMessage, isPushed: boolean): void {
    if ("clear" in note) this.clear(note.key, true);
    else if (!isPushed || !this.options.receivesPushes()) {
      this.show(note.key, note.title, note.body, note.thread, note.quiet === true);
    }
  }

  private byWorker(run: (worker: ServiceWorkerRegistration) => Promise<void>): void {
    this.worker = this.worker
      .then(() => navigator.serviceWorker.ready)
      .then(run)
      .catch((error) => console.warn("message notification not shown", error));
  }
}
