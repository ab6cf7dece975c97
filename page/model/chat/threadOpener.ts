// How anything on the page brings a conversation onto the screen, also before there is a screen for it.

export class ThreadOpener {
  private show: ((thread: string) => void) | null = null;
  private wanted: string | null = null;

  open(thread: string): void {
    if (this.show) this.show(thread);
    else this.wanted = thread;
  }

  /** Who shows them. It gets at once what was asked for before. */
  serve(show: (thread: string) => void): void {
    this.show = show;
    const { wanted } = this;
    this.wanted = null;
    if (wanted !== null) show(wanted);
  }
}
