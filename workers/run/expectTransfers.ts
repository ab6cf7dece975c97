/**
 * To be called first in a worker that hands memory over to other threads. The browser compiles code as if that never
 * happened, and at the first time throws all compiled code away: it had better happen before there is any.
 */
export function expectTransfers(): void {
  const buffer = new ArrayBuffer(1);
  structuredClone(buffer, { transfer: [buffer] });
}
