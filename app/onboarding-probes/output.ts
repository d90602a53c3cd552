/** Readers for what a probed process prints. */

const MAX_ERROR_LENGTH = 600;

/** The end of an output, where the reason of a failure usually stands. */
export const tail = (text: string): string => text.trim().slice(-MAX_ERROR_LENGTH);

/** The first line that isn't blank, or an empty string. */
export const firstLine = (text: string): string => text.trim().split('\n', 1)[0]?.trim() ?? '';
