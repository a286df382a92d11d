import { signal } from '@preact/signals';
import { createSerialQueue, type Unsubscribe } from '@zorlen/core';
import type { CheckedResult, CheckedWrite } from '@zorlen/types';
import { reasonOf } from '../reason-of.ts';
import { CrashCopy, type UnsavedText } from './crash-copy.ts';
import { findText, sha256Of, type DiskText, type FileReader, type FoundText } from './disk-text.ts';
import { mergeAroundMine, mergeEdits } from './merge-edits.ts';
import { encodeText, plainForm } from './text-form.ts';

/** What an editor needs of a project's files. */
export interface TextStore extends FileReader {
  write(write: CheckedWrite): Promise<CheckedResult>;
  /** Keeps what another program has saved in the history, before it is replaced. */
  keepSaved?(path: string): Promise<void>;
  /** Calls `read` at once, and again whenever the file has changed. */
  follow(path: string, read: () => Promise<void>): Unsubscribe;
  /** What an earlier page couldn't save before it ended. It is told once. */
  leftUnsaved(path: string): Promise<UnsavedText | undefined>;
  /** Has the text outlast this page, until there is none. */
  keepUnsaved(path: string, unsaved: UnsavedText | undefined): Promise<void>;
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
  | TextConflict;

/** Another program has changed the same lines since the edit began, or deleted the file. Nothing is written until the person chooses. */
export interface TextConflict {
  readonly name: 'conflict';
  readonly theirs: DiskText | undefined;
  /** The person's lines that both have changed, if they are known. */
  readonly lines: readonly number[];
  /** The person looks at both texts, and neither changes by itself. */
  readonly isCompared: boolean;
}

const PAUSE_MILLISECONDS = 150; // between two keys; then it is saved, and the model follows at once
const RETRY_MILLISECONDS = 2000; // the disk may have room again, or the drive be back
const NO_FILE = '0'.repeat(64); // the digest of a text that was never on the disk
const REPLACE_MILLISECONDS = 500; // some programs delete or empty a file and then write it anew

/** A text that is edited while other programs may save the same file. What they have saved is never overwritten. */
export class TextFile {
  readonly path: string;
  readonly state = signal<TextState>({ name: 'loading' });
  /** Takes the place of what the editor shows. */
  readonly loaded = signal<{ readonly text: string } | undefined>(undefined);
  /** Reads what is selected in the editor, while there is one. */
  readSelection: (() => TextSelection | undefined) | undefined;
  readonly #store: TextStore;
  readonly #inOrder = createSerialQueue();
  readonly #unfollow: Unsubscribe;
  readonly #crashCopy: CrashCopy;
  /** What the edit began from. */
  #base: DiskText | undefined;
  /** The digests of what was sent to the disk since then. Its answer may have been lost with the connection. */
  readonly #sent = new Set<string>();
  #readEdit: (() => string) | undefined;
  /** The conflict that the person ends with their own text. What others save meanwhile is no part of what they have given up. */
  #decided: TextConflict | undefined;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #isClosed = false;

  constructor(path: string, store: TextStore) {
    this.path = path;
    this.#store = store;
    this.#crashCopy = new CrashCopy(
      () =>
        this.#readEdit && {
          text: this.#readEdit(),
          base: this.#base,
          sent: Array.from(this.#sent),
        },
      (unsaved) => store.keepUnsaved(path, unsaved),
    );
    this.#unfollow = store.follow(path, () => this.#inTurn(() => this.#look()));
  }

  /** The text that the edit began from, or null where there was no file. */
  get baseText(): string | null {
    return this.#base?.text ?? null;
  }

  /** The text as the person has left it. */
  get text(): string {
    return this.#readEdit?.() ?? this.#base?.text ?? '';
  }

  get isCompared(): boolean {
    const { value: state } = this.state;
    return state.name === 'conflict' && state.isCompared;
  }

  /** The person has typed something. The text is read once it is saved. */
  edit(readText: () => string): void {
    this.#readEdit = readText;
    if (this.state.value.name !== 'conflict') this.state.value = { name: 'edited' };
    this.#crashCopy.renewSoon();
    this.#saveSoon();
  }

