import { sep } from 'node:path';
import { assertRootedPath, CodedError, isNotFoundError, VirtualPathError } from '@zorlen/core';
import type { ProjectFiles } from '@zorlen/kestrelio/host';
import type { KernelRuntime, ModelFiles, WrittenFile } from '@zorlen/runtime';
import { FilesWantedError } from '@zorlen/runtime/kernel-services';
import type { SmlibKernelContext } from './context.ts';

/**
 * Runs a model that reaches its project's files by path. The library's calls can't wait for a file, so a run that asks for
 * one that isn't at hand fails, and the model runs again with it.
 */
export async function withProjectFiles<Result>(
  entryPath: string,
  runtime: KernelRuntime,
  { host: { _useProjectFiles } }: SmlibKernelContext,
  run: (files: FilesOfRun, runtime: KernelRuntime) => Promise<Result>,
): Promise<Result> {
  const known = await runtime.readModelFiles(entryPath);
  const { dependencies } = await runtime.bundler.bundle(entryPath);
  const files = new FilesOfRun(known, dependencies);
  _useProjectFiles(files);
  // A module that has run before may hold what it read then.
  const execute: KernelRuntime['execute'] = (code, options) =>
    runtime.execute(code, known.size > 0 ? { fresh: true } : options);
  const running = run(files, { ...runtime, execute });
  await running.catch(() => undefined);
  _useProjectFiles(null);
  if (files.wanted.size > 0) throw new FilesWantedError([...files.wanted]);
  return running;
}

/** What a model writes stays here until its build is shown. */
export class FilesOfRun implements ProjectFiles {
  /** What the model asked for in vain. */
  readonly wanted = new Set<string>();
  readonly #known: ModelFiles;
  readonly #sources: ReadonlySet<string>;
  readonly #read = new Set<string>();
  readonly #written = new Map<string, Uint8Array>();

  constructor(known: ModelFiles, sources: readonly string[]) {
    this.#known = known;
    this.#sources = new Set(sources.map(spellingOf));
  }

  get written(): readonly WrittenFile[] {
    return Array.from(this.#written, ([path, content]) => ({ path, content }));
  }

  readFile(given: string): Uint8Array {
    const path = toRootedPath(given);
    const content = this.#written.get(path) ?? this.#known.get(path);
    if (content === undefined) {
      this.wanted.add(path);
      throw new CodedError('EAGAIN', `"${path}" is being read`);
    }
    if (isNotFoundError(content)) {
      const message = `The file "${path}" isn't in the project. Paths count from the project's folder.`;
      throw new CodedError('ENOENT', message);
    }
    if (content instanceof Error) throw content;
    this.#read.add(spellingOf(path));
    return content;
  }

  writeFile(given: string, contents: Uint8Array | string): void {
    const path = toRootedPath(given);
    const spelling = spellingOf(path);
    const refuse = (reason: string) => {
      throw new CodedError('EACCES', `the model can't write "${path}": ${reason}`);
    };
    if (/(?:^|\/)(?:\.|node_modules(?:\/|$))/.test(spelling))
      refuse('it lies in a folder for programs');
    if (this.#sources.has(spelling)) refuse('the model is made from it');
    if (this.#read.has(spelling) && !this.#written.has(path)) {
      refuse('the model has read it, so each build would change the next');
    }
    const bytes = typeof contents === 'string' ? new TextEncoder().encode(contents) : contents;
    this.#written.set(path, bytes.slice());
  }
}

function toRootedPath(path: string): string {
  try {
    return assertRootedPath(path.replaceAll(sep, '/'));
  } catch (error) {
    if (!(error instanceof VirtualPathError)) throw error;
    const message = `"${path}" isn't in the project, and models reach no other files`;
    throw new CodedError('EACCES', message, { cause: error });
  }
}

/** Many disks take other spellings for the same file. */
function spellingOf(path: string): string {
  return path.toLowerCase();
}
