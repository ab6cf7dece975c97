// Reads QR codes from the camera.
import { isRecord, listOf } from "../../src/json.ts";

/** The browser's own reader, where it has one. */
interface BarcodeReader {
  detect(source: HTMLVideoElement): Promise<unknown>;
}

export interface ScannerOptions {
  /** Which camera; the one that faces away from the user unless it is given. */
  readonly video?: MediaTrackConstraints;
  /** Hears each text once, until another one is held before the camera. */
  readonly onResult: (text: string) => void;
  readonly onStart?: (track: MediaStreamTrack) => void;
  /** Called once, after which the scanner has stopped. */
  readonly onError: (error: unknown) => void;
}

const EVERY_MS = 150;

let reader: BarcodeReader | null | undefined;

function ownReader(): BarcodeReader | null {
  if (reader !== undefined) return reader;
  const Reader: unknown = Reflect.get(globalThis, "BarcodeDetector");
  try {
    reader = typeof Reader === "function" ? Reflect.construct(Reader, [{ formats: ["qr_code"] }]) : null;
  } catch {
    reader = null;
  }
  return reader ?? null;
}

/** The text of a code that is in the picture now. */
export async function readCodeFrame(video: HTMLVideoElement, canvas: HTMLCanvasElement): Promise<string | null> {
  const { videoWidth: width, videoHeight: height } = video;
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || width === 0) return null;
  const own = ownReader();
  if (own) {
    try {
      const [code] = listOf(await own.detect(video));
      return isRecord(code) && typeof code.rawValue === "string" ? code.rawValue : null;
    } catch {
      // Some browsers have one that never works.
      reader = null;
    }
  }
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("no 2d canvas");
  context.drawImage(video, 0, 0, width, height);
  const { default: jsQR } = await import("jsqr");
  const { data } = context.getImageData(0, 0, width, height);
  return jsQR(data, width, height, { inversionAttempts: "dontInvert" })?.data ?? null;
}

export function startCodeScanner(
  video: HTMLVideoElement,
  { video: camera = { facingMode: "environment" }, onResult, onStart, onError }: ScannerOptions,
): { readonly stop: () => void } {
  let isOn = true;
  let stream: MediaStream | null = null;
  const stop = () => {
    isOn = false;
    for (const track of stream?.getTracks() ?? []) track.stop();
    if (stream && video.srcObject === stream) video.srcObject = null;
    stream = null;
  };
  const scan = async () => {
    // A page without https has no cameras at all.
    const given = await navigator.mediaDevices.getUserMedia({ video: camera });
    stream = given;
    if (!isOn) return stop();
    video.srcObject = given;
    video.play().catch(() => {});
    const [track] = given.getVideoTracks();
    if (track) onStart?.(track);
    const canvas = document.createElement("canvas");
    let last: string | null = null;
    while (isOn) {
      const text = await readCodeFrame(video, canvas);
      if (isOn && text !== null && text !== last) {
        last = text;
        onResult(text);
      }
      await new Promise((resolve) => setTimeout(resolve, EVERY_MS));
      await new Promise(requestAnimationFrame);
    }
  };
  scan().catch((error) => {
    const wasOn = isOn;
    stop();
    if (wasOn) onError(error);
  });
  return { stop };
}
