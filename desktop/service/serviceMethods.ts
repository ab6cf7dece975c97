// The page's remote methods by name.

import type { ServiceToMain } from "../../src/coreHost/hostMessages.ts";
import { type JsonRecord, listOf, recordOf } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { parseThemeRecord } from "../../src/settings/themeRecord.ts";

export interface PortSweepOptions {
  readonly hosts: readonly string[];
  readonly ports: readonly number[];
  readonly connectTimeoutMs: number;
  readonly readMs: number;
  readonly concurrency: number;
}

/** What the search for plotters asks of this computer's network. */
export interface PlotterNetwork {
  lanLink(): unknown;
  sweep(options: PortSweepOptions): unknown;
  resolveHost(host: string): unknown;
  browseDnsSd(serviceType: string, timeoutMs: number): unknown;
  listenBeacons(timeoutMs: number): unknown;
}

/** What the methods use of the instrument service. */
export interface InstrumentMethods {
  configure(settings: JsonRecord): unknown;
  search(): PlotterNetwork;
  listUploadDays(): unknown;
}

export interface MethodSurroundings {
  /** Nothing before the service has started. */
  readonly instruments: InstrumentMethods | undefined;
  readonly toMain: (message: ServiceToMain) => void;
}

type Method = (around: MethodSurroundings, args: JsonRecord) => unknown;

const text = (value: unknown) => (typeof value === "string" ? value : "");
const number = (value: unknown) => (isFiniteNumber(value) ? value : 0);

const METHODS: Readonly<Record<string, Method>> = {
  "nmea.configure": ({ instruments }, args) => instruments?.configure(args),
  "nmea.lanLink": ({ instruments }) => instruments?.search().lanLink(),
  "nmea.sweep": ({ instruments }, args) =>
    instruments?.search().sweep({
      hosts: listOf(args.hosts).filter((host) => typeof host === "string"),
      ports: listOf(args.ports).filter(isFiniteNumber),
      connectTimeoutMs: number(args.connectTimeoutMs),
      readMs: number(args.readMs),
      concurrency: number(args.concurrency),
    }),
  "nmea.resolveHost": ({ instruments }, { host }) => instruments?.search().resolveHost(text(host)),
  "nmea.browseDnsSd": ({ instruments }, { serviceType, timeoutMs }) =>
    instruments?.search().browseDnsSd(text(serviceType), number(timeoutMs)),
  "nmea.listenBeacons": ({ instruments }, { timeoutMs }) => instruments?.search().listenBeacons(number(timeoutMs)),
  "nmea.listUploadDays": ({ instruments }) => instruments?.listUploadDays(),
  // A desktop has no serial or Bluetooth sources, and keeps no instrument log.
  "nmea.listSources": () => ({ sources: [] }),
  "nmea.exportLog": () => ({}),
  "alarm.sample": ({ toMain }, { level, ms }) => {
    if (typeof level !== "number" || typeof ms !== "number") throw new Error("alarm.sample: a level and a length");
    toMain({ type: "sample", level, ms });
  },
  "theme.set": ({ toMain }, args) => {
    toMain({ type: "theme", theme: parseThemeRecord(args) });
  },
};

/** Runs a method. Answers its value, null when it gives none; throws when there is no such method or when it fails. */
export async function callMethod(name: string, args: unknown, around: MethodSurroundings): Promise<unknown> {
  const method = Object.hasOwn(METHODS, name) ? METHODS[name] : undefined;
  if (method === undefined) throw new Error(`no such service method: ${name}`);
  return (await method(around, recordOf(args))) ?? null;
}
