// Loaded before the server: its clock goes ahead by so many milliseconds.
const aheadMs = Number(process.env.CLOCK_AHEAD_MS ?? 0);

if (aheadMs !== 0) {
  const RealDate = Date;
  globalThis.Date = class extends RealDate {
    constructor(...args) {
      super(...(args.length === 0 ? [RealDate.now() + aheadMs] : args));
    }
    static now() {
      return RealDate.now() + aheadMs;
    }
  };
}
