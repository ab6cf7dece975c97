// A text as the image of its QR code.
import type { QRCodeErrorCorrectionLevel } from "qrcode";

const MARGIN_MODULES = 4;

/** The address of an SVG. It bears as much damage as its size allows. Fails for a text that no code can hold. */
export async function qrImage(text: string): Promise<string> {
  const { create, toString: draw } = await import("qrcode");
  const { version } = create(text, { errorCorrectionLevel: "M" });
  let level: QRCodeErrorCorrectionLevel = "M";
  for (const better of ["Q", "H"] as const) {
    try {
      if (create(text, { errorCorrectionLevel: better }).version <= version) level = better;
    } catch {
      // It does not fit at all.
    }
  }
  const svg = await draw(text, {
    ...{ type: "svg", errorCorrectionLevel: level, version, margin: MARGIN_MODULES },
    color: { dark: "#000000", light: "#ffffff" },
  });
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
}
