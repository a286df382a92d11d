import { signal } from '@preact/signals';
import type { Unsubscribe } from '@zorlen/core';
import { parameterEntryPath } from '@zorlen/parameters';
import { groupInForce } from '../parameters/groups.ts';
import type { Project } from '../project/project.ts';
import { readRecord } from '../project/read-record.ts';
import { isEdited } from './used-files.ts';

/**
 * The files of other models that a model is made from and that have values set beside them. These hold there alone, but who has
 * widened a hole expects it also in its drawing for a laser.
 */
export class ChangedParts {
  readonly paths = signal<readonly string[]>([]);
  readonly #project: Project;
  #followed: readonly string[] = [];
  #leave: Unsubscribe | undefined;

  constructor(project: Project) {
    this.#project = project;
  }

  /** Takes the place of the files before them. */
  follow(paths: readonly string[]): void {
    const parts = paths.filter(isEdited).toSorted();
    if (parts.join('\n') === this.#followed.join('\n')) return;
    this.close();
    this.#followed = parts;
    if (parts.length === 0) return;
    this.#leave = this.#project.follow(parts.map(parameterEntryPath), async () => {
      const areChanged = await Promise.all(parts.map((path) => this.#isChanged(path)));
      if (this.#followed === parts) this.paths.value = parts.filter((_, at) => areChanged[at]);
    });
  }

  close(): void {
    this.#leave?.();
    this.#leave = undefined;
    this.#followed = [];
    this.paths.value = [];
  }

  async #isChanged(path: string): Promise<boolean> {
    const record = await readRecord(this.#project, path);
    return record !== undefined && Object.keys(groupInForce(record).values).length > 0;
  }
}
