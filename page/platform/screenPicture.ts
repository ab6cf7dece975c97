// A picture of what the window shows. A desktop's window and a phone can take one.
import { asText, recordOf } from "../../src/json.ts";
import { nativeDisplay } from "./nativeDisplay.ts";

const WAIT_MS = 3000;
/** Of a phone's picture: the longer side in pixels, and the quality of the JPEG. */
const MAX_SIDE_PX = 1600;
const QUALITY = 0.7;

/** A JPEG in base64, or null. */
export async function screenPicture(): Promise<string | null> {
  const take = pictureTaker();
  if (take === null) return null;
  const late = new Promise<null>((resolve) => setTimeout(() => resolve(null), WAIT_MS));
  const picture: unknown = await Promise.race([take(), late]);
  return typeof picture === "string" && picture !== "" ? picture : null;
}

function pictureTaker(): (() => Promise<unknown>) | null {
  const display = nativeDisplay;
  if (display !== null) {
    return async () => {
      const picture = await display.captureWindow(MAX_SIDE_PX, QUALITY);
      return asText(picture) ?? asText(recordOf(picture).b64);
    };
  }
  const { takePicture } = recordOf(Reflect.get(globalThis, "quillomarnDesktop"));
  return typeof takePicture === "function" ? () => takePicture() : null;
}
