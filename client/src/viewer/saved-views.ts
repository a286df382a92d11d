import { signal } from '@preact/signals';
import { isAtOrBelow, isNotFoundError, type Unsubscribe } from '@zorlen/core';
import { workbenchPaths, workbenchViewCodec, type WorkbenchView } from '@zorlen/workbench';
import { nameForFile } from '../model/name-for-file.ts';
import type { Project } from '../project/project.ts';
import type { Scope } from '../scope.ts';

export interface SavedView {
  readonly id: string;
  readonly title: string;
  readonly record: WorkbenchView;
}

/** The views of a project's models that somebody has saved: a person here, the agent, or another window. */
export class SavedViews {
  readonly all = signal<readonly SavedView[]>([]);
  readonly #project: Project;

  constructor(project: Project, scope: Scope) {
    this.#project = project;
    scope.own(project.follow(workbenchPaths.views, () => this.#read()));
  }

  /** Takes the place of a view with the same title. */
  async save(record: WorkbenchView & { readonly title: string }): Promise<void> {
    const known = this.all.value.find(
      ({ title, record: { entryPath } }) =>
        title === record.title && entryPath === record.entryPath,
    );
    const id = known?.id ?? this.#freeId(record.title);
    const files = await this.#project.files;
    await files.mkdir(workbenchPaths.views, { recursive: true });
    await files.writeFile(workbenchPaths.view(id), workbenchViewCodec.write(record));
    await this.#read(); // the folder may be too new to be followed yet
  }

  async delete(id: string): Promise<void> {
    const files = await this.#project.files;
    await files.unlink(workbenchPaths.view(id));
    await this.#read();
  }

  /** A file or a folder has another name now, and the views of its models go along. */
  async noteMove(from: string, to: string): Promise<void> {
    const files = await this.#project.files;
    for (const { id, record } of this.all.value) {
      const { entryPath } = record;
      if (!entryPath || !isAtOrBelow(entryPath, from)) continue;
      const moved = { ...record, entryPath: to + entryPath.slice(from.length) };
      await files.writeFile(workbenchPaths.view(id), workbenchViewCodec.write(moved));
    }
  }

  /** Tells of one view, now and after each change, or why it can't be shown. */
  follow(id: string, tell: (view: SavedView | { readonly problem: string }) => void): Unsubscribe {
    return this.#project.follow(workbenchPaths.view(id), async () =>
      tell(await this.#readView(id)),
    );
  }

  async #read(): Promise<void> {
    try {
      const files = await this.#project.files;
      const entries = await files.readdirEntries(workbenchPaths.views);
      const ids = entries.flatMap(({ name }) => workbenchPaths.viewIdOf(name) ?? []);
      const views = await Promise.all(ids.map((id) => this.#readView(id)));
      this.all.value = views
        .flatMap((view) => ('problem' in view ? [] : view))
        .toSorted((a, b) => a.title.localeCompare(b.title));
    } catch {
      this.all.value = []; // there is no such folder yet
    }
  }

  async #readView(id: string): Promise<SavedView | { readonly problem: string }> {
    try {
      const files = await this.#project.files;
      const read = workbenchViewCodec.read(await files.readFile(workbenchPaths.view(id)));
      if (read.status !== 'current') return { problem: read.message };
      return { id, title: read.record.title ?? id, record: read.record };
    } catch (error) {
      const isGone = isNotFoundError(error);
      return { problem: isGone ? `There is no saved view “${id}” any more.` : String(error) };
    }
  }

  /** A file name that says what the view shows. */
  #freeId(title: string): string {
    const stem = nameForFile(title) ?? 'view';
    const isTaken = (id: string) => this.all.value.some((view) => view.id === id);
    for (let count = 1, id = stem; ; id = `${stem}-${(count += 1)}`) if (!isTaken(id)) return id;
  }
}
