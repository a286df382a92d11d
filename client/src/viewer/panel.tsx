import type { ProjectPackages } from '../project/project-packages.ts';
import { Drawing } from './drawing.tsx';
import { ExportMenu } from './export-menu.tsx';
import { Pictures } from './pictures.tsx';
import { Pins } from './pins.tsx';
import { PrintMenu } from './print-menu.tsx';
import { Problems } from './problems.tsx';
import type { SavedViews } from './saved-views.ts';
import { DrawingSize, SizeReadout } from './size-readout.tsx';
import { Solids } from './solids.tsx';
import type { ViewerState } from './state.ts';
import { StatusLine } from './status-line.tsx';
import { Toolbar } from './toolbar.tsx';

export interface ViewerProps {
  readonly state: ViewerState;
  /** The saved views of the project that the model lies in. */
  readonly views?: SavedViews;
  readonly packages?: ProjectPackages;
  /** Shows a place in the project's files. */
  readonly openPlace: (path: string, line: number) => void;
  /** Shows the person's machines, where the model can be printed. */
  readonly showMachines?: () => void;
  /** What there is to do while no model is chosen. */
  readonly hint?: string;
}

/** A model's picture, and what can be said and done about it. */
export function Viewer({
  state,
  views,
  packages,
  openPlace,
  showMachines,
  hint = '',
}: ViewerProps) {
  const { value: model } = state.model;
  const { content } = state.look.value?.shown.value ?? {};
  const drawing = typeof content === 'string' ? content : undefined;
  const isDrawing = drawing !== undefined;
  const isFlat = !isDrawing && state.solids.value?.isFlat === true;
  return (
    <main class="viewer">
      <div class="scene">
        <Solids state={state} />
        <Drawing state={state} />
        {!isDrawing && <Pins state={state} />}
        {!model && hint && <p class="hint">{hint}</p>}
        <div class="tools">
          <Pictures state={state} />
          {!isDrawing && <Toolbar state={state} views={views} />}
        </div>
        {model && (
          <div class="outputs">
            {showMachines && !isFlat && !isDrawing && (
              <PrintMenu state={state} model={model} showMachines={showMachines} />
            )}
            <ExportMenu
              state={state}
              model={model}
              isFlat={isFlat}
              drawing={drawing}
              openPlace={openPlace}
            />
          </div>
        )}
        <div class="foot">
          {drawing ? <DrawingSize svg={drawing} state={state} /> : <SizeReadout state={state} />}
          <StatusLine status={state.status} />
        </div>
      </div>
      {model && <Problems model={model} packages={packages} openPlace={openPlace} />}
    </main>
  );
}
