// What a phone answers its page, by method. What it would show or hand to other applications it says instead.
import { writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { plotterSearchIo, SEARCH_METHODS } from "../../node/plotterNetwork.ts";
import { b64url, utf8 } from "../../src/bytes.ts";
import { asText, type JsonRecord, listOf, recordOf } from "../../src/json.ts";
import type { PhoneWatch } from "../../src/phone/phoneMessages.ts";
import type { Phone } from "./phone.ts";
import { PHONE_DEVICES } from "./phoneDevices.ts";

/** A failure that the page tells apart by its code. */
export class PhoneError extends Error {
  readonly code: string;

  /**
   * With one argument the code doubles as the message, so an error thrown with a bare code still
   * reads as something in a log.
   */
  constructor(code: string, message = code) {
    super(message);
    this.code = code;
  }
}

/**
 * The arguments come as the page sent them, so each entry narrows its own. A result may be a
 * promise, as with the upload steps.
 */
export type PhoneCall = (args: JsonRecord) => unknown;

const text = (value: unknown) => asText(value) ?? "";

/** `folder`: where files go that the page hands to other applications. */
export function phoneCalls(
  phone: Phone,
  folder: string,
  say: (words: string) => void,
): Readonly<Record<string, PhoneCall>> {
  const search = plotterSearchIo();
  const searching = Object.entries(SEARCH_METHODS).map(([method, run]): [string, PhoneCall] => [
    `nmea.${method}`,
    (args) => run(search, args),
  ]);
  // Anything but an `ok` of exactly true becomes a rejection. It is a plain Error with the
  // answer's text and carries no code, unlike a refused watch.
  const logStep = async (request: JsonRecord) => {
    const { ok, result, error } = await phone.logs.upload(request);
    if (ok !== true) throw new Error(text(error));
    return result;
  };
  // Parts of files by the name the page gave, kept between calls: "file.sharePart" fills it,
  // "file.share" empties it.
  const shared = new Map<string, Uint8Array[]>();
  return {
    "watch.arm": (args) => {
      const refusal = phone.arm(phoneWatch(args));
      // Null means that the watch was taken; any other answer is itself the code that the page
      // reads.
      if (refusal !== null) throw new PhoneError(refusal);
    },
    "watch.disarm": () => phone.disarm(),
    "watch.state": () => phone.state,
    logEvent: ({ kind, source, data, t }) => phone.logs.event(kind, recordOf(data), { source: text(source), t }),
    readLog: (read) => phone.logs.read(read),
    "track.rows": ({ mark }) => phone.track.rows(asText(mark)),
    "display.setImmersive": ({ on }) => say(on === true ? "the system's bars are hidden" : "the system's bars show"),
    "display.setSystemBarsTone": ({ tone }) => say(`the system's bars are ${text(tone)}`),
    "display.bottomGestureInset": () => ({ cssPx: 0 }),
    "display.shareLink": ({ url, title }) => say(`shared: ${text(title)} ${text(url)}`),
    "settings.blocking": () => phone.blocking,
    "settings.open": ({ setting }) => phone.openSetting(text(setting)),
    // Nobody could push to a phone without a body.
    "push.allow": () => ({ allowed: false }),
    "push.token": () => ({ token: null }),
    "push.settings": () => say("the settings of notifications are open"),
    "nmea.configure": (args) => phone.instruments(args.enabled === true ? args : null),
    "nmea.usbDevices": () => ({ devices: PHONE_DEVICES.usb }),
    "nmea.listSources": () => PHONE_DEVICES,
    "nmea.listUploadDays": () => logStep({ action: "list" }),
    "nmea.uploadLogDay": (opts) => logStep({ action: "day", opts }),
    ...Object.fromEntries(searching),
    "file.sharePart": ({ filename, b64, append }) => {
      const name = text(filename);
      // A part without `append` starts the file anew and drops what an unfinished share left. A,
      // then B with `append`, gives [A, B]; a C without it then gives [C].
      const before = append === true ? (shared.get(name) ?? []) : [];
      // Each part is decoded by itself, so each must be whole base64 and not a cut through a group
      // of four characters.
      shared.set(name, [...before, Buffer.from(text(b64), "base64")]);
    },
    "file.share": ({ filename, title, written, path }) => {
      const name = text(filename);
      // Parts are joined in the order they came, and a name without parts gives an empty file.
      // Unless `written` is true, the bytes come from a stored log.
      const bytes =
        written === true ? Buffer.concat(shared.get(name) ?? []) : phone.logs.bytesOf("nmea", basename(text(path)));
      shared.delete(name);
      // Only the last piece of the name counts: "a/b.txt" is written as "b.txt", an empty name as
      // "file".
      const file = join(folder, basename(name) || "file");
      // The mode applies only when the file is created; one that exists is overwritten and keeps
      // its own.
      writeFileSync(file, bytes, { mode: 0o600 });
      say(`shared: ${text(title)}, ${file}`);
    },
    "diagnostics.exits": () => ({ exits: [] }),
    "diagnostics.log": ({ lines }) => {
      const name = listOf(phone.logs.read({}).names).at(-1);
      // Without any log the answer is an empty text, not an error.
      const last = name === undefined ? [] : listOf(phone.logs.read({ name, back: true, lines }).lines);
      return { log: b64url(utf8(last.join("\n"))) };
    },
  };
}

/**
 * Flags count only when exactly true: 1 or "true" gives false.
 */
function phoneWatch({ title, body, anchor, grounding, sounder, source, sourceKey }: JsonRecord): PhoneWatch {
  return {
    ...{ title: text(title), body: text(body) },
    ...{ anchor: anchor === true, grounding: grounding === true, sounder: sounder === true },
    ...{ source: asText(source), sourceKey: asText(sourceKey) },
  };
}
