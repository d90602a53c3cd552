/** Parsers for the output of other processes. */

const MAX_ERROR_LENGTH = 600;

/** The end of the output, which usually contains the reason of a failure. */
export const tail = (text: string): string => text.trim().slice(-MAX_ERROR_LENGTH);

/** The first line that isn't blank, or an empty string. */
export const firstLine = (text: string): string => text.trim().split('\n', 1)[0]?.trim() ?? '';
