// Hands a file to other applications, or saves it.
import { nativeHost } from "./nativeHost.ts";

export interface SharedFile {
  readonly content: string | Blob;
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
  const { content, mime, name, title } = file;
  const shared = { files: [new File([content], name, { type: mime })], title };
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

async function shareByHost(host: NonNullable<typeof nativeHost>, { content, mime, name, title }: SharedFile) {
  const bytes = new Blob([content]);
  for (let at = 0; at === 0 || at < bytes.size; at += SLICE_BYTES) {
    const b64 = base64(new Uint8Array(await bytes.slice(at, at + SLICE_BYTES).arrayBuffer()));
    await host.call("file.sharePart", { filename: name, b64, append: at > 0 });
  }
  await host.call("file.share", { filename: name, mime, title, written: true });
}

function base64(bytes: Uint8Array): string {
  let binary = "";
  for (const byte of bytes) binary += String.fromCharCode(byte);
  return btoa(binary);
}

function download({ content, mime, name }: SharedFile): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([content], { type: mime }));
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), ADDRESS_MS);
}
