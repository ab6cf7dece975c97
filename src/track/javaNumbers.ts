// Numbers as texts, digit by digit as a phone's own program writes them.

interface Digits {
  /** Without zeros at the end. */
  readonly digits: string;
  /** Of the first digit: 0 for ones. */
  readonly exponent: number;
}

const notFinite = (x: number): string => (Number.isNaN(x) ? "NaN" : x > 0 ? "Infinity" : "-Infinity");
const signOf = (x: number): string => (x < 0 || Object.is(x, -0) ? "-" : "");

function digitsOf(scientific: string): Digits {
  const [mantissa = "", exponent] = scientific.split("e");
  return { digits: mantissa.replace(".", "").replace(/(?<=.)0+$/, ""), exponent: Number(exponent) };
}

/** The fewest digits that still name this number in single precision. */
function shortest(single: number): Digits {
  for (let count = 0; count < 8; count += 1) {
    const text = evenTie(single, count);
    if (Math.fround(Number(text)) === single) return digitsOf(text);
  }
  return digitsOf(single.toExponential(8));
}

/** `toExponential` rounds a tie up; the phone takes the even digit. */
function evenTie(single: number, decimals: number): string {
  const up = single.toExponential(decimals);
  const [mantissa = "", exponent] = up.split("e");
  const last = Number(mantissa.at(-1));
  // A single has at most 24 bits: 100 digits hold all of them in the range where a tie is possible.
  const exact = digitsOf(single.toExponential(100)).digits;
  const isTie = exact.length === decimals + 2 && exact.endsWith("5");
  return isTie && last % 2 === 1 ? `${mantissa.slice(0, -1)}${last - 1}e${exponent}` : up;
}

export function javaFloat(x: number): string {
  const single = Math.fround(x);
  if (!Number.isFinite(single)) return notFinite(single);
  if (single === 0) return `${signOf(single)}0.0`;
  const { digits, exponent } = shortest(Math.abs(single));
  return signOf(single) + plain(digits, exponent);
}

function plain(digits: string, exponent: number): string {
  if (exponent < -3 || exponent >= 7) return `${digits[0]}.${digits.slice(1) || "0"}E${exponent}`;
  if (exponent < 0) return `0.${"0".repeat(-exponent - 1)}${digits}`;
  const whole = exponent + 1;
  return `${digits.slice(0, whole).padEnd(whole, "0")}.${digits.slice(whole) || "0"}`;
}

/** Rounds the number's shortest decimal text, half up. */
export function javaFixed(x: number, places: number): string {
  if (!Number.isFinite(x)) return notFinite(x);
  const { digits, exponent } = digitsOf(Math.abs(x).toExponential());
  // The point stands behind the first `whole` digits, of which there is one at least.
  const padded = "0".repeat(Math.max(0, -exponent)) + digits;
  const whole = Math.max(0, exponent) + 1;
  const kept = padded.padEnd(whole + places + 1, "0");
  const cut = BigInt(kept.slice(0, whole + places)) + (Number(kept[whole + places]) >= 5 ? 1n : 0n);
  const text = String(cut).padStart(places + 1, "0");
  const point = text.length - places;
  return `${signOf(x)}${text.slice(0, point)}${places > 0 ? `.${text.slice(point)}` : ""}`;
}
