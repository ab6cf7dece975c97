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

/** The host's answer. Fails when there is none by then: its program may hang. */
export async function inTime<Answer>(answer: Promise<Answer>, limitMs: number): Promise<Answer> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    const end = () => reject(new Error("the phone does not answer"));
    // A page that was busy until now has first to hear the answer that came meanwhile.
    timer = setTimeout(() => {
      timer = setTimeout(end);
    }, limitMs);
  });
  return Promise.race([answer, late]).finally(() => clearTimeout(timer));
}
