/*
 * Decides where a tab goes when it is opened, and what is written on it. The place follows from
 * the tab and those already open, without any state of its own. The label is a computed signal, so
 * it changes with the workspace. Both look up panels in the shared table, where a panel's place
 * and title are set.
 */
import { computed, type ReadonlySignal } from '@preact/signals';
import type { LayoutTab } from '@zorlen/workbench';
import { isPicture, type TabPlace } from '../dock/arrangement.ts';
import type { TabLabel } from '../dock/tab-label.tsx';
import { panels } from '../panels.ts';
import { nameOfModel, nameOfText } from './shared-names.ts';
import type { Workspace } from './workspace.ts';

/** The main view. The others have the path of their model. */
export const modelTab = { kind: 'model' } as const;
export const otherBranchTab = { kind: 'panel', id: 'other-branch' } as const;
export const earlierTab = { kind: 'panel', id: 'earlier' } as const;
export const decisionsTab = { kind: 'panel', id: 'decisions' } as const;
export const parametersTab = { kind: 'panel', id: 'parameters' } as const;
const filesTab = { kind: 'panel', id: 'files' } as const;

const FILES_SHARE = 0.32; // of the height, once there is code below them

/** Each tab joins those of its kind. The first of a kind has its place by the others. */
export function placeFor(tab: LayoutTab, open: readonly LayoutTab[]): TabPlace | undefined {
  // The last one in the order of the given list, not the one used last.
  const last = (isAlike: (other: LayoutTab) => boolean) => open.findLast(isAlike);
  const isText = (other: LayoutTab) => other.kind === 'file' && !isPicture(other);
  const isFiles = (other: LayoutTab) => other.kind === 'panel' && other.id === filesTab.id;
  // The files are left out by name, or other side panels would join them in their group.
  const isSide = (other: LayoutTab) =>
    other.kind === 'panel' && !isFiles(other) && placeOfPanel(other.id) === 'beside';
  const isBelow = (other: LayoutTab) =>
    other.kind === 'panel' && placeOfPanel(other.id) === 'below';
  const isOver = (other: LayoutTab) => other.kind === 'panel' && placeOfPanel(other.id) === 'over';
  // Takes the candidates in order of preference and uses the first whose neighbour is open. With
  // none, the result is undefined and the caller has to find a place.
  const firstOf = (
    ...places: readonly [
      beside: LayoutTab | undefined,
      direction: TabPlace['direction'],
      share?: number,
    ][]
  ): TabPlace | undefined => {
    const found = places.find(([beside]) => beside);
    if (!found?.[0]) return undefined;
    const [beside, direction, share] = found;
    // The share is left out rather than set to undefined when the candidate has none.
    return { beside, direction, ...(share !== undefined && { share }) };
  };

  if (isText(tab)) {
    // With only the files open, a first text goes below them with 1 - 0.32 = 0.68 of the height.
    // Opened the other way round, the files go above the text with 0.32, so both orders end in the
    // same split.
    return firstOf(
      [last(isText), 'within'],
      [last(isFiles), 'below', 1 - FILES_SHARE],
      [last(isPicture), 'left'],
    );
  }
  if (isPicture(tab)) {
    return firstOf(
      [last(isPicture), 'within'],
      [last(isSide), 'left'],
      [last(() => true), 'right'],
    );
  }
  if (isFiles(tab))
    return firstOf([last(isText), 'above', FILES_SHARE], [last(() => true), 'left']);
  if (isBelow(tab)) return firstOf([last(isBelow), 'within'], [last(isPicture), 'below', 0.35]);
  if (isOver(tab)) return firstOf([last(isPicture), 'within']);
  return firstOf([last(isSide), 'within']);
}

function placeOfPanel(id: string): 'beside' | 'below' | 'over' {
  // A panel that isn't in the table is treated as one at the side.
  return panels.find((panel) => panel.id === id)?.place ?? 'beside';
}

export function labelOf(tab: LayoutTab, workspace: Workspace): ReadonlySignal<TabLabel> {
  return computed(() => {
    switch (tab.kind) {
      case 'file': {
        // A text that isn't loaded has no state and counts as saved.
        const state = workspace.texts.get(tab.path)?.state.value.name;
        const isUnsaved = state === 'edited' || state === 'failed' || state === 'conflict';
        return { ...nameOfText(tab.path, workspace), hint: tab.path, isUnsaved };
      }
      case 'model': {
        const path = tab.path ?? workspace.mainModel.value;
        if (path === undefined) return { title: 'Model' };
        // What is left besides the title is either the folder or nothing, so spreading it adds no
        // empty folder.
        const { title, ...folder } = nameOfModel(path, workspace);
        return { title: `View of ${title}`, ...folder, hint: path };
      }
      case 'view': {
        const view = workspace.views.all.value.find(({ id }) => id === tab.id);
        return {
          title: view?.title ?? tab.id,
          ...(view?.record.entryPath && { hint: view.record.entryPath }),
        };
      }
      case 'panel': {
        const { value: branch } = workspace.history.otherBranch;
        // Without a known branch, the panel falls through to its title in the table.
        if (tab.id === otherBranchTab.id && branch !== undefined) {
          return { title: `Files of ${branch}` };
        }
        const title = panels.find(({ id }) => id === tab.id)?.title ?? tab.id;
        const isWaiting = tab.id === 'chat' && workspace.isAgentWaiting.value;
        return { title: isWaiting ? `${title} (waits for you)` : title };
      }
    }
  });
}
