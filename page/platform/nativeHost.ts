// The phone's native host, where the page runs inside it.
import { isRecord, type JsonRecord } from "../../src/json.ts";

export interface NativeHost {
  /** Fails with an error that may carry a `code`. */
  call(method: string, args?: JsonRecord): Promise<unknown>;
  /** Fails when the host cannot tell of such events. */
  on(event: string, hear: (data: JsonRecord) => void): Promise<unknown>;
}

/** The host puts its bridge into the page before the page's own scripts run. */
function findNativeHost(): NativeHost | null {
  const bridge: unknown = Reflect.get(globalThis, "quillomarnPhone");
  const isBridge = isRecord(bridge) && typeof bridge.call === "function" && typeof bridge.on === "function";
  return isBridge ? (bridge as unknown as NativeHost) : null;
}

/** Nothing in a browser and on a desktop. */
export const nativeHost: NativeHost | null = findNativeHost();
