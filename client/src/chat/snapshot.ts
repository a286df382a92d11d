import type { ProjectSnapshot } from '@zorlen/agent-host/contract';
import { tabGroupsOf } from '@zorlen/workbench';
import type { OpenModel } from '../model/open-model.ts';
import type { Workspace } from '../workspace/workspace.ts';

/**
 * What the person has before them, for an agent that is told "make it thicker". What is selected in a file that they keep out
 * of the history, such as a key that they have just pasted, is for nobody else: chats go to the model and to the backup.
 */
export async function snapshotOf(workspace: Workspace): Promise<ProjectSnapshot> {
  const { value: viewer } = workspace.viewer;
  const path = openPathIn(workspace);
  const selection = path === undefined ? undefined : workspace.texts.get(path)?.readSelection?.();
  const { value: model } = viewer?.model ?? {};
  const view = viewer?.look.value?.shown.value?.picture.title;
  const { name: branch } = workspace.history.status.value?.line ?? {};
  const problem = model && problemOf(model);
  const seen: ProjectSnapshot = {
    ...(branch !== undefined && { branch }),
    ...(path !== undefined && { openFile: path }),
    ...(model && {
      shownModel: {
        path: model.path,
        ...(view !== undefined && { view }),
        parameters: model.parameters.values,
        ...(problem !== undefined && { problem }),
      },
    }),
  };
  const isForAgent = selection && (await workspace.history.isLeftOut(path!)) === false;
  return isForAgent ? { ...seen, selection } : seen;
}

/** Why the person sees no picture of the model, an old one, or only a part of it. */
function problemOf({ state, issues }: OpenModel): string | undefined {
  if (state.value.name === 'stopped') return state.value.reason;
  const [worst] = issues.value; // errors come first
  return worst?.severity === 'error' ? worst.message : undefined;
}

/** The text that no other tab covers. Of several, the one that the person has worked in last. */
function openPathIn({ dock, shownFile }: Workspace): string | undefined {
  const paths = tabGroupsOf(dock.layout.value).flatMap(({ tabs, active = 0 }) => {
    const tab = tabs[active];
    return tab?.kind === 'file' ? tab.path : [];
  });
  return paths.find((path) => path === shownFile.value) ?? paths[0];
}
