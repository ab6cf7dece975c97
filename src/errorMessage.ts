/** What a log or a user is told of something thrown, which may be anything. */
export const errorMessage = (thrown: unknown): string => (thrown instanceof Error ? thrown.message : String(thrown));
