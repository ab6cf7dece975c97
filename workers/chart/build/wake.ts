// Wakes the one build that waits, whatever it is that happened.

export class Wake {
  private isDue = false;
  private resolve: (() => void) | undefined;

  ring = (): void => {
    this.isDue = true;
    this.resolve?.();
  };

  /** Resolves with the next ring, with one since the last call, or after so many milliseconds. */
  async next(ms?: number): Promise<void> {
    if (!this.isDue) {
      await new Promise<void>((resolve) => {
        const timer = ms === undefined ? undefined : setTimeout(resolve, ms);
        this.resolve = () => {
          clearTimeout(timer);
          resolve();
        };
      });
      this.resolve = undefined;
    }
    this.isDue = false;
  }
}
