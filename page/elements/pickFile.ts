// The system's own chooser of files.

/** Null when nothing was picked. To be called from a press: browsers open it for no other reason. */
export function pickFile(accept: string): Promise<File | null> {
  const input = document.createElement("input");
  Object.assign(input, { type: "file", accept });
  return new Promise((resolve) => {
    input.addEventListener("change", () => resolve(input.files?.[0] ?? null));
    input.addEventListener("cancel", () => resolve(null));
    input.click();
  });
}

export const PICTURES = "image/*";
