// What is used of the X11 client, which brings no types.
declare module "x11" {
  import type { EventEmitter } from "node:events";

  export interface XClient extends EventEmitter {
    terminate(): void;
    AllocID(): number;
    require(extension: string, ready: (error: unknown, extension: unknown) => void): void;
  }

  // Handed to `connected` when the connection stands; `XDisplay` takes its root window from the
  // first screen.
  export interface XScreenInfo {
    readonly client: XClient;
    readonly screen: readonly { readonly root: number }[];
    /**
     * Both bounds are included: codes 8 to 255 make 255 - 8 + 1 = 248 rows of the keyboard
     * mapping.
     */
    readonly min_keycode: number;
    readonly max_keycode: number;
  }

  const x11: {
    createClient(
      options: { display: string; shm: false; disableBigRequests: true },
      connected: (error: unknown, display: XScreenInfo) => void,
    ): XClient;
  };
  export default x11;
}
