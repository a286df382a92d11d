import { assertRootedPath, codeOf, concatBytes, sameBytes } from '@zorlen/core';
import type { CheckedResult, FileSystemProvider } from '@zorlen/types';
import { FileSystemError, ifAny, refusal, withCheckedWriteApplicationState } from '../errors.ts';
import { PathQueue } from '../path-queue.ts';
import { assertDeletable, assertKeepsProject } from './project-file-guard.ts';

const maximumCheckedPreconditions = 64;
/** The size of the new bytes and all expected ones together, since they are sent in one message. */
const maximumCheckedBytes = 64 * 1024 * 1024;
/** How often text is appended anew to a file that others keep changing. */
const APPEND_ATTEMPTS = 5;

export interface ToolCheckedDelete {
  readonly path: string;
  readonly preconditions: readonly {
    readonly path: string;
    /** Null stands for no file. */
    readonly expected: Uint8Array | string | null;
  }[];
}

export interface ToolCheckedWrite extends ToolCheckedDelete {
  readonly data: Uint8Array | string;
}

interface Precondition {
  readonly path: string;
  readonly expected: Uint8Array | null;
}

/** What a file is to hold; null deletes it. */
type NewContent = Uint8Array | null;

/**
 * Changes files on behalf of one tool call, and never breaks the files that make a project. The changes of a path run
 * one after another, and none begins once the call is aborted.
 */
export class FileChanges {
  readonly #provider: FileSystemProvider;
  readonly #signal: AbortSignal | undefined;
  readonly #queue = new PathQueue();

  constructor(provider: FileSystemProvider, signal: AbortSignal | undefined) {
    this.#provider = provider;
    this.#signal = signal;
  }

