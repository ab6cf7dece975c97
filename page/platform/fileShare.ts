// Hands a text to other applications as a file, or saves it.
import { nativeHost } from "./nativeHost.ts";

export interface SharedFile {
  readonly text: string;
  readonly mime: string;
  /** The file's name. */
  readonly name: string;
  readonly title: string;
}

/** Bytes handed to the phone at a time: whole groups of three, so that the pieces' Base64 has no padding inside. */
const SLICE_BYTES = 3 * 64 * 1024;
/** Some browsers read a saved file's address only after a while. */
const ADDRESS_MS = 60_000;

export async function shareFile(
  file: SharedFile,
  host: typeof nativeHost = nativeHost,
): Promise<"shared" | "cancelled" | "downloaded"> {
  if (host !== null) {
    await shareByHost(host, file);
    return "shared";
  }
  const { text, mime, name, title } = file;
  const shared = { files: [new File([text], name, { type: mime })], title };
  if (navigator.canShare?.(shared)) {
    try {
      await navigator.share(shared);
      return "shared";
    } catch (error) {
      if (error instanceof DOMException && error.name === "AbortError") return "cancelled";
    }
  }
  download(file);
  return "downloaded";
}

async function shareByHost(host: NonNullable<typeof nativeHost>, { text, mime, name, title }: SharedFile) {
  const bytes = new TextEncoder().encode(text);
  for (let at = 0; at === 0 || at < bytes.length; at += SLICE_BYTES) {
    const b64 = base64(bytes.subarray(at, at + SLICE_BYTES));
    await host.call("file.sharePart", { filename: name, b64, append: at > 0 });
  }
  await host.call("file.share", { filename: name, mime, title, written: true });
}

function base64(bytes: Uint8Array): string {
  let binary = "";
  for (const byte of bytes) binary += String.fromCharCode(byte);
  return btoa(binary);
}

function download({ text, mime, name }: SharedFile): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([text], { type: mime }));
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), ADDRESS_MS);
}
