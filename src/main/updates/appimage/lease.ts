import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { lockDescriptor } from '@zorlen/filesystem/file-lock';

/**
 * Holds off every other process that would write beside the image. It fails at once when one does. Returns the way to
 * give it back.
 */
export async function acquireAppImageLease(current: string): Promise<() => Promise<void>> {
  const { O_CREAT, O_NOFOLLOW, O_RDWR } = constants;
  const file = await open(`${current}.update-lock`, O_RDWR | O_CREAT | O_NOFOLLOW, 0o600);
  try {
    const { uid, mode, nlink, ...stats } = await file.stat();
    const isPrivate = uid === process.getuid!() && (mode & 0o77) === 0 && nlink === 1;
    if ((mode & constants.S_IFMT) !== constants.S_IFREG || !isPrivate) {
      throw new Error('AppImage update lock must be a private regular file', { cause: stats });
    }
    await lockDescriptor(file.fd);
  } catch (error) {
    await file.close();
    throw error;
  }
  let released: Promise<void> | undefined;
  return () => (released ??= file.close());
}
