// The code of an invite, as one device shows it and another scans it, or somebody types it.
import { b64url, fromUtf8, hex, joinedBytes, parseB64url, unhex, utf8 } from "../../../bytes.ts";
import { t } from "../../../i18n/index.ts";
import { DEVICE_ID, DEVICE_ID_BYTES, TAG_BYTES } from "../sealing/deviceKeys.ts";

export interface CrewInvite {
  /** The inviter's member id. */
  readonly inviter: string;
  /** 16 bytes, base64url: both devices derive their channel from it. */
  readonly secret: string;
  /** The hash of the inviter's key for this invite, base64url: only its holder can answer. */
  readonly hostKey: string;
  /** Wall ms, whole seconds. */
  readonly expires: number;
  /** The inviter's name, at most 40 bytes. */
  readonly name: string;
}

const CREW_INVITE_VERSION = 8;
const PAIRING_SECRET_BYTES = 16;
const NAME_BYTES = 40;

const notValid = () => new Error(t("crewCore.invite.notValid"));

/** Throws for an id, a secret or a hash that is none. */
export function encodeCrewInvite({ inviter, secret, hostKey, expires, name }: CrewInvite): string {
  if (!DEVICE_ID.test(inviter)) throw new Error("bad device id");
  const secretBytes = parseB64url(secret);
  if (secretBytes?.length !== PAIRING_SECRET_BYTES) throw new Error("bad pairing secret");
  const hashBytes = parseB64url(hostKey);
  if (hashBytes?.length !== TAG_BYTES) throw new Error("bad host key hash");
  const expiry = new DataView(new ArrayBuffer(4));
  expiry.setUint32(0, Math.floor(expires / 1000));
  const nameBytes = utf8(shortName(name));
  return toBase44(
    joinedBytes([
      [CREW_INVITE_VERSION << 2],
      unhex(inviter),
      secretBytes,
      hashBytes,
      new Uint8Array(expiry.buffer),
      [nameBytes.length],
      nameBytes,
    ]),
  );
}

/** No character is cut. */
function shortName(name: string): string {
  let short = "";
  for (const character of name) {
    if (utf8(short + character).length > NAME_BYTES) break;
    short += character;
  }
  return short;
}

/** Letters of either case, with spaces anywhere. Throws the words for the user. Whether it has expired is not judged. */
export function decodeCrewInvite(text: string): CrewInvite {
  const bytes = codeBytes(text.replace(/\s/g, "").toUpperCase());
  if (bytes.length === 0 || (bytes[0] as number) >> 2 !== CREW_INVITE_VERSION)
    throw new Error(t("crewCore.invite.notInvite"));
  let at = 1;
  const next = (count: number): Uint8Array<ArrayBuffer> => {
    at += count;
    if (at > bytes.length) throw notValid();
    return bytes.slice(at - count, at);
  };
  const invite = {
    inviter: hex(next(DEVICE_ID_BYTES)),
    secret: b64url(next(PAIRING_SECRET_BYTES)),
    hostKey: b64url(next(TAG_BYTES)),
    expires: new DataView(next(4).buffer).getUint32(0) * 1000,
    name: fromUtf8(next(next(1)[0] as number)),
  };
  if (at < bytes.length) throw notValid();
  return invite;
}

function codeBytes(text: string): Uint8Array {
  try {
    return fromBase44(text);
  } catch {
    throw notValid();
  }
}

/** What a QR code holds in its densest form for text, but for the space. */
const BASE44 = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ$%*+-./:";

/** Two bytes as three characters, a last one as two, the least digit first. */
function toBase44(bytes: Uint8Array): string {
  let text = "";
  for (let i = 0; i < bytes.length; i += 2) {
    const [high, low] = [bytes[i] as number, bytes[i + 1]];
    let value = low === undefined ? high : high * 256 + low;
    for (let digits = low === undefined ? 2 : 3; digits > 0; digits -= 1) {
      text += BASE44[value % 44];
      value = Math.floor(value / 44);
    }
  }
  return text;
}

/** Throws for a text that is none. */
export function fromBase44(text: string): Uint8Array<ArrayBuffer> {
  if (text.length % 3 === 1) throw new Error("bad length");
  const bytes = new Uint8Array(Math.floor((text.length * 2) / 3));
  for (let i = 0, at = 0; i < text.length; i += 3, at += 2) {
    const digits = Array.from(text.slice(i, i + 3), (character) => BASE44.indexOf(character));
    if (digits.includes(-1)) throw new Error("bad character");
    const value = digits.reduceRight((sum, digit) => sum * 44 + digit, 0);
    const isPair = digits.length === 3;
    if (value > (isPair ? 0xffff : 0xff)) throw new Error("bad value");
    // The low byte of a single one falls outside the array.
    bytes[at] = isPair ? value >> 8 : value;
    bytes[at + 1] = value;
  }
  return bytes;
}
