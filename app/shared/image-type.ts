/** Detects image types by their first bytes, since file names and MIME types can be wrong. */

export type ImageType = 'image/png' | 'image/jpeg' | 'image/webp' | 'image/heic';

/** How many of a file's first bytes `detectImageType` needs. */
export const IMAGE_HEADER_BYTES = 12;

/** In hex. A HEIC file has its brand after "ftyp": "hei…", "hev…", "mif1" or "msf1". */
const signatures: [pattern: RegExp, type: ImageType][] = [
  [/^89504e470d0a1a0a/, 'image/png'],
  [/^ffd8ff/, 'image/jpeg'],
  [/^52494646.{8}57454250/, 'image/webp'],
  [/^.{8}66747970(?:6865(?:69|76)|6d696631|6d736631)/, 'image/heic'],
];

/** Returns null for any other type. */
export function detectImageType(bytes: Uint8Array): ImageType | null {
  const header = [...bytes.subarray(0, IMAGE_HEADER_BYTES)]
    .map((byte) => byte.toString(16).padStart(2, '0'))
    .join('');
  return signatures.find(([pattern]) => pattern.test(header))?.[1] ?? null;
}
