// Between the page's start and the application: a splash, then the sign-in form or the application.
// An application once mounted is never taken down; the gate only covers it, and not while its watch runs.
import { html, nothing } from "lit-html";
import { t } from "../../src/i18n/index.ts";
import { View } from "../elements/view.ts";
import "./gate.css";

/**
 * What the gate does: mount or show the application, get out of a running watch's way, leave everything as it is, ask
 * whether this device watches, or show the sign-in form.
 */
export type GateState = "app" | "conceal" | "keep" | "ask" | "login";

export interface GateFacts {
  readonly signedIn: boolean;
  /** The session ended by itself, not by signing out. */
  readonly sessionLost: boolean;
  readonly app: "none" | "loading" | "up" | "failed";
  /** The mounted application has a watch set. */
  readonly watchActive: boolean;
  /** A watch of this device runs, or was left to go on; null until it was asked. */
  readonly deviceWatch: boolean | null;
}

export function gateState({ signedIn, sessionLost, app, watchActive, deviceWatch }: GateFacts): GateState {
  if (signedIn) return "app";
  if (app === "up" && watchActive) return "conceal";
  if (app !== "none" && sessionLost) return "keep";
  if (app === "none" && deviceWatch === null) return "ask";
  if (app === "none" && deviceWatch) return "app";
  if (app === "loading" && deviceWatch) return "keep";
  return "login";
}

export interface GateAccount {
  readonly snapshot: { readonly user: unknown; readonly sessionLost: boolean };
  /** The account kept on this device has been read. */
  readonly ready: Promise<unknown>;
  subscribe(changed: () => void): () => void;
}

/** The watch of the mounted application. */
export interface AppWatch {
  active(): boolean;
  subscribe(changed: () => void): unknown;
}

/** Holds the room of words. */
const NO_WORDS = "\u00a0";

export interface GateParts {
  readonly account: GateAccount;
  /** The page's words are there. Until then the gate stands without any: nobody waits for the first paint. */
  readonly words?: Promise<unknown>;
  /** Loads the application and puts it into the page. */
  readonly mountApp: () => Promise<AppWatch>;
  readonly signInForm: () => HTMLElement;
  readonly startFailed: (error: unknown) => void;
  readonly deviceWatchRuns?: () => Promise<boolean>;
  /** The page was opened with a friend link: looks up who sent it. */
  readonly friendName?: (() => Promise<string | null>) | null;
}

export class SignInGate {
  private readonly parts: GateParts;
  private readonly view = new View(() => this.card());
  readonly root = this.view.root;

  private app: GateFacts["app"] = "none";
  private ready = false;
  private watch: AppWatch | null = null;
  private watchActive = false;
  private deviceWatch: boolean | null = null;
  private asking = false;

  /** What the card holds: a form while someone is asked to sign in, else the splash's words. */
  private form: HTMLElement | null = null;
  private splash: "acquiring" | "plotting" = "acquiring";
  private isWorded = false;
  private sender: string | null = null;

  constructor(parts: GateParts) {
    this.parts = parts;
    this.root.className = "qm-gate";
    const { account } = parts;
    account.subscribe(() => this.refresh());
    const ready = () => {
      this.ready = true;
      this.refresh();
    };
    (parts.words ?? Promise.resolve()).then(() => {
      this.isWorded = true;
      this.view.draw();
      account.ready.then(ready, ready);
    });
  }

  /** The form to sign in covers the page: a reload loses nothing that goes on under it. */
  get isAsking(): boolean {
    return this.form !== null;
  }

  private refresh(): void {
    if (!this.ready || this.app === "failed") return;
    const { user, sessionLost } = this.parts.account.snapshot;
    const { app, watchActive, deviceWatch } = this;
    const signedIn = user !== null && user !== undefined;
    switch (gateState({ signedIn, sessionLost, app, watchActive, deviceWatch })) {
      case "app":
        void this.mount();
        break;
      case "conceal":
        this.hide();
        break;
      case "ask":
        void this.ask();
        break;
      case "login":
        this.login();
        break;
      case "keep":
        break;
    }
  }

  private async ask(): Promise<void> {
    if (this.asking) return;
    this.asking = true;
    this.deviceWatch = await (this.parts.deviceWatchRuns?.() ?? Promise.resolve(false)).catch(() => false);
    this.asking = false;
    this.refresh();
  }

  private async mount(): Promise<void> {
    if (this.app === "up") this.hide();
    if (this.app !== "none") return;
    this.app = "loading";
    this.splash = "plotting";
    this.show(null);
    try {
      this.watch = await this.parts.mountApp();
    } catch (error) {
      this.app = "failed";
      this.hide();
      this.parts.startFailed(error);
      return;
    }
    this.app = "up";
    this.hide();
    this.watchActive = this.watch.active();
    this.watch.subscribe(() => this.watchChanged());
    this.refresh();
  }

  private watchChanged(): void {
    const active = this.watch?.active() ?? false;
    if (active === this.watchActive) return;
    this.watchActive = active;
    this.refresh();
  }

  /** The account tells of changes while the form is filled in: the form stays, with what was typed. */
  private login(): void {
    if (this.form) return;
    this.show(this.parts.signInForm());
    void this.findSender();
  }

  private async findSender(): Promise<void> {
    const name = await this.parts.friendName?.().catch(() => null);
    if (!name) return;
    this.sender = name;
    this.view.draw();
  }

  private show(form: HTMLElement | null): void {
    this.form = form;
    this.root.classList.toggle("qm-gate-login", form !== null);
    this.cover(true);
    this.view.draw();
  }

  private hide(): void {
    this.form = null;
    this.cover(false);
    this.view.draw();
  }

  /** What lies under the gate can't be reached by keyboard either. */
  private cover(covers: boolean): void {
    this.root.classList.toggle("qm-gate-hidden", !covers);
    for (const other of this.root.parentElement?.children ?? []) {
      if (other !== this.root && other instanceof HTMLElement) other.inert = covers;
    }
  }

  private card(): unknown {
    if (this.root.classList.contains("qm-gate-hidden")) return nothing;
    return html`<main class="qm-gate-card">
      <header class="qm-gate-brand">
        ${ROSE}
        <h1 class="qm-gate-name">Quillomarn</h1>
        <p class="qm-gate-tag">${this.isWorded ? t("account.gate.tagline") : NO_WORDS}</p>
      </header>
      <div class="qm-gate-host">
        ${
          this.form
            ? html`${this.friendNote()}${this.form}`
            : html`<div class="qm-gate-splash" role="status"><span class="qm-spinner">${this.isWorded ? t(`account.gate.${this.splash}`) : NO_WORDS}</span></div>`
        }
      </div>
    </main>`;
  }

  private friendNote(): unknown {
    if (!this.parts.friendName) return nothing;
    const { sender } = this;
    const opened = sender === null ? t("account.gate.friendLink") : t("account.gate.friendLinkFrom", { name: sender });
    return html`<p class="qm-gate-note qm-gate-friend"><strong>${opened}</strong> ${t("account.gate.friendLinkNote")}</p>`;
  }
}

const ROSE = html`<svg class="qm-gate-rose" viewBox="0 0 64 64" aria-hidden="true">
  <circle cx="32" cy="32" r="29" />
  <path d="M32 3v6M32 55v6M3 32h6M55 32h6M11.5 11.5l4.2 4.2M48.3 48.3l4.2 4.2M11.5 52.5l4.2-4.2M48.3 15.7l4.2-4.2" />
  <path class="north" d="M32 10l6 22H26z" />
  <path class="south" d="M32 54l-6-22h12z" />
</svg>`;
