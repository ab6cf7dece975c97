// What a worker does with errors that nothing caught, and with messages that it cannot read.

/** `lost`: a request came that could not be read; which one is not known. */
export function installErrorHooks(worker: string, lost?: () => void): void {
  addEventListener("error", (event) => {
    event.preventDefault();
    console.error(`${worker}:`, event.error ?? event.message);
  });
  addEventListener("unhandledrejection", (event) => {
    event.preventDefault();
    console.error(`${worker}:`, event.reason);
  });
  addEventListener("messageerror", () => {
    console.error(`${worker}: a request could not be read (messageerror)`);
    lost?.();
  });
}
