// Whether workers make themselves ready for what they will be asked while nobody waits for them yet. A page that lives for
// a minute is built without that: it would take longer than it saves.
declare const __QM_REHEARSES__: boolean | undefined;

export const REHEARSES = typeof __QM_REHEARSES__ !== "boolean" || __QM_REHEARSES__;
