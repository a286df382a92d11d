import { constants } from 'node:fs';
import { lstat, mkdir, open, realpath, type FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { artifactsDirectory } from '@zorlen/chat';

/** Where the whole outputs of commands lie in a project. */
export const shellLogDirectory = `${artifactsDirectory}/shell`;

export interface CommandLog {
  readonly handle: FileHandle;
  readonly path: string;
}

/** Creates a log. It never leaves the project, whatever links somebody has put there. */
export async function openLog({
  root,
  name,
}: {
  readonly root: string;
  readonly name: string;
}): Promise<CommandLog> {
  const folder = join(await realpath(root), ...shellLogDirectory.split('/'));
  await mkdir(folder, { recursive: true });
  if ((await lstat(folder)).isSymbolicLink() || (await realpath(folder)) !== folder) {
    throw new Error(`${shellLogDirectory} is not a plain directory inside the project.`);
  }
  const path = join(folder, name);
  const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = constants;
  return { path, handle: await open(path, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0o600) };
}
