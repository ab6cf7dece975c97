// How anything on the page brings a conversation onto the screen, also before there is a screen for it.
import type { WayBack } from "../social/socialOpeners.ts";

export class ThreadOpener {
  private show: ((thread: string, way?: WayBack) => void) | null = null;
  private wanted: string | null = null;

  /** `way`: back to what it was opened from, in place of the list of conversations. */
  open(thread: string, way?: WayBack): void {
    if (this.show) this.show(thread, way);
    else this.wanted = thread;
  }

  /** Who shows them. It gets at once what was asked for before. */
  serve(show: (thread: string, way?: WayBack) => void): void {
    this.show = show;
    const { wanted } = this;
    this.wanted = null;
    if (wanted !== null) show(wanted);
  }
}
