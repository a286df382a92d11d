import type { ProjectSnapshot } from '@zorlen/agent-host/contract';
import type { Workspace } from '../workspace/workspace.ts';

/** What the person has before them, for an agent that is told "make it thicker". */
export function snapshotOf({ shownFile, texts, viewer }: Workspace): ProjectSnapshot {
  const { value: path } = shownFile;
  const file = path === undefined ? undefined : texts.get(path);
  const selection = file?.readSelection?.();
  const { value: model } = viewer.value?.model ?? {};
  const view = viewer.value?.look.value?.shown.value?.picture.title;
  return {
    ...(file && { openFile: file.path }),
    ...(selection && { selection }),
    ...(model && {
      shownModel: {
        path: model.path,
        ...(view !== undefined && { view }),
        parameters: model.parameters.values,
      },
    }),
  };
}
