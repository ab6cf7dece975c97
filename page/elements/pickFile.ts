// The system's own chooser of files.

/** Null when nothing was picked. To be called from a press: browsers open it for no other reason. */
export async function pickFile(accept: string): Promise<File | null> {
  const [file = null] = await pickFiles(accept, false);
  return file;
}

/** Several at once; none when nothing was picked. */
export function pickFiles(accept: string, multiple = true): Promise<readonly File[]> {
  const input = document.createElement("input");
  Object.assign(input, { type: "file", accept, multiple });
  return new Promise((resolve) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]));
    input.addEventListener("cancel", () => resolve([]));
    input.click();
  });
}

export const PICTURES = "image/*";
