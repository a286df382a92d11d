import { computed, signal } from '@preact/signals';
import { fileNameOf, isAtOrBelow } from '@zorlen/core';
import { holdWindow, saveBeforeLeaving } from '../leaving.ts';
import { showForNow } from '../notice/state.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import type { Project } from '../project/project.ts';
import type { Scope } from '../scope.ts';
import { TextFile, type TextStore } from './text-file.ts';
import { UnsavedTexts } from './unsaved-texts.ts';

/** The texts of a project that are being edited. They are saved before the page is left. */
export class TextFiles {
  readonly #store: TextStore;
  readonly #unsaved: UnsavedTexts;
  readonly #scope: Scope;
  readonly #open = signal<ReadonlyMap<string, TextFile>>(new Map());
  /** A text that can't be saved before something else has changed, if there is one. */
  readonly stuck = computed(() =>
    Array.from(this.#open.value.values()).find(({ state }) =>
      ['failed', 'conflict'].includes(state.value.name),
    ),
  );
  readonly #show: (path: string) => void;
  /** How many editors show each text. */
  readonly #editors = new Map<TextFile, number>();

  constructor(
    project: Project,
    scope: Scope,
    show: (path: string) => void,
    history?: () => Pick<ProjectHistory, 'keepSaved'>,
  ) {
    this.#scope = scope;
    this.#show = show;
    this.#unsaved = new UnsavedTexts(project.root, scope);
    this.#store = {
      sizeOf: async (path) => (await (await project.files).stat(path)).size,
      read: async (path) => (await project.files).readFile(path),
      write: async (write) => (await project.files).writeFileChecked(write),
      keepSaved: async (path) => history?.().keepSaved(path),
      follow: (path, read) => project.follow(path, read),
      leftUnsaved: (path) => this.#unsaved.takeLeft(path),
      keepUnsaved: (path, text) => this.#unsaved.keep(path, text),
    };
    scope.own(() => this.#open.value.forEach((file) => file.close()));
    scope.own(saveBeforeLeaving(async () => !(await this.saveAll())));
  }

  /** Shows the texts that an earlier page couldn't save before it ended. */
  async showUnsaved(): Promise<void> {
    const paths = await this.#unsaved.paths();
    if (this.#scope.isClosed) return;
    for (const path of paths) this.#show(path);
  }

  /** Answers whether all of them are on the disk. */
  async saveAll(): Promise<boolean> {
    const files = Array.from(this.#open.value.values());
    const saved = await Promise.all(files.map((file) => file.save()));
    return !saved.includes(false);
  }

  /** A text for an editor, until the scope ends. */
  open(path: string, editor: Scope): TextFile {
    const file = this.get(path) ?? this.#begin(path);
    this.#editors.set(file, (this.#editors.get(file) ?? 0) + 1);
    editor.own(() => void this.#leave(file));
    return file;
  }

  /** The text at this path, if it is open. */
  get(path: string): TextFile | undefined {
    return this.#open.value.get(path);
  }

  /** The text at this path, or those in this folder. */
  below(path: string): TextFile[] {
    return Array.from(this.#open.value.values()).filter((file) => isAtOrBelow(file.path, path));
  }

  #begin(path: string): TextFile {
    const file = new TextFile(path, this.#store);
    this.#open.value = new Map(this.#open.value).set(path, file);
    let release: (() => void) | undefined;
    file.state.subscribe(({ name }) => {
      const isUnsaved = name === 'edited' || name === 'failed' || name === 'conflict';
      if (isUnsaved) release ??= holdWindow();
      else {
        release?.();
        release = undefined;
      }
    });
    return file;
  }

  /** What couldn't be saved stays open, although its editor is gone. */
  async #leave(file: TextFile): Promise<void> {
    const { path } = file;
    this.#editors.set(file, this.#editors.get(file)! - 1);
    const isSaved = await file.save();
    if (this.#editors.get(file)! > 0) return; // somebody has opened it again meanwhile
    if (!isSaved) {
      if (this.#scope.isClosed) return;
      const action = { title: 'Show it', run: () => this.#show(path) };
      const message = `Your changes of “${fileNameOf(path)}” aren’t saved yet.`;
      this.#scope.own(showForNow(message, action)); // they are shown when this project is opened again
      return;
    }
    file.close();
    this.#editors.delete(file);
    const open = new Map(this.#open.value);
    if (open.get(path) !== file) return;
    open.delete(path);
    this.#open.value = open;
  }
}
