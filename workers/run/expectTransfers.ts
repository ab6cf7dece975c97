/**
 * To be called first in a worker that hands memory over to other threads. The browser compiles code as if memory that
 * several arrays share were never handed over, and at the first time throws all compiled code away: it had better happen
 * before there is any.
 */
export function expectTransfers(): void {
  const { buffer } = new Uint8Array(new Uint8Array(1).buffer);
  structuredClone(buffer, { transfer: [buffer] });
}