  /** Saves at once. Answers whether the edit is on the disk. */
  async save(): Promise<boolean> {
    clearTimeout(this.#pause);
    await this.#inTurn(() => this.#write());
    return this.#readEdit === undefined;
  }

  /** Begins to compare the texts of a conflict, which then differ only where both sides changed them, or goes back to writing. */
  compare(isCompared: boolean): void {
    const { value: state } = this.state;
    if (state.name !== 'conflict' || !state.theirs) return;
    if (isCompared) {
      this.#takeAroundMine(state.theirs);
      this.loaded.value = { text: this.text };
    }
    this.state.value = { ...state, isCompared };
    this.#saveSoon();
  }

  /** Ends a conflict with the person's own text. */
  async keepMine(): Promise<boolean> {
    const { value: state } = this.state;
    if (state.name !== 'conflict') return false;
    this.#decided = state;
    try {
      if (state.theirs) await this.#store.keepSaved?.(this.path);
      if (this.state.value === state) {
        const before = this.#base;
        this.#beginFrom(state.theirs);
        // The whole drive may be away. What comes back with it was known to the person when they edited it.
        if (!state.theirs && before) this.#sent.add(before.sha256);
        this.state.value = { name: 'edited' };
      }
    } finally {
      this.#decided = undefined;
      void this.#inTurn(() => this.#look());
    }
    return this.save();
  }

  /** Ends a conflict with what the other program has saved. */
  takeTheirs(): void {
    const { value: state } = this.state;
    if (state.name !== 'conflict') return;
    this.#readEdit = undefined;
    this.#show(state.theirs);
    void this.save(); // only the copy is left to remove
  }

  /** Gives up what isn't saved. */
  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#pause);
    this.#crashCopy.stop();
    this.#unfollow();
  }

