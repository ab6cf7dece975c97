// Random ids of presses, notices and messages between crew devices.

/** Two characters, digits and small letters, for each random byte. */
export const randomId = ({ rand }: { rand(count: number): Uint8Array }, bytes = 9): string =>
  Array.from(rand(bytes), (byte) => byte.toString(36).padStart(2, "0")).join("");