  async writeFile(spelled: string, data: Uint8Array | string): Promise<void> {
    const path = assertRootedPath(spelled);
    const bytes = bytesOf(data);
    await this.#queue.run(path, async () => {
      assertKeepsProject(path, bytes);
      this.#signal?.throwIfAborted();
      await this.#provider.writeFile(path, bytes);
    });
  }

  async writeFileChecked(write: ToolCheckedWrite): Promise<CheckedResult> {
    const path = assertRootedPath(write.path);
    const data = bytesOf(write.data);
    const preconditions = canonicalPreconditions(write);
    assertCheckedBounds(preconditions, data.length);
    if (!expectationOf(path, preconditions)) {
      throw new TypeError('Checked writes require a destination precondition.');
    }
    return this.#queue.run(path, () => this.#change(path, data, preconditions));
  }

  async deleteFileChecked(deletion: ToolCheckedDelete): Promise<CheckedResult> {
    const path = assertRootedPath(deletion.path);
    const preconditions = canonicalPreconditions(deletion);
    assertCheckedBounds(preconditions, 0);
    assertDeletable(path);
    if (!expectationOf(path, preconditions)) {
      throw new TypeError('Checked deletes require a destination precondition.');
    }
    return this.#queue.run(path, () => this.#change(path, null, preconditions));
  }

  async deleteFile(spelled: string): Promise<void> {
    const path = assertRootedPath(spelled);
    assertDeletable(path);
    await this.#queue.run(path, async () => {
      const { type } = await this.#provider.lstat(path); // a link to a folder is no folder
      this.#signal?.throwIfAborted();
      await (type === 'dir' ? this.#provider.rmdir(path) : this.#provider.unlink(path));
    });
  }

  /** Keeps the bytes that are there, whatever they are, and what others append meanwhile. */
  async appendFile(spelled: string, content: string): Promise<void> {
    const path = assertRootedPath(spelled);
    const addition = bytesOf(content);
    await this.#queue.run(path, async () => {
      for (let attempt = 1; attempt <= APPEND_ATTEMPTS; attempt += 1) {
        const expected = await this.#currentBytes(path);
        const data = concatBytes([expected ?? new Uint8Array(), addition]);
        const { status } = await this.#change(path, data, [{ path, expected }]);
        if (status !== 'conflict') return;
      }
      throw refusal('EBUSY', 'the file keeps changing while text is appended to it', path);
    });
  }

  /** Writes over the expected bytes and no others. */
  replace(path: string, expected: Uint8Array, data: Uint8Array): Promise<CheckedResult> {
    return this.#queue.run(path, () => this.#change(path, data, [{ path, expected }]));
  }

  /** Replaces bytes that somebody has looked at: they are never compared first and written after. */
  replaceReviewed(path: string, expected: Uint8Array, data: Uint8Array): Promise<CheckedResult> {
    return this.#queue.run(path, async () => {
      const result = await this.#changeAtOnce(path, data, [{ path, expected }]);
      if (result) return result;
      const message = 'Reviewed edits require atomic checked-write authority.';
      const unsupported = new FileSystemError('CHECKED_WRITE_UNSUPPORTED', message);
      throw withCheckedWriteApplicationState(unsupported, 'known-not-applied');
    });
  }

  async #change(
    path: string,
    data: NewContent,
    preconditions: readonly Precondition[],
  ): Promise<CheckedResult> {
    return (
      (await this.#changeAtOnce(path, data, preconditions)) ??
      (await this.#compareAndChange(path, data, preconditions))
    );
  }

  /** The provider's own checked change, or nothing where it has none. */
  async #changeAtOnce(
    path: string,
    data: NewContent,
    preconditions: readonly Precondition[],
  ): Promise<CheckedResult | undefined> {
    if (data) assertKeepsProject(path, data);
    this.#signal?.throwIfAborted();
    try {
      return data
        ? await this.#provider.writeFileChecked?.({ path, data, preconditions })
        : await this.#provider.deleteFileChecked?.({ path, preconditions });
    } catch (error) {
      if (codeOf(error) === 'CHECKED_WRITE_UNSUPPORTED') return undefined;
      throw error;
    }
  }

  /** Only the queue guards what lies between the comparison and the change, so others may get in between. */
  async #compareAndChange(
    path: string,
    data: NewContent,
    preconditions: readonly Precondition[],
  ): Promise<CheckedResult> {
    const found = await Promise.all(preconditions.map(({ path }) => this.#currentBytes(path)));
    const conflicts = preconditions
      .map(({ path }, index) => ({ path, actual: found[index] ?? null }))
      .filter(({ actual }, index) => !isSameContent(actual, preconditions[index]!.expected));
    if (conflicts.length > 0) return { status: 'conflict', conflicts };

    const { expected: current } = expectationOf(path, preconditions)!;
    if (isSameContent(current, data)) {
      return { status: 'unchanged', content: current ?? new Uint8Array() };
    }
    this.#signal?.throwIfAborted();
    if (data) await this.#provider.writeFile(path, data);
    else await this.#provider.unlink(path);
    const content = data ? await this.#provider.readFile(path) : new Uint8Array();
    return { status: 'applied', content };
  }

  async #currentBytes(path: string): Promise<Uint8Array | null> {
    return (await ifAny(this.#provider.readFile(path))) ?? null;
  }
}

function bytesOf(content: Uint8Array | string): Uint8Array {
  return typeof content === 'string' ? new TextEncoder().encode(content) : content;
}

function canonicalPreconditions({ preconditions }: ToolCheckedDelete): Precondition[] {
  return preconditions.map(({ path, expected }) => ({
    path: assertRootedPath(path),
    expected: expected === null ? null : bytesOf(expected),
  }));
}

function expectationOf(
  path: string,
  preconditions: readonly Precondition[],
): Precondition | undefined {
  return preconditions.find((precondition) => precondition.path === path);
}

function assertCheckedBounds(preconditions: readonly Precondition[], dataBytes: number): void {
  if (preconditions.length < 1 || preconditions.length > maximumCheckedPreconditions) {
    throw new TypeError(
      `Checked mutations require 1-${maximumCheckedPreconditions} preconditions.`,
    );
  }
  const expectedBytes = preconditions.map(({ expected }) => expected?.length ?? 0);
  if (expectedBytes.reduce((sum, bytes) => sum + bytes, dataBytes) > maximumCheckedBytes) {
    throw new TypeError(`Checked mutation request exceeds ${maximumCheckedBytes} bytes.`);
  }
}

function isSameContent(first: Uint8Array | null, second: Uint8Array | null): boolean {
  return first && second ? sameBytes(first, second) : first === second;
}
