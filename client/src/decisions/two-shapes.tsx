import { useSignalEffect } from '@preact/signals';
import type { ConflictRead } from '@zorlen/revisions/channel';
import { useRef } from 'preact/hooks';
import { ModelThen } from '../earlier/model-then.tsx';
import type { PanelProps } from '../panels.ts';
import type { SideWords } from '../project/side-words.ts';
import type { ViewerState } from '../viewer/state.ts';
import { pairCameras } from './paired-cameras.ts';

/** The places of a model's two sides, the other one's first. */
export type SideViewers = readonly [ViewerState, ViewerState];

export interface TwoShapesProps extends PanelProps {
  readonly viewers: SideViewers;
  readonly path: string;
  readonly words: SideWords;
  readonly sides: ConflictRead['sides'];
}

/**
 * What a model looks like on each side, with all other files as they are there. Both are shown in the same scale, and who
 * turns one of them turns both.
 */
export function TwoShapes({ viewers, path, words, sides, workspace, scope }: TwoShapesProps) {
  /** The one that the person has moved last. */
  const leader = useRef<0 | 1>(0);
  useSignalEffect(() => {
    const [one, other] = viewers.map(({ view, solids }) => ({
      view: view.value,
      solids: solids.value,
    }));
    if (!one?.view || !other?.view || !one.solids || !other.solids) return undefined;
    if (one.solids.isEmpty || other.solids.isEmpty) return undefined;
    const follow = pairCameras([
      { orbit: one.view.orbit, bounds: one.solids.bounds },
      { orbit: other.view.orbit, bounds: other.solids.bounds },
    ]);
    const ends = ([one.view, other.view] as const).map((view, index) =>
      view.onDraw(() => {
        if (index === leader.current) follow(leader.current);
      }),
    );
    return () => {
      for (const end of ends) end();
    };
  });
  return (
    <div class="shapes">
      {(['theirs', 'ours'] as const).map((side, index) => {
        const lead = () => {
          leader.current = index === 0 ? 0 : 1;
        };
        return (
          <figure
            key={side}
            aria-label={`${path}: ${words[side].title}`}
            onPointerDownCapture={lead}
            onWheelCapture={lead}
            onKeyDownCapture={lead}
          >
            <figcaption>{words[side].title}</figcaption>
            <div class="shape">
              <ModelThen
                history={workspace.history}
                revisionId={sides[side]}
                besideRevisionId={sides[side === 'ours' ? 'theirs' : 'ours']}
                path={path}
                viewer={viewers[index]}
                openPlace={(file, line) => workspace.openPlace(file, line)}
                scope={scope}
              />
            </div>
          </figure>
        );
      })}
    </div>
  );
}
