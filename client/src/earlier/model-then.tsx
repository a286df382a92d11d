import { useSignal } from '@preact/signals';
import { useEffect, useMemo } from 'preact/hooks';
import { ModelBuilder } from '../model/model-builder.ts';
import { OpenModel } from '../model/open-model.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { Viewer } from '../viewer/panel.tsx';
import { ViewerState } from '../viewer/state.ts';

export interface ModelThenProps {
  readonly history: ProjectHistory;
  readonly revisionId: string;
  readonly path: string;
  /** Where it is shown. Absent: in a place of its own. */
  readonly viewer?: ViewerState | undefined;
  /** Another point that is shown at the same time. */
  readonly besideRevisionId?: string | undefined;
  readonly openPlace: (path: string, line: number) => void;
  readonly scope: Scope;
}

/** A model as it was at a point of the history, with the files and the saved values of then. */
export function ModelThen(props: ModelThenProps) {
  const { history, revisionId, besideRevisionId, path, openPlace, scope } = props;
  const viewer = useMemo(() => props.viewer ?? new ViewerState(scope), [props.viewer, scope]);
  const hint = useSignal('');
  useEffect(() => {
    const shown = { isWanted: true, close: () => undefined as void };
    hint.value = 'The files are being taken out of the history …';
    const open = async () => {
      // Only the folders stay that were asked for last. Whatever is wrong with that one is told beside.
      if (besideRevisionId !== undefined) {
        const request = { type: 'openRevision', revisionId: besideRevisionId } as const;
        await history.ask(request).catch(() => undefined);
      }
      const [isThere, { root }] = await Promise.all([
        history.ask({ type: 'files', revisionId, paths: [path] }),
        history.ask({ type: 'openRevision', revisionId }),
      ]);
      if (!shown.isWanted) return;
      if (isThere.length === 0) {
        hint.value = `There was no ${path} then.`;
        return;
      }
      // Results that were kept of that time are found again.
      const builder = new ModelBuilder({ projectRoot: root, computeMode: 'durable' }, undefined);
      const model = new OpenModel(path, { source: { path } }, builder);
      shown.close = () => {
        viewer.show(undefined);
        model.close();
        builder.close();
      };
      viewer.show(model);
    };
    open().catch((error: unknown) => {
      if (shown.isWanted) hint.value = `The model can’t be shown as it was. ${reasonOf(error)}`;
    });
    return scope.own(() => {
      shown.isWanted = false;
      shown.close();
    });
  }, [history, revisionId, path, viewer, scope]);
  return <Viewer state={viewer} openPlace={openPlace} hint={hint.value} />;
}
