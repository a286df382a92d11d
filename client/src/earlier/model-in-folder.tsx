import { useSignal } from '@preact/signals';
import { parameterEntryPath } from '@zorlen/parameters';
import { useEffect, useMemo } from 'preact/hooks';
import { ModelBuilder } from '../model/model-builder.ts';
import { OpenModel } from '../model/open-model.ts';
import { Project } from '../project/project.ts';
import { readRecord } from '../project/read-record.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { Viewer } from '../viewer/panel.tsx';
import { ViewerState } from '../viewer/state.ts';

export interface ModelInFolderProps {
  readonly path: string;
  /** Returns where the files are, or why there is nothing to show. */
  readonly openFolder: () => Promise<{ readonly root: string } | string>;
  /** The folder is opened anew when one of these has changed. */
  readonly values: readonly unknown[];
  readonly waitingWords: string;
  /** What is said before the reason when it fails. */
  readonly failure: string;
  /** Where it is shown. Absent: in a place of its own. */
  readonly viewer?: ViewerState | undefined;
  readonly openPlace: (path: string, line: number) => void;
  readonly scope: Scope;
}

/** A model as it is in another folder than the person's, with the files and the saved values there. */
export function ModelInFolder(props: ModelInFolderProps) {
  const { path, openFolder, values, waitingWords, failure, openPlace, scope } = props;
  const viewer = useMemo(() => props.viewer ?? new ViewerState(scope), [props.viewer, scope]);
  const hint = useSignal('');
  useEffect(() => {
    const shown = { isWanted: true, close: () => undefined as void };
    hint.value = waitingWords;
    const open = async () => {
      const folder = await openFolder();
      if (!shown.isWanted) return;
      if (typeof folder === 'string') {
        hint.value = folder;
        return;
      }
      // Results that were kept of these files are found again.
      const context = { projectRoot: folder.root, computeMode: 'durable' } as const;
      const builder = new ModelBuilder(context, undefined);
      const model = new OpenModel(path, { source: { path } }, builder);
      const reading = scope.open();
      followValues(model, new Project(folder.root, reading));
      shown.close = () => {
        reading.close();
        viewer.show(undefined);
        model.close();
        builder.close();
      };
      viewer.show(model);
    };
    open().catch((error: unknown) => {
      if (shown.isWanted) hint.value = `${failure} ${reasonOf(error)}`;
    });
    return scope.own(() => {
      shown.isWanted = false;
      shown.close();
    });
  }, [path, viewer, scope, ...values]);
  return <Viewer state={viewer} openPlace={openPlace} hint={hint.value} />;
}

/** Exports are called after the group of values that is in force there. An agent may choose another one meanwhile. */
function followValues(model: OpenModel, project: Project): void {
  project.follow(parameterEntryPath(model.path), async () => {
    model.parameters.showRecord(await readRecord(project, model.path));
  });
}
