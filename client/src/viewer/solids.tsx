import { effect, untracked, useSignal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { createModelView } from '../geometry/model-view.ts';
import type { ShownPicture } from '../model/look.ts';
import { Scope } from '../scope.ts';
import type { ViewerState } from './state.ts';

/** The 3D view. It stays, out of sight, while a drawing is shown. */
export function Solids({ state }: { readonly state: ViewerState }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const partLabel = useRef<HTMLParagraphElement>(null);
  const problem = useSignal('');
  const shown = state.look.value?.shown.value;
  const isDrawing = typeof shown?.content === 'string';

  useEffect(() => {
    const scope = new Scope();
    try {
      showSolids(state, { canvas: canvas.current!, partLabel: partLabel.current! }, scope);
    } catch (error) {
      console.error(error);
      canvas.current!.ariaLabel = 'The 3D view doesn’t work here';
      problem.value =
        'This computer gives Qiv no 3D graphics (WebGL), so models can’t be drawn. All else works, exports too. ' +
        'Updating the graphics driver or starting Qiv again may help.';
    }
    return () => scope.close();
  }, [state, problem]);

  return (
    <>
      <canvas
        id="view"
        ref={canvas}
        role="img"
        tabIndex={0}
        hidden={isDrawing || problem.value !== ''}
        aria-description="The arrow keys turn it, + and − come closer and go back, Home shows all of it."
      />
      <p id="part" ref={partLabel} hidden />
      {!isDrawing && problem.value && <p class="hint">{problem.value}</p>}
    </>
  );
}

interface Places {
  readonly canvas: HTMLCanvasElement;
  readonly partLabel: HTMLElement;
}

function showSolids(state: ViewerState, { canvas, partLabel }: Places, scope: Scope): void {
  const view = createModelView(canvas, partLabel, scope);
  const show = async ({ content }: ShownPicture) => {
    if (typeof content === 'string') return state.status.notePicture();
    if (await view.show(content)) state.status.notePicture();
    else state.status.say('The model has no shapes.');
  };
  scope.own(
    effect(() => {
      const { value: look } = state.look;
      untracked(() => view.clear());
      return look?.shown.subscribe((shown) => void (shown && show(shown)));
    }),
  );
}
