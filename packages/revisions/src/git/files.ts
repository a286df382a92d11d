import { lstat, readFile, realpath } from 'node:fs/promises';

export async function existsAt(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined)) !== undefined;
}

/** Returns nothing when there is no such file. */
export async function textAt(path: string): Promise<string | undefined> {
  return readFile(path, 'utf8').catch(() => undefined);
}

export async function realPathOf(path: string): Promise<string> {
  return realpath(path).catch(() => path);
}
