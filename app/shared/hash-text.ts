export function hashToNumber(text: string): number {
  let hash = 0;
  for (let index = 0; index < text.length; index += 1) {
    hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  }
  return Math.abs(hash);
}

/** A short hash, good enough to detect a changed text. */
export const hashText = (text: string): string => hashToNumber(text).toString(36);
