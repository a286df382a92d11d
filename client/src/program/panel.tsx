import { effect } from '@preact/signals';
import { featureKinds, type FeatureKind, type Toolpath } from '@zorlen/slicer-plugin/toolpath';
import { useEffect, useMemo, useRef } from 'preact/hooks';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { kindColors, LayersView } from './layers-view.ts';
import { describeLayer, describeTime, ProgramState, timeOf } from './state.ts';

export interface ProgramProps {
  readonly project: Project;
  readonly path: string;
  /** Ends with the tab. */
  readonly scope: Scope;
  /** Shows the program's text, where it has one. */
  readonly onRead?: (() => void) | undefined;
}

/** What a printer will do, layer by layer. */
export function Program({ project, path, scope, onRead }: ProgramProps) {
  const state = useMemo(() => new ProgramState(project, path, scope), [project, path, scope]);
  const canvas = useRef<HTMLCanvasElement>(null);
  const { value: toolpath } = state.toolpath;
  useEffect(() => {
    const drawing = new Scope();
    try {
      connect(state, new LayersView(canvas.current!, drawing), drawing);
    } catch (error) {
      console.error(error);
      state.problem.value =
        'This computer gives Qiv no 3D graphics (WebGL), so layers can’t be drawn.';
    }
    return () => drawing.close();
  }, [state]);

  const layer = toolpath?.layers[state.layer.value];
  return (
    <main class="program">
      <canvas
        ref={canvas}
        role="img"
        tabIndex={0}
        aria-label={toolpath && layer ? describeLayer(toolpath, layer) : 'No layers'}
        aria-description="The arrow keys turn it, + and − come closer and go back, Home shows all of it."
      />
      {!toolpath && <p class="hint">{state.problem.value || 'Reading the program …'}</p>}
      <div class="choices">
        {onRead && (
          <button type="button" onClick={onRead}>
            Read as text
          </button>
        )}
        {toolpath && (
          <label>
            <input
              type="checkbox"
              checked={state.showsWays.value}
              onChange={({ currentTarget }) => (state.showsWays.value = currentTarget.checked)}
            />
            Moves without printing
          </label>
        )}
      </div>
      {toolpath && <Legend toolpath={toolpath} />}
      {toolpath && layer && (
        <label class="layers">
          <span role="status">{describeLayer(toolpath, layer)}</span>
          <input
            type="range"
            aria-label="Layer"
            min={1}
            max={toolpath.layers.length}
            value={state.layer.value + 1}
            onInput={({ currentTarget }) => (state.layer.value = Number(currentTarget.value) - 1)}
          />
        </label>
      )}
      {toolpath && !layer && <p class="hint">This program prints nothing.</p>}
    </main>
  );
}

function connect(state: ProgramState, view: LayersView, scope: Scope): void {
  scope.own(effect(() => view.show(state.toolpath.value)));
  scope.own(
    effect(() => {
      if (state.toolpath.value) view.showLayer(state.layer.value, state.showsWays.value);
    }),
  );
}

const kindTitles: Readonly<Record<FeatureKind, string>> = {
  'outer-wall': 'Outer walls',
  'inner-wall': 'Inner walls',
  infill: 'Infill',
  bridge: 'Bridges',
  ironing: 'Ironing',
  support: 'Supports',
  'support-interface': 'Support tops',
  skirt: 'Skirt',
  brim: 'Brim',
  purge: 'Purge',
  unknown: 'Other',
};

function Legend({ toolpath }: { readonly toolpath: Toolpath }) {
  const kinds = useMemo(() => printedKinds(toolpath), [toolpath]);
  return (
    <div class="legend">
      <p>About {describeTime(timeOf(toolpath))}</p>
      <ul>
        {kinds.map((kind) => (
          <li key={kind}>
            <span style={{ background: kindColors[kind] }} />
            {kindTitles[kind]}
          </li>
        ))}
      </ul>
      {Array.from(toolpath.warnings, (warning) => (
        <p key={warning}>{warning}</p>
      ))}
    </div>
  );
}

function printedKinds({ columns, segmentCount }: Toolpath): FeatureKind[] {
  const found = new Set<number>();
  for (let segment = 0; segment < segmentCount; segment += 1) {
    if (columns.extrusion[segment]! > 0) found.add(columns.kinds[segment]!);
  }
  return (Object.keys(kindTitles) as FeatureKind[]).filter((kind) =>
    found.has(featureKinds.indexOf(kind)),
  );
}
