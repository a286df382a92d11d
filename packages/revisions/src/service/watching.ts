import { after, every } from '@zorlen/core';
import { qivPathPolicy } from '@zorlen/filesystem';
import type { EndWatch, FileSystemProvider, WatchEvent } from '@zorlen/types';

/** Programs write several files at once, and editors write one several times. */
const deliveryMilliseconds = 100;

/** How often a folder is looked through that the system can't watch, such as one on some network disks. */
const lookMilliseconds = 60_000;

/** Settles once the watch is open. Without paths, any file may have changed. */
export async function watchCheckout(
  files: Pick<FileSystemProvider, 'watch'>,
  changed: (paths?: readonly string[]) => void,
  warn: (message: string, error: unknown) => void,
): Promise<EndWatch> {
  try {
    return await follow(files, changed);
  } catch (error) {
    warn('This folder cannot be watched, so it is looked through every minute.', error);
    return every(lookMilliseconds, changed);
  }
}

async function follow(
  files: Pick<FileSystemProvider, 'watch'>,
  changed: (paths?: readonly string[]) => void,
): Promise<EndWatch> {
  let paths: Set<string> | undefined = new Set();
  let callOff: (() => void) | undefined;
  const deliver = () => {
    callOff = undefined;
    const reported = paths;
    paths = new Set();
    changed(reported && [...reported]);
  };
  const end = await files.watch?.({ paths: [''], recursive: true }, (event) => {
    const written = pathsOf(event);
    if (!written) paths = undefined;
    const versioned = written?.filter((path) => qivPathPolicy.classify(path).versioned);
    if (versioned?.length === 0) return;
    for (const path of versioned ?? []) paths?.add(path);
    callOff ??= after(deliveryMilliseconds, deliver);
  });
  return async () => {
    callOff?.();
    await end?.();
  };
}

/** Returns nothing when events were lost. */
function pathsOf(event: WatchEvent): string[] | undefined {
  switch (event.type) {
    case 'reset':
      return undefined;
    case 'rename':
      return [event.oldPath, event.newPath];
    default:
      return [event.path];
  }
}
