import { createLogger } from '../../../foundation/logger';
import type { Copilot } from '../types';
import { watchConversation } from './conversation';
import { sendCopilotMessage } from './send-message';

const MAX_IMAGE_BYTES = 10 * 1024 * 1024;
const JPEG_QUALITY = 0.9;

const copilotImageTypes = ['image/png', 'image/jpeg', 'image/webp'];
const heicTypes = ['image/heic', 'image/heif'];
const heicExtension = /\.hei[cf]$/i;

/** The filter of the file chooser. */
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
    // The decoder weighs megabytes.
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

/** Checks a screenshot and sends it with the composer's text. */
export async function attachImage(copilot: Copilot, file: File | undefined): Promise<void> {
  const { chat } = copilot;
  const { t } = copilot.host.get();
  if (!file || chat.get().activeAbort || chat.get().convertingImage) return;
  const refuse = (reason: 'imageInvalid' | 'imageTooLarge') =>
    chat.set({ errorText: t(`copilot.import.${reason}`) });
  chat.set({ errorText: null });

  let image: File | null = file;
  if (isHeicImage(file)) {
    if (file.size > MAX_IMAGE_BYTES) return refuse('imageTooLarge');
    const isSameConversation = watchConversation(copilot);
    chat.set({ convertingImage: true });
    image = await convertToJpeg(file);
    if (!isSameConversation()) return;
    chat.set({ convertingImage: false });
  }
  if (!image || !copilotImageTypes.includes(image.type)) return refuse('imageInvalid');
  if (image.size > MAX_IMAGE_BYTES) return refuse('imageTooLarge');

  chat.set({ importMode: true });
  await sendCopilotMessage(copilot, undefined, image);
}
