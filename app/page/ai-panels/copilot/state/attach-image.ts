import { detectImageType, IMAGE_HEADER_BYTES } from '../../../../shared/image-type';
import { createLogger } from '../../../foundation/logger';
import type { Copilot } from '../types';
import { watchConversation } from './conversation';
import { sendCopilotMessage } from './send-message';

const MAX_IMAGE_BYTES = 10 * 1024 * 1024;
const JPEG_QUALITY = 0.9;

const copilotImageTypes = ['image/png', 'image/jpeg', 'image/webp'];
const heicTypes = ['image/heic', 'image/heif'];
const heicExtension = /\.hei[cf]$/i;

/** The file input's `accept` attribute. */
export const copilotImageAccept = [...copilotImageTypes, ...heicTypes, '.heic', '.heif'].join();

const logger = createLogger('WatchlistCopilot');

/** Some systems report no type for a HEIC file. */
function isHeicImage({ type, name }: File): boolean {
  return heicTypes.includes(type.toLowerCase()) || heicExtension.test(name);
}

export function findImage(files: FileList): File | undefined {
  return [...files].find((file) => file.type.startsWith('image/') || isHeicImage(file));
}

/** Returns null when the file can't be converted. */
async function convertToJpeg(file: File): Promise<File | null> {
  try {
    // Loaded on demand: the decoder weighs megabytes.
    const { heicTo } = await import('heic-to');
    const type = 'image/jpeg';
    const jpeg = await heicTo({ blob: file, type, quality: JPEG_QUALITY });
    const name = file.name.replace(heicExtension, '') || 'screenshot';
    return new File([jpeg], `${name}.jpg`, { type });
  } catch (error) {
    logger.warn('Failed to convert a HEIC image:', error);
    return null;
  }
}

/** Returns the image in a supported format, or an error message. */
async function readImage(file: File): Promise<File | 'imageInvalid' | 'imageTooLarge'> {
  if (file.size > MAX_IMAGE_BYTES) return 'imageTooLarge';
  const header = await file.slice(0, IMAGE_HEADER_BYTES).arrayBuffer();
  const type = detectImageType(new Uint8Array(header));
  if (!type) return 'imageInvalid';
  if (type !== 'image/heic') return new File([file], file.name, { type });
  const jpeg = await convertToJpeg(file);
  if (!jpeg) return 'imageInvalid';
  return jpeg.size > MAX_IMAGE_BYTES ? 'imageTooLarge' : jpeg;
}

/** Checks a screenshot and sends it with the composer's text. */
export async function attachImage(copilot: Copilot, file: File | undefined): Promise<void> {
  const { chat } = copilot;
  const { t } = copilot.host.get();
  if (!file || chat.get().activeAbort || chat.get().convertingImage) return;
  const isSameConversation = watchConversation(copilot);
  chat.set({ errorText: null, convertingImage: true });
  // Reading fails for a folder or a deleted file.
  const image = await readImage(file).catch(() => 'imageInvalid' as const);
  if (!isSameConversation()) return;
  chat.set({ convertingImage: false });
  if (typeof image === 'string') return chat.set({ errorText: t(`copilot.import.${image}`) });

  chat.set({ importMode: true });
  await sendCopilotMessage(copilot, undefined, image);
}
