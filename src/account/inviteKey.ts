// Finds an invite key in whatever was pasted: the key, a link, or the whole message.

const KEY = /^[0-9a-f]{32}/i;
const HEX = /^[0-9a-f]+$/i;
const LENGTH = 32;

const PARAMETER = /(?:^|[?&#])(?:key|invite)=([^&#]*)/i;
const SPACED_PARAMETER = /(?:^|[?&#])(?:key|invite)=([^\s&#]*)/i;
const ALONE = /(?<![\p{L}\p{N}])[0-9a-f]{32}(?![\p{L}\p{N}])/iu;

/** In lower case; the trimmed text when it holds no key, and nothing for nothing. */
export function parseInviteKey(pasted: string): string {
  const text = pasted.trim();
  return text && (inParameter(text) ?? (ALONE.exec(text)?.[0] ?? overLines(text))?.toLowerCase() ?? text);
}

/** The value of a link's parameter, which may be broken over lines. */
function inParameter(text: string): string | null {
  const value = PARAMETER.exec(text.replace(/\s+/g, ""))?.[1];
  if (value === undefined) return null;
  const key = KEY.exec(urlDecoded(value))?.[0];
  if (key !== undefined) return key.toLowerCase();
  const given = SPACED_PARAMETER.exec(text)?.[1];
  return given === undefined ? null : urlDecoded(given);
}

function urlDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** A key that a mail broke over lines. */
function overLines(text: string): string | null {
  const words = text.split(/\s+/);
  for (const [i, first] of words.entries()) {
    let joined = first;
    for (let next = i + 1; HEX.test(joined) && joined.length < LENGTH && HEX.test(words[next] ?? ""); next++) {
      joined += words[next];
    }
    if (joined.length === LENGTH && HEX.test(joined) && joined !== first) return joined;
  }
  return null;
}
