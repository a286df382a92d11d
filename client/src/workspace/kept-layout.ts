import { createSerialQueue, isNotFoundError, sameBytes } from '@zorlen/core';
import {
  removeTab,
  tabGroupsOf,
  workbenchLayoutCodec,
  workbenchPaths,
  type LayoutNode,
  type LayoutTab,
} from '@zorlen/workbench';
import type { Dock } from '../dock/dock.tsx';
import { showForNow } from '../notice/state.ts';
import { panels } from '../panels.ts';
import type { Project } from '../project/project.ts';
import type { Scope } from '../scope.ts';

const PAUSE_MILLISECONDS = 1000; // while tabs are moved about

/** Keeps the arrangement of a project's tabs in the project, where the agent can change it too. */
export class KeptLayout {
  readonly #project: Project;
  readonly #scope: Scope;
  /** The record as it is on the disk, as far as we know. */
  #bytes: Uint8Array | null = null;
  /** A record that this version can't read is left as it is. */
  #mayWrite = true;
  /** One access after the other, or we would hear of our own write before we know that it is done. */
  readonly #inOrder = createSerialQueue();

  constructor(project: Project, scope: Scope) {
    this.#project = project;
    this.#scope = scope;
  }

  /** Gives nothing when there is none, or none that this version can read. */
  async read(): Promise<LayoutNode | undefined> {
    try {
      const files = await this.#project.files;
      this.#bytes = await files.readFile(workbenchPaths.layout);
    } catch (error) {
      this.#bytes = null;
      this.#mayWrite = isNotFoundError(error);
      return undefined;
    }
    const read = workbenchLayoutCodec.read(this.#bytes);
    this.#mayWrite = read.status === 'current';
    if (read.status === 'current') return lastingPartOf(read.record.root);
    const message = `${read.message} Until then, the tabs are arranged as at first.`;
    this.#scope.own(showForNow(message)); // it says nothing of the next project
    return undefined;
  }

  /** Writes what the person changes, and follows what others write. */
  keep(dock: Dock): void {
    const { signal } = this.#scope;
    let kept: string | undefined;
    let pause: ReturnType<typeof setTimeout> | undefined;
    // Nothing is written into a folder that somebody only looks at. Panels are opened from outside the tabs, too.
    const begin = () => (kept ??= JSON.stringify(lastingPartOf(dock.layout.value)));
    for (const event of ['pointerdown', 'keydown'] as const) {
      window.addEventListener(event, begin, { capture: true, signal });
    }
    this.#scope.own(
      dock.layout.subscribe((shown) => {
        clearTimeout(pause);
        const layout = lastingPartOf(shown);
        if (kept === undefined || kept === JSON.stringify(layout)) return;
        pause = setTimeout(() => {
          kept = JSON.stringify(layout);
          void this.#inOrder(() => this.#write(layout));
        }, PAUSE_MILLISECONDS);
      }),
    );
    this.#scope.own(() => clearTimeout(pause));
    const readAgain = async () => {
      const before = this.#bytes;
      const layout = await this.read();
      if (!layout || isSame(before, this.#bytes)) return;
      kept = JSON.stringify(layout);
      dock.arrange(layout, passingTabsOf(dock.layout.value));
    };
    this.#project.follow(workbenchPaths.layout, () => this.#inOrder(readAgain));
  }

  async #write(root: LayoutNode): Promise<void> {
    if (!this.#mayWrite || this.#scope.isClosed) return;
    const data = workbenchLayoutCodec.write({ version: 1, root });
    const path = workbenchPaths.layout;
    const expected = { path, expected: this.#bytes };
    try {
      const files = await this.#project.files;
      const { status } = await files.writeFileChecked({ path, data, preconditions: [expected] });
      if (status !== 'conflict') this.#bytes = data; // otherwise the other arrangement is heard of soon
    } catch {
      // The folder may be read-only. The arrangement lasts as long as the window.
    }
  }
}

/** The layout without the tabs that end with the window. */
function lastingPartOf(layout: LayoutNode): LayoutNode {
  return passingTabsOf(layout).reduce((rest, tab) => removeTab(rest, tab) ?? rest, layout);
}

function passingTabsOf(layout: LayoutNode): readonly LayoutTab[] {
  const passing = new Set(panels.flatMap(({ id, endsWithWindow }) => (endsWithWindow ? id : [])));
  const tabs = tabGroupsOf(layout).flatMap((group) => group.tabs);
  return tabs.filter((tab) => tab.kind === 'panel' && passing.has(tab.id));
}

function isSame(one: Uint8Array | null, other: Uint8Array | null): boolean {
  return one === other || (one !== null && other !== null && sameBytes(one, other));
}
