// The notifications and notes that the main process shows the user.
import { existsSync, writeFileSync } from "node:fs";
import type { ServiceToMain } from "../src/coreHost/hostMessages.ts";
import type { DesktopShell, ShownNote } from "./shell/desktopShell.ts";

type Notify = Extract<ServiceToMain, { type: "notify" }>;

export interface UserNotesOptions {
  readonly shell: Pick<DesktopShell, "notify" | "ask">;
  /** Marks that the note on the firewall was shown. */
  readonly firewallNoted: string;
  readonly showWindow: () => void;
  readonly openThread: (thread: string) => void;
  readonly platform?: string;
}

export class UserNotes {
  private readonly options: UserNotesOptions;
  /**
   * It holds at most one standing note for each key, so that a later message with the same key can
   * replace or clear it.
   */
  private readonly messageNotes = new Map<string, ShownNote>();
  private isFirewallNoted = false;

  constructor(options: UserNotesOptions) {
    this.options = options;
  }

  /**
   * A message with `clear` only takes the old note of its key away. Any other closes the old note
   * and shows a new one, whose click opens `thread`, or the key itself where no thread is named.
   */
  messageNote(message: Notify): void {
    const { shell, showWindow, openThread } = this.options;
    const { key } = message;
    this.messageNotes.get(key)?.close();
    this.messageNotes.delete(key);
    if ("clear" in message) return;
    const { title = "", body = "", quiet, thread = key }: Partial<typeof message> = message;
    const note = shell.notify({ title, body, silent: quiet === true });
    // Without a note from the shell there is nothing to listen to, and the key stays without an
    // entry.
    if (!note) return;
    this.messageNotes.set(key, note);
    note.on("click", () => {
      showWindow();
      openThread(thread);
    });
    note.on("close", () => {
      // The close of a replaced note may be reported after its successor was stored under the same
      // key. Comparing the note itself keeps that successor in the map.
      if (this.messageNotes.get(key) === note) this.messageNotes.delete(key);
    });
  }

  soundFailed(why: string): void {
    const note = this.options.shell.notify({
      title: "Quillomarn: the alarm cannot be sounded by the app",
      body: `${why}. Check this computer's audio. Open Quillomarn: the window sounds it.`,
      urgency: "critical",
      silent: false,
    });
    note?.on("click", this.options.showWindow);
  }

  /** Windows asks by itself when the first program listens. The user should know why. */
  noteFirewall(why: string): void {
    const { shell, firewallNoted, platform = process.platform } = this.options;
    if (platform !== "win32" || this.isFirewallNoted) return;
    // Set before the file is looked at, so that a marker that cannot be written still means one
    // question in this run, not one at each call.
    this.isFirewallNoted = true;
    if (existsSync(firewallNoted)) return;
    try {
      writeFileSync(firewallNoted, new Date().toISOString());
    } catch {
      // It is shown again in a later run.
    }
    const asks = "Windows is about to ask whether Quillomarn may use your network.";
    const answer = "Choose Allow, so your crew’s devices and the plotter can reach this computer";
    // The answer is not awaited: the dialog informs and decides nothing.
    shell.ask({
      type: "info",
      title: "Quillomarn",
      message: `${asks} ${answer} (${why}).`,
      buttons: ["OK"],
      defaultId: 0,
    });
  }
}
