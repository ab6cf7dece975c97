// Lets one of this device's position sources through at a time.

/** The browser, the phone's host, the boat's instruments, a simulated boat, and a developer's hand. */
export type PositionOrigin = "web" | "native" | "boat" | "sim" | "debug";

export interface PositionRouterOptions<Fix> {
  /** The phone's host gives positions, also while the page is away. */
  readonly nativeActive: () => boolean;
  readonly accept: (fix: Fix, origin: PositionOrigin) => void;
  readonly admit: (fix: Fix, origin: PositionOrigin) => boolean;
  readonly log: (text: string) => void;
}

export class PositionSourceRouter<Fix> {
  private readonly options: PositionRouterOptions<Fix>;
  private origin: PositionOrigin | undefined;
  private toldIgnored = false;

  constructor(options: PositionRouterOptions<Fix>) {
    this.options = options;
  }

  /** Answers whether the fix was accepted. */
  route(fix: Fix, origin: PositionOrigin): boolean {
    const { nativeActive, accept, admit, log } = this.options;
    if (origin === "web" && nativeActive()) {
      if (!this.toldIgnored) log("Position source: native background GPS; ignoring navigator.geolocation fixes");
      this.toldIgnored = true;
      return false;
    }
    if (!admit(fix, origin)) return false;
    this.toldIgnored = false;
    if (origin !== this.origin) log(`Position source: ${origin}`);
    this.origin = origin;
    accept(fix, origin);
    return true;
  }
}
