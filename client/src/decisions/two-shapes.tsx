import type { ConflictRead } from '@zorlen/revisions/channel';
import { ModelThen } from '../earlier/model-then.tsx';
import type { PanelProps } from '../panels.ts';

export interface TwoShapesProps extends PanelProps {
  readonly path: string;
  readonly labels: ConflictRead['labels'];
  readonly sides: ConflictRead['sides'];
}

/** What a model looks like on each side, with all other files as they are there. */
export function TwoShapes({ path, labels, sides, workspace, scope }: TwoShapesProps) {
  return (
    <div class="shapes">
      {(['theirs', 'ours'] as const).map((side) => (
        <figure key={side} aria-label={`${path} of ${labels[side]}`}>
          <figcaption>{labels[side]}</figcaption>
          <div class="shape">
            <ModelThen
              history={workspace.history}
              revisionId={sides[side]}
              path={path}
              openPlace={(file, line) => workspace.openFile(file, { line })}
              scope={scope}
            />
          </div>
        </figure>
      ))}
    </div>
  );
}
