// Hands a link to other applications, or puts it where it can be pasted.
import { nativeDisplay } from "./nativeDisplay.ts";

export interface LinkToShare {
  readonly url: string;
  readonly title: string;
  /** Stands before the address in a message; the title unless it is given. */
  readonly text?: string;
}

/** Answers whether it can be pasted now. */
export const copyLink = (url: string): Promise<boolean> =>
  navigator.clipboard.writeText(url).then(
    () => true,
    () => false,
  );

/** A desktop's share sheet leads nowhere that its clipboard does not. */
export const hasShareSheet = (): boolean =>
  nativeDisplay !== null ||
  (matchMedia("(pointer: coarse)").matches && navigator.canShare?.({ url: location.origin }) === true);

/** Copied where there is no such sheet. "refused": the user has to copy it by hand. */
export async function shareLink({
  url,
  title,
  text = title,
}: LinkToShare): Promise<"shared" | "cancelled" | "copied" | "refused"> {
  if (nativeDisplay !== null) {
    await nativeDisplay.shareLink({ url, title, text });
    return "shared";
  }
  if (hasShareSheet()) {
    try {
      await navigator.share({ url, title, ...(text !== title && { text }) });
      return "shared";
    } catch (error) {
      if (error instanceof DOMException && error.name === "AbortError") return "cancelled";
    }
  }
  return (await copyLink(url)) ? "copied" : "refused";
}
