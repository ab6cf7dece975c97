// Hands a link to other applications, or puts it where it can be pasted.
import { nativeHost } from "./nativeHost.ts";

export interface SharedLink {
  readonly url: string;
  readonly title: string;
}

/** "refused": the user has to copy it by hand. */
export async function shareLink({ url, title }: SharedLink): Promise<"shared" | "cancelled" | "copied" | "refused"> {
  if (nativeHost !== null) {
    await nativeHost.call("display.shareLink", { url, title, text: title });
    return "shared";
  }
  // A desktop's share sheet leads nowhere that its clipboard does not.
  if (matchMedia("(pointer: coarse)").matches && navigator.canShare?.({ url, title })) {
    try {
      await navigator.share({ url, title });
      return "shared";
    } catch (error) {
      if (error instanceof DOMException && error.name === "AbortError") return "cancelled";
    }
  }
  return navigator.clipboard.writeText(url).then(
    () => "copied",
    () => "refused",
  );
}
