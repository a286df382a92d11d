import { signal } from '@preact/signals';
import { createSerialQueue, isNotFoundError, type Unsubscribe } from '@zorlen/core';
import { seemsBinary } from '@zorlen/filesystem/client';
import type { CheckedResult, CheckedWrite } from '@zorlen/types';
import { reasonOf } from '../reason-of.ts';
import { decodeText, encodeText, plainForm, type TextForm } from './text-form.ts';

/** What an editor needs of a project's files. */
export interface TextStore {
  sizeOf(path: string): Promise<number>;
  read(path: string): Promise<Uint8Array>;
  write(write: CheckedWrite): Promise<CheckedResult>;
  /** Calls `read` at once, and again whenever the file has changed. */
  follow(path: string, read: () => Promise<void>): Unsubscribe;
}

/** A text as it was found on the disk. */
export interface DiskText {
  readonly text: string;
  readonly form: TextForm;
  /** The digest of the file's bytes, not of the text. */
  readonly sha256: string;
}

export interface TextSelection {
  readonly fromLine: number;
  readonly toLine: number;
  readonly text: string;
}

export type TextState =
  | { readonly name: 'loading' | 'saved' | 'edited' }
  /** There is nothing to edit. */
  | { readonly name: 'closed'; readonly problem: string }
  /** The edit couldn't be written, which is tried again. */
  | { readonly name: 'failed'; readonly problem: string }
  /** Another program has changed the file since the edit began, or deleted it. Nothing is written until the person chooses. */
  | { readonly name: 'conflict'; readonly theirs: DiskText | undefined };

const PAUSE_MILLISECONDS = 150; // between two keys; then it is saved, and the model follows at once
const MAX_BYTES = 32 * 1024 * 1024; // nobody writes longer texts

type Found = DiskText | { readonly problem: string } | undefined;

/** A text that is edited while other programs may save the same file. What they have saved is never overwritten. */
export class TextFile {
  readonly path: string;
  readonly state = signal<TextState>({ name: 'loading' });
  /** Takes the place of what the editor shows. */
  readonly loaded = signal<DiskText | undefined>(undefined);
  /** Reads what is selected in the editor, while there is one. */
  readSelection: (() => TextSelection | undefined) | undefined;
  readonly #store: TextStore;
  readonly #inOrder = createSerialQueue();
  readonly #unfollow: Unsubscribe;
  /** What the edit began from. */
  #base: DiskText | undefined;
  #readEdit: (() => string) | undefined;
  #pause: ReturnType<typeof setTimeout> | undefined;

  constructor(path: string, store: TextStore) {
    this.path = path;
    this.#store = store;
    this.#unfollow = store.follow(path, () => this.#inOrder(() => this.#look()));
  }

  /** The text that the edit began from, or null where there was no file. */
  get baseText(): string | null {
    return this.#base?.text ?? null;
  }

  /** The text as the person has left it. */
  get text(): string {
    return this.#readEdit?.() ?? this.#base?.text ?? '';
  }

  /** The person has typed something. The text is read once it is saved. */
  edit(readText: () => string): void {
    this.#readEdit = readText;
    if (this.state.value.name !== 'conflict') this.state.value = { name: 'edited' };
    this.#saveSoon();
  }

  /** Saves at once. Answers whether the edit is on the disk. */
  async save(): Promise<boolean> {
    clearTimeout(this.#pause);
    await this.#inOrder(() => this.#write());
    return this.#readEdit === undefined;
  }

  /** Ends a conflict with the person's own text. */
  async keepMine(): Promise<boolean> {
    const { value: state } = this.state;
    if (state.name !== 'conflict') return false;
    this.#base = state.theirs;
    this.state.value = { name: 'edited' };
    return this.save();
  }

  /** Ends a conflict with what the other program has saved. */
  takeTheirs(): void {
    const { value: state } = this.state;
    if (state.name !== 'conflict') return;
    this.#readEdit = undefined;
    this.#show(state.theirs);
  }

  /** Gives up what isn't saved. */
  close(): void {
    clearTimeout(this.#pause);
    this.#unfollow();
  }

  async #look(): Promise<void> {
    const found = await this.#find();
    const { value: state } = this.state;
    const isAsKnown = found && 'text' in found ? found.sha256 === this.#base?.sha256 : false;
    if (this.#readEdit === undefined) {
      if (!isAsKnown || state.name === 'closed') this.#show(found);
      return;
    }
    if (found && 'problem' in found) return; // the next save tells what is wrong
    if (isAsKnown) {
      // The other program has only put the file in place anew.
      if (state.name !== 'conflict') return;
      this.state.value = { name: 'edited' };
      return this.#saveSoon();
    }
    this.#meet(found, this.#readEdit());
  }

  async #write(): Promise<void> {
    const readEdit = this.#readEdit;
    if (!readEdit || this.state.value.name === 'conflict') return;
    const text = readEdit();
    const form = this.#base?.form ?? plainForm;
    const data = encodeText(text, form);
    const { path } = this;
    const expectation = this.#base
      ? { path, expectedSha256: this.#base.sha256 }
      : { path, expected: null };
    try {
      const result = await this.#store.write({ path, data, preconditions: [expectation] });
      if (result.status === 'conflict') {
        const actual = result.conflicts[0]?.actual;
        this.#meet(actual ? await toDiskText(actual) : undefined, text);
        return;
      }
      this.#base = { text, form, sha256: await sha256Of(data) };
      this.#settle(readEdit, text);
    } catch (error) {
      this.state.value = { name: 'failed', problem: reasonOf(error) };
    }
  }

  /** The disk has another text than the edit began from. */
  #meet(theirs: DiskText | undefined, mine: string): void {
    if (theirs?.text === mine) {
      this.#base = theirs;
      this.#readEdit = undefined;
      this.state.value = { name: 'saved' };
    } else {
      clearTimeout(this.#pause);
      this.state.value = { name: 'conflict', theirs };
    }
  }

  /** The person may have typed on while the text was written. */
  #settle(written: () => string, text: string): void {
    if (this.#readEdit !== written || written() !== text) return this.#saveSoon();
    this.#readEdit = undefined;
    this.state.value = { name: 'saved' };
  }

  #show(found: Found): void {
    if (found && 'text' in found) {
      this.#base = found;
      this.loaded.value = found;
      this.state.value = { name: 'saved' };
    } else {
      this.#base = undefined;
      this.loaded.value = undefined;
      const problem = found?.problem ?? 'This file isn’t there any more.';
      this.state.value = { name: 'closed', problem };
    }
  }

  #saveSoon(): void {
    clearTimeout(this.#pause);
    this.#pause = setTimeout(() => void this.save(), PAUSE_MILLISECONDS);
  }

  async #find(): Promise<Found> {
    try {
      if ((await this.#store.sizeOf(this.path)) > MAX_BYTES) {
        return { problem: 'This file is too long to be edited.' };
      }
      const bytes = await this.#store.read(this.path);
      const text = seemsBinary(bytes) ? undefined : await toDiskText(bytes);
      return text ?? { problem: 'This file is no text.' };
    } catch (error) {
      return isNotFoundError(error) ? undefined : { problem: reasonOf(error) };
    }
  }
}

async function toDiskText(bytes: Uint8Array): Promise<DiskText | undefined> {
  const decoded = decodeText(bytes);
  return decoded && { ...decoded, sha256: await sha256Of(bytes) };
}

async function sha256Of(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>);
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
