// Text as it arrives over a bad line: a stretch of it lost, doubled, overwritten or mixed with another message.
import type { SeededRandom } from "./seededRandom.ts";

export function damaged(text: string, random: SeededRandom, another = text): string {
  const at = random.whole(0, text.length);
  const end = at + random.whole(0, 4);
  const [before, hit, after] = [text.slice(0, at), text.slice(at, end), text.slice(end)];
  switch (random.whole(0, 4)) {
    case 0:
      return before + after;
    case 1:
      return before + hit + hit + after;
    case 2:
      return before + String.fromCharCode(...random.bytes(hit.length)) + after;
    case 3:
      return before + another.slice(random.whole(0, another.length));
    default:
      return `${before}${random.pick(["-", "9", "1e999", '"', "{", ",", "\ud800", "null", "*", "F"])}${after}`;
  }
}
