import { constants } from 'node:fs';
import { open, realpath, type FileHandle } from 'node:fs/promises';
import { artifactsDirectory } from '@zorlen/chat';
import { makeRoomFor } from '@zorlen/filesystem/location';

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
  const path = await makeRoomFor(await realpath(root), `${shellLogDirectory}/${name}`);
  const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = constants;
  return { path, handle: await open(path, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0o600) };
}
