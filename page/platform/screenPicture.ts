// A picture of what the window shows. Only the desktop's window can take one.
import { recordOf } from "../../src/json.ts";

const WAIT_MS = 3000;

/** A JPEG in base64, or null. */
export async function screenPicture(): Promise<string | null> {
  const { takePicture } = recordOf(Reflect.get(globalThis, "quillomarnDesktop"));
  if (typeof takePicture !== "function") return null;
  const late = new Promise<null>((resolve) => setTimeout(() => resolve(null), WAIT_MS));
  const picture: unknown = await Promise.race([takePicture(), late]);
  return typeof picture === "string" && picture !== "" ? picture : null;
}
