// The phone's screen around the page. Where its host fails, the page goes on without.
import { isRecord, type JsonRecord } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { type NativeHost, nativeHost } from "./nativeHost.ts";

export interface SharedLink {
  readonly url: string;
  readonly title: string;
  readonly text: string;
}

export class NativeDisplay {
  private readonly host: NativeHost;
  private readonly mayHideBar: boolean;

  /** `mayHideBar`: full screen hides the navigation bar too. */
  constructor(host: NativeHost, mayHideBar: boolean) {
    this.host = host;
    this.mayHideBar = mayHideBar;
  }

  async setImmersive(on: boolean): Promise<void> {
    await this.ask("setImmersive", { on: on && this.mayHideBar });
  }

  /** Of the page below the system's bars. */
  async setSystemBarsTone(tone: "light" | "dark"): Promise<void> {
    await this.ask("setSystemBarsTone", { tone });
  }

  /** How much of the page's foot belongs to the system's gestures, CSS pixels. */
  async bottomGestureInset(): Promise<number> {
    const answer = await this.ask("bottomGestureInset", {});
    return isRecord(answer) && isFiniteNumber(answer.cssPx) ? answer.cssPx : 0;
  }

  /** A picture of the whole window, as the host gives it; nothing where it gives none. */
  captureWindow(maxSide: number, quality: number): Promise<unknown> {
    return this.ask("captureWindow", { maxSide, quality });
  }

  /** Fails when the host does. */
  async shareLink({ url, title, text }: SharedLink): Promise<true> {
    await this.host.call("display.shareLink", { url, title, text });
    return true;
  }

  private async ask(operation: string, args: JsonRecord): Promise<unknown> {
    try {
      return await this.host.call(`display.${operation}`, args);
    } catch {
      return undefined;
    }
  }
}

/** Nothing in a browser and on a desktop. */
export const nativeDisplay = nativeHost && new NativeDisplay(nativeHost, true);
