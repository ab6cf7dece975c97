// The page's side of the offline worker: registers it, looks for newer builds, and lets one take over when asked.
import { Listeners, type Release } from "../../storage/listeners.ts";
import { letTakeOver } from "./letTakeOver.ts";

declare const __QM_VERSION__: string | undefined;

/** This page's own build. */
const BUILD = typeof __QM_VERSION__ === "string" ? __QM_VERSION__ : "dev";

const CHECK_MS = 30 * 60_000;
const ASK_MS = 5000;

/** A newer build of the page waits until the user wants it: a watch may run in this one. */
export class AppUpdater {
  private readonly news = new Listeners<string>();
  private registration: ServiceWorkerRegistration | undefined;
  private readonly isFree: () => boolean;
  private wasUnseen = false;
  /** The build that waits. */
  waiting: string | undefined;

  /** `isFree`: the page may be loaded anew while nobody looks at it. */
  constructor(isFree: () => boolean = () => false) {
    this.isFree = isFree;
  }

  /** Hears of a build that waits, the present one at once. */
  onUpdate(hear: (build: string) => void): Release {
    if (this.waiting !== undefined) hear(this.waiting);
    return this.news.add(hear);
  }

  /** Loads the page anew in the build that waits. Answers whether one waits. */
  apply(): boolean {
    navigator.serviceWorker?.addEventListener("controllerchange", () => location.reload(), { once: true });
    return this.activate();
  }

  /** Keeps looking for newer builds. */
  watch(registration: ServiceWorkerRegistration): void {
    this.registration = registration;
    const look = () => {
      registration.update().catch(() => {});
    };
    registration.addEventListener("updatefound", () => {
      const { installing } = registration;
      installing?.addEventListener("statechange", () => {
        if (installing.state === "installed") this.judgeWaiting();
      });
    });
    this.judgeWaiting();
    look();
    setInterval(() => {
      look();
      this.applyUnseen();
    }, CHECK_MS);
    addEventListener("online", look);
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState !== "visible") return;
      this.wasUnseen = false;
      look();
    });
  }

  /** A tab that is never closed would stay with its build for ever. */
  private applyUnseen(): void {
    const isUnseen = document.visibilityState === "hidden";
    if (isUnseen && this.wasUnseen && this.waiting !== undefined && this.isFree()) this.apply();
    this.wasUnseen = isUnseen;
  }

  private activate(): boolean {
    const waiting = this.registration?.waiting;
    if (waiting) letTakeOver(waiting);
    return Boolean(waiting);
  }

  private async judgeWaiting(): Promise<void> {
    const worker = this.registration?.waiting;
    // Without a controller the first worker of all takes over by itself.
    if (!worker || !navigator.serviceWorker.controller) return;
    const build = await buildOf(worker);
    if (build === BUILD) {
      this.activate();
      return;
    }
    if (build === undefined || build === this.waiting) return;
    this.waiting = build;
    console.log(`An update is ready: build ${build}; this page is ${BUILD}`);
    this.news.tell(build);
  }
}

function buildOf(worker: ServiceWorker): Promise<string | undefined> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => {
      port1.close();
      resolve(String(data));
    };
    setTimeout(resolve, ASK_MS);
    worker.postMessage({ type: "BUILD" }, [port2]);
  });
}

/** Looks now instead of at the next round: a file of this build is gone from the server. */
export async function lookForNewerBuild(): Promise<void> {
  const registration = await navigator.serviceWorker?.getRegistration();
  await registration?.update().catch(() => {});
}

/** To be called once the chart is drawn: keeping the whole page takes the network's time. */
export async function registerServiceWorker(updater: AppUpdater): Promise<void> {
  if (!("serviceWorker" in navigator)) return;
  try {
    updater.watch(await navigator.serviceWorker.register("./serviceWorker.js"));
  } catch (error) {
    console.warn("The page will not open without a network:", error);
  }
}
