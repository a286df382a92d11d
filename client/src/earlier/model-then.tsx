import type { ProjectHistory } from '../project/project-history.ts';
import { ModelInFolder, type ModelInFolderProps } from './model-in-folder.tsx';

export interface ModelThenProps extends Pick<
  ModelInFolderProps,
  'path' | 'viewer' | 'openPlace' | 'scope'
> {
  readonly history: ProjectHistory;
  readonly revisionId: string;
  /** Another point that is shown at the same time. */
  readonly besideRevisionId?: string | undefined;
}

/** A model as it was at a point of the history, with the files and the saved values of then. */
export function ModelThen({
  history,
  revisionId,
  besideRevisionId,
  path,
  ...place
}: ModelThenProps) {
  const openFolder = async () => {
    // Only the folders stay that were asked for last. Whatever is wrong with that one is told beside.
    if (besideRevisionId !== undefined) {
      const request = { type: 'openRevision', revisionId: besideRevisionId } as const;
      await history.ask(request).catch(() => undefined);
    }
    const [isThere, folder] = await Promise.all([
      history.ask({ type: 'files', revisionId, paths: [path] }),
      history.ask({ type: 'openRevision', revisionId }),
    ]);
    return isThere.length > 0 ? folder : `There was no ${path} then.`;
  };
  return (
    <ModelInFolder
      {...place}
      path={path}
      openFolder={openFolder}
      values={[history, revisionId]}
      waitingWords="The files are being taken out of the history …"
      failure="The model can’t be shown as it was."
    />
  );
}
