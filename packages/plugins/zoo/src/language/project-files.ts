import { assertRootedPath } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';

/** Lets the language library read the project while a program runs. It has no other way to files. */
export class FileSystemManager {
  readonly filesystem: KernelRuntime['filesystem'];

  constructor(filesystem: KernelRuntime['filesystem']) {
    this.filesystem = filesystem;
  }

  async readFile(path: string): Promise<Uint8Array> {
    return this.filesystem.readFile(this.resolvePath(path));
  }

  async exists(path: string): Promise<boolean> {
    return this.filesystem.exists(this.resolvePath(path));
  }

  /** The names in a folder, as the text of a JSON list. */
  async getAllFiles(path: string): Promise<string> {
    const names = await this.filesystem.readdir(this.resolvePath(path));
    const nested = names.find((name) => name.includes('/'));
    if (nested !== undefined) {
      throw new Error(
        `FileSystemManager.getAllFiles: the KCL library expects single-segment file names from a directory listing, not "${nested}"`,
      );
    }
    return JSON.stringify(names);
  }

  /** The library may begin a project path with a slash. */
  resolvePath(path: string): string {
    return assertRootedPath(path.replace(/^\//, ''));
  }
}
