/*
 * Shows a machine's program as a 3D picture with a legend and a slider for its steps. ProgramState
 * reads the file and holds the signals. Rendering takes texts and controls from them, while the
 * effects in connect pass them on to a ProgramView. The controls write step and showsWays back
 * into the state, so slider, description and picture follow the same values. The state gets the
 * tab's scope; the view gets a shorter one, which is closed before another view is connected.
 */
import { effect, useSignal } from '@preact/signals';
import { useEffect, useMemo, useRef } from 'preact/hooks';
import { onDrawingLost } from '../geometry/lost-drawing.ts';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { drawMilling } from './milling-drawing.ts';
import { MillingLegend } from './milling-legend.tsx';
import { drawPrint } from './print-drawing.ts';
import { PrintLegend } from './print-legend.tsx';
import { ProgramView } from './program-view.ts';
import { stepsOf } from './program.ts';
import { ProgramState } from './state.ts';
import { describeStep, describeUnseen } from './words.ts';

export interface ProgramProps {
  readonly project: Project;
  readonly path: string;
  /** Ends with the tab. */
  readonly scope: Scope;
  /** Shows the program's text, where it has one. */
  readonly onRead?: (() => void) | undefined;
}

/** What a machine will do, layer by layer or move by move. */
export function Program({ project, path, scope, onRead }: ProgramProps) {
  const state = useMemo(() => new ProgramState(project, path, scope), [project, path, scope]);
  const canvas = useRef<HTMLCanvasElement>(null);
  // As the canvas's key, a new number makes Preact mount a new element; as a dependency, it runs
  // the effect again. Both are needed, since a canvas keeps handing out the context that it once
  // gave.
  const attempt = useSignal(0);
  const { value: program } = state.program;
  useEffect(() => {
    const drawing = new Scope();
    try {
      connect(state, new ProgramView(canvas.current!, drawing), drawing);
      onDrawingLost(canvas.current!, drawing, () => (attempt.value += 1));
    } catch (error) {
      console.error(error);
      state.problem.value =
        'This computer gives Qiv no 3D graphics (WebGL), so programs can’t be drawn.';
    }
    return () => drawing.close();
  }, [state, attempt.value]);

  const steps = program ? stepsOf(program) : 0;
  // Stays undefined for a program without steps, which hides the slider and leaves the word to the
  // hint below. Steps count from 0 here and from 1 on the slider: step 3 stands at 4.
  const shown = program && steps > 0 ? describeStep(program, state.step.value) : undefined;
  const isPrint = program?.kind === 'print';
  return (
    <main class="program">
      <canvas
        key={attempt.value}
        ref={canvas}
        role="img"
        tabIndex={0}
        aria-label={shown ?? 'No program'}
        aria-description="The arrow keys turn it, + and − come closer and go back, Home shows all of it."
      />
      {!program && <p class="hint">{state.problem.value || 'Reading the program …'}</p>}
      <div class="choices">
        {onRead && (
          <button type="button" onClick={onRead}>
            Read as text
          </button>
        )}
        {program && (
          <label>
            <input
              type="checkbox"
              checked={state.showsWays.value}
              onChange={({ currentTarget }) => (state.showsWays.value = currentTarget.checked)}
            />
            {isPrint ? 'Moves without printing' : 'Rapid moves'}
          </label>
        )}
      </div>
      {program?.kind === 'print' && <PrintLegend toolpath={program.toolpath} />}
      {program?.kind === 'milling' && steps > 0 && <MillingLegend path={program.path} />}
      {shown !== undefined && (
        <label class="steps">
          <span role="status">{shown}</span>
          <input
            type="range"
            aria-label={isPrint ? 'Layer' : 'Move'}
            min={1}
            max={steps}
            value={state.step.value + 1}
            onInput={({ currentTarget }) => (state.step.value = Number(currentTarget.value) - 1)}
          />
        </label>
      )}
      {program && steps === 0 && (
        <p class="hint">
          {program.kind === 'print'
            ? 'This program prints nothing.'
            : (describeUnseen(program.path) ?? 'This program moves nothing.')}
        </p>
      )}
    </main>
  );
}

function connect(state: ProgramState, view: ProgramView, scope: Scope): void {
  scope.own(
    effect(() => {
      // The step isn't read here, so dragging the slider doesn't build the whole drawing again.
      const { value: program } = state.program;
      if (!program || stepsOf(program) === 0) view.show(undefined);
      else if (program.kind === 'print') view.show(drawPrint(program.toolpath));
      else view.show(drawMilling(program.path));
    }),
  );
  scope.own(
    effect(() => {
      // Reading the program makes this run for a new drawing even if step and showsWays stay the
      // same. It is created second because an effect runs at once, and showUntil needs the drawing
      // that show has set.
      if (state.program.value) view.showUntil(state.step.value, state.showsWays.value);
    }),
  );
}
