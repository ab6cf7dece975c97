// What the desktop's main process asks of the shell that shows the page. Another shell can take this one's place.
import type { Hindrance } from "../../src/coreHost/hostMessages.ts";

export interface Display {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** As they are, or would be, while the window is not maximised. */
export interface WindowBounds extends Display {
  readonly maximised: boolean;
}

export type WindowPlace = Partial<WindowBounds> & Pick<WindowBounds, "width" | "height">;

export interface WindowOptions {
  readonly title: string;
  /** Shown before the page's first paint. */
  readonly background: string;
  /** Chooses the window's place. Without a position the system finds one. */
  readonly place: (displays: readonly Display[]) => WindowPlace;
  readonly minWidth: number;
  readonly minHeight: number;
}

export interface OriginRequest {
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

/** A body is bytes, or a part of a file that the shell streams itself. */
export interface OriginAnswer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array | { readonly file: string; readonly start: number; readonly end: number } | null;
}

export type AnswerOrigin = (request: OriginRequest) => Promise<OriginAnswer> | OriginAnswer;

export interface MessageBox {
  readonly type: "warning" | "info" | "question" | "error";
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  /** The answer when nobody can be asked. */
  readonly defaultId: number;
  readonly cancelId?: number;
}

export interface NoteOptions {
  readonly title: string;
  readonly body: string;
  readonly silent: boolean;
  readonly urgency?: "normal" | "critical" | "low";
}

export interface ShownNote {
  close(): void;
  on(event: "click" | "close", handler: () => void): void;
}

export interface ShellPort {
  post(message: unknown, ports?: readonly ShellPort[]): void;
  on(event: "message", handler: (message: unknown, ports: readonly ShellPort[]) => void): void;
  on(event: "close", handler: () => void): void;
  /** Messages are held back until then. */
  start(): void;
  close(): void;
}

export interface ServiceProcess {
  post(message: unknown, ports?: readonly ShellPort[]): void;
  on(event: "message", handler: (message: unknown) => void): void;
  on(event: "output", handler: (text: string) => void): void;
  on(event: "exit", handler: (code: number | null) => void): void;
  /** Asks it to end, unless told to end it at once. */
  kill(signal?: "SIGKILL" | "SIGSTOP" | "SIGCONT"): void;
}

export interface UpdateFacility {
  check(): Promise<void>;
  download(): Promise<void>;
  installAtQuit(on: boolean): void;
  quitAndInstall(): void;
  on(event: "available" | "downloaded", handler: (version: string) => void): void;
  on(event: "error", handler: (error: Error) => void): void;
}

export interface DesktopShell {
  readonly version: string;
  readonly packaged: boolean;
  readonly executable: string;
  /** What started this process. */
  readonly startedBy: readonly [program: string, ...args: string[]];
  /** The system's own place for this user's data, readable by them alone. */
  readonly userDataDir: string;
  /** Whether this is the only instance. `onSecond` hears of every later one. */
  lockInstance(onSecond: () => void): Promise<boolean>;
  start(switches: readonly string[]): Promise<void>;
  serveOrigin(host: string, answer: AnswerOrigin): void;
  /** Every other permission is denied. */
  lockPermissions(granted: readonly string[]): void;
  /** False when the system lends no such shortcut, or another program holds it. */
  registerShortcut(keys: string, press: () => void): Promise<boolean>;
  releaseShortcuts(): void;
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  /** Opens an http or https address in the user's own browser. */
  openExternal(url: string): void;
  /** The index of the button pressed. */
  ask(box: MessageBox): Promise<number>;
  /** Nothing where the system shows no notifications. */
  notify(note: NoteOptions): ShownNote | null;
  /** Keeps the computer awake and running until the answer is called. `hindered`: told what it does all the same. */
  blockSleep(hindered: (found: readonly Hindrance[]) => void): () => void;
  beep(): void;
  forkService(script: string, name: string): ServiceProcess;
  /** Nothing in a build without an update feed and its key. */
  readonly updates: UpdateFacility | null;
  quit(): void;
  exit(code: number): void;
  /**
   * "interrupted": somebody at the terminal wants it to end, and there is no window to ask in. "ended": the system ends
   * it unasked, at once or within seconds. "sleeps": the system does, within seconds.
   */
  on(event: "before-quit" | "windows-closed" | "interrupted" | "ended" | "sleeps", handler: () => void): void;
}

export interface ShellWindow {
  load(url: string): void;
  /** Also revives a page that crashed. */
  reload(): void;
  show(): void;
  minimise(): void;
  bounds(): Promise<WindowBounds>;
  keepAbove(on: boolean): void;
  flash(on: boolean): void;
  on(event: "loaded" | "gone" | "closed", handler: (why?: string) => void): void;
  on(event: "unresponsive" | "responsive", handler: () => void): void;
  /** Asked before the window closes: false keeps it open. */
  onClosing(ask: () => Promise<boolean>): void;
  /** A link that leads out of the page's own origin. */
  onOutward(handler: (url: string) => void): void;
  /** The page of that frame asks for a port to the background service. */
  onPortRequest(handler: (frameUrl: string, port: ShellPort) => void): void;
}
