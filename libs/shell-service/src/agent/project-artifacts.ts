import { lstat, mkdir, readlink, realpath, rmdir, symlink, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { artifactsDirectory } from '@zorlen/chat';
import { createKeyedQueue } from '@zorlen/core';

/**
 * Tools leave what they make in the project, also for a run that works in a checkout of its own. As long as its commands
 * run, they find it there under the same path.
 */
export class ProjectArtifacts {
  readonly #inOrder = createKeyedQueue();
  /** How many commands use the link, by its path. */
  readonly #users = new Map<string, number>();

  /** Returns the folder that the command has to read for it, and the end of that. Nothing in the project's own folder. */
  async show(
    projectRoot: string,
    checkout: string,
  ): Promise<{ readonly folder: string; hide(): Promise<void> } | undefined> {
    const project = await realpath(projectRoot);
    const folder = join(project, artifactsDirectory);
    // A link in its place could lead to anything on this computer.
    if (project === checkout || (await realpath(folder).catch(() => undefined)) !== folder) {
      return undefined;
    }
    const link = join(checkout, artifactsDirectory);
    const isShown = await this.#inOrder(link, async () => {
      if (!(await leadsTo(folder, link)) && !(await makeLink(folder, link))) return false;
      this.#users.set(link, (this.#users.get(link) ?? 0) + 1);
      return true;
    });
    if (!isShown) return undefined;
    return { folder, hide: () => this.#inOrder(link, () => this.#hide(folder, link)) };
  }

  async #hide(folder: string, link: string): Promise<void> {
    const left = this.#users.get(link)! - 1;
    if (left > 0) return void this.#users.set(link, left);
    this.#users.delete(link);
    if (!(await leadsTo(folder, link))) return; // a command has put something else there
    await unlink(link).catch(() => undefined);
    await rmdir(dirname(link)).catch(() => undefined); // unless it holds more
  }
}

async function leadsTo(folder: string, link: string): Promise<boolean> {
  return (await readlink(link).catch(() => undefined)) === folder;
}

/** Returns false where something else is in the way. */
async function makeLink(folder: string, link: string): Promise<boolean> {
  const parent = dirname(link);
  await mkdir(parent, { recursive: true });
  if ((await lstat(parent)).isSymbolicLink()) return false;
  return symlink(folder, link, 'junction').then(
    () => true,
    () => false,
  );
}