  #inTurn(task: () => Promise<void>): Promise<void> {
    return this.#inOrder(async () => {
      await task();
      const { name } = this.state.value;
      if (!this.#readEdit) await this.#crashCopy.remove();
      else if (name === 'conflict' || name === 'failed') await this.#crashCopy.renew();
      else await this.#crashCopy.renewIfThere();
    });
  }

  async #look(): Promise<void> {
    if (this.state.value.name === 'loading') await this.#resume();
    const found = await this.#find();
    if (this.#readEdit) {
      const { name } = this.state.value;
      if (!found || 'text' in found) this.#compareWith(found);
      else if (name === 'loading') this.state.value = { name: 'failed', problem: found.problem };
      return; // otherwise, the next save tells what is wrong
    }
    const isAsKnown = found && 'text' in found ? found.sha256 === this.#base?.sha256 : false;
    if (!isAsKnown || this.state.value.name === 'closed') this.#show(found);
  }

  /** Goes on with what an earlier page had to leave. */
  async #resume(): Promise<void> {
    const left = await this.#store.leftUnsaved(this.path);
    if (!left) return;
    this.#base = left.base;
    for (const sha256 of left.sent ?? []) this.#sent.add(sha256);
    this.#readEdit = () => left.text;
    await this.#crashCopy.renew();
  }

  async #write(): Promise<void> {
    const { value: state } = this.state;
    // The person may have changed the lines in question back.
    if (state.name === 'conflict' && !state.isCompared) this.#compareWith(state.theirs);
    const readEdit = this.#readEdit;
    if (!readEdit || this.state.value.name === 'conflict') return;
    const text = readEdit();
    const form = this.#base?.form ?? plainForm;
    const data = encodeText(text, form);
    const sha256 = await sha256Of(data);
    this.#sent.add(sha256);
    await this.#crashCopy.renewIfThere();
    const { path } = this;
    const expectation = this.#base
      ? { path, expectedSha256: this.#base.sha256 }
      : { path, expected: null };
    try {
      const result = await this.#store.write({ path, data, preconditions: [expectation] });
      if (result.status === 'conflict') return await this.#writeAfterOthers();
      this.#beginFrom({ text, form, sha256 });
      this.#settle(readEdit, text);
    } catch (error) {
      this.#fail(reasonOf(error));
    }
  }

  async #writeAfterOthers(): Promise<void> {
    const found = await this.#find();
    if (found && 'problem' in found) {
      this.#fail(found.problem);
      return;
    }
    this.#compareWith(found);
    return this.#write();
  }

  #fail(problem: string): void {
    this.state.value = { name: 'failed', problem };
    this.#saveSoon(RETRY_MILLISECONDS);
  }

  /** Brings the edit together with what is on the disk now, or leaves the choice to the person. */
  #compareWith(theirs: DiskText | undefined): void {
    if (this.#decided && this.#decided === this.state.value) return; // it is looked at afterwards
    const { text: mine, isCompared } = this;
    if (theirs && this.#sent.has(theirs.sha256)) this.#beginFrom(theirs);
    if (isCompared && theirs && theirs.text !== mine) return this.#compareAnew(theirs);
    if (theirs?.sha256 === this.#base?.sha256) {
      // The other program has only put the file in place anew.
      if (this.state.value.name !== 'failed') this.state.value = { name: 'edited' };
      return this.#saveSoon();
    }
    if (theirs?.text === mine) {
      this.#beginFrom(theirs);
      this.#readEdit = undefined;
      this.state.value = { name: 'saved' };
      return;
    }
    const merge = theirs
      ? mergeEdits({ base: this.baseText ?? '', ours: mine, theirs: theirs.text })
      : { lines: [] };
    if ('text' in merge) {
      this.#beginFrom(theirs);
      this.#readEdit = () => merge.text;
      this.loaded.value = merge;
      this.state.value = { name: 'edited' };
      this.#saveSoon();
    } else {
      const { lines } = merge;
      this.state.value = { name: 'conflict', theirs, lines, isCompared: false };
    }
  }

  /** The other program has saved once more while the person compares. */
  #compareAnew(theirs: DiskText): void {
    const { value: state } = this.state;
    if (state.name !== 'conflict' || state.theirs?.sha256 === theirs.sha256) return;
    this.#takeAroundMine(theirs);
    this.state.value = { ...state, theirs };
  }

  /** Puts what only the other program has changed into the text, and into what the edit began from: it is no part of the edit. */
  #takeAroundMine(theirs: DiskText): void {
    const { text: mine, baseText } = this;
    const sides = { base: baseText ?? '', ours: mine, theirs: theirs.text };
    const { base, ours } = mergeAroundMine(sides);
    this.#readEdit = () => ours;
    this.#beginFrom({ form: theirs.form, text: base, sha256: NO_FILE });
  }

  #beginFrom(base: DiskText | undefined): void {
    this.#base = base;
    // A text that was sent before may come back to the disk. Then it lacks what others had changed since.
    this.#sent.clear();
  }

  /** The person may have typed on while the text was written. */
  #settle(written: () => string, text: string): void {
    if (this.#readEdit !== written || written() !== text) return this.#saveSoon();
    this.#readEdit = undefined;
    this.state.value = { name: 'saved' };
  }

  #show(found: FoundText): void {
    if (found && 'text' in found) {
      this.#beginFrom(found);
      this.loaded.value = found;
      this.state.value = { name: 'saved' };
    } else {
      this.#beginFrom(undefined);
      this.loaded.value = undefined;
      const problem = found?.problem ?? 'This file isn’t there any more.';
      this.state.value = { name: 'closed', problem };
    }
  }

  #saveSoon(milliseconds = PAUSE_MILLISECONDS): void {
    clearTimeout(this.#pause);
    if (!this.#isClosed) this.#pause = setTimeout(() => void this.save(), milliseconds);
  }

  async #find(): Promise<FoundText> {
    const found = await findText(this.path, this.#store);
    const isEmptied = found && 'text' in found && found.text === '' && this.baseText !== '';
    if (!this.#base || (found && !isEmptied)) return found;
    await new Promise((resolve) => setTimeout(resolve, REPLACE_MILLISECONDS));
    return findText(this.path, this.#store);
  }
}
