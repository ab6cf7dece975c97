// A connection to the X11 server, for what the browser does not do for its window.
/// <reference path="./x11.d.ts" />
import x11, { type XClient, type XScreenInfo } from "x11";

type Request = (...args: unknown[]) => void;

export interface KeyEvent {
  readonly keycode: number;
  readonly buttons: number;
}

export class XDisplay {
  readonly root: number;
  readonly keycodes: readonly [first: number, last: number];
  readonly client: XClient;

  private constructor({ client, screen, min_keycode, max_keycode }: XScreenInfo) {
    this.client = client;
    this.root = screen[0]?.root ?? 0;
    this.keycodes = [min_keycode, max_keycode];
  }

  /** Nothing where there is none. */
  static open(display = process.env.DISPLAY): Promise<XDisplay | undefined> {
    if (!display) return Promise.resolve(undefined);
    return new Promise((resolve) => {
      const options = { display, shm: false, disableBigRequests: true } as const;
      x11
        .createClient(options, (error, info) => resolve(error ? undefined : new XDisplay(info)))
        // Also later ones: a window that closed meanwhile is none of our trouble.
        .on("error", () => resolve(undefined));
    });
  }

  /** A request with an answer. */
  ask(name: string, ...args: readonly unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.request(name)(...args, (error: unknown, answer: unknown) => {
        if (error) reject(error);
        else resolve(answer);
        return true;
      });
    });
  }

  /** One without. It fails when the server refuses it. */
  async tell(name: string, ...args: readonly unknown[]): Promise<void> {
    // The server answers in order: this one's answer ends the wait for the first.
    await Promise.all([this.ask(name, ...args), this.ask("GetInputFocus")]);
  }

  atom(name: string): Promise<unknown> {
    return this.ask("InternAtom", false, name);
  }

  /** A property's 32-bit numbers. */
  async numbers(window: number, property: string): Promise<number[]> {
    const answer = await this.ask("GetProperty", 0, window, await this.atom(property), 0, 0, 4096);
    const { data } = answer as { data: Buffer };
    return Array.from({ length: data.length >> 2 }, (_, i) => data.readUInt32LE(i * 4));
  }

  onKey(press: (event: KeyEvent) => void): void {
    this.client.on("event", (event: KeyEvent & { name: string }) => event.name === "KeyPress" && press(event));
  }

  close(): void {
    this.client.terminate();
  }

  private request(name: string): Request {
    return (this.client as unknown as Record<string, Request>)[name]?.bind(this.client) ?? (() => {});
  }
}
