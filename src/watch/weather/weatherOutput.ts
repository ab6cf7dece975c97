// What a step of the squall warning gives out, gathered from its judges until the core takes it.
import type { CoreLogRow, CoreRequest } from "../request.ts";

export class WeatherOutput {
  private dirty = false;
  private logs: CoreLogRow[] = [];
  private requests: CoreRequest[] = [];

  log(kind: string, fields: Omit<CoreLogRow, "kind">): void {
    this.logs.push({ kind, ...fields });
  }

  request(request: CoreRequest): void {
    this.requests.push(request);
  }

  /** A word to the host, and through it to the page. */
  event(name: string, reason: string | null = null): void {
    this.request({ kind: "event", name: `native-weather-${name}`, reason });
  }

  /** The restart record changed. */
  changed(): void {
    this.dirty = true;
  }

  takeLogs(): readonly CoreLogRow[] {
    const { logs } = this;
    this.logs = [];
    return logs;
  }

  takeRequests(): readonly CoreRequest[] {
    const { requests } = this;
    this.requests = [];
    return requests;
  }

  takeDirty(): boolean {
    const { dirty } = this;
    this.dirty = false;
    return dirty;
  }
}
