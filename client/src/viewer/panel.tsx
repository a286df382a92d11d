import type { OpenModel } from '../model/open-model.ts';
import { Drawing } from './drawing.tsx';
import { ExportMenu } from './export-menu.tsx';
import { Pictures } from './pictures.tsx';
import { Problems } from './problems.tsx';
import { Solids } from './solids.tsx';
import type { ViewerState } from './state.ts';
import { StatusLine } from './status-line.tsx';

export interface ViewerProps {
  readonly state: ViewerState;
  /** Shows a place in the project's files. */
  readonly openPlace: (path: string, line: number) => void;
  /** What there is to do while no model is chosen. */
  readonly hint?: string;
}

/** A model's picture, and what can be said and done about it. */
export function Viewer({ state, openPlace, hint = '' }: ViewerProps) {
  const model: OpenModel | undefined = state.model.value;
  return (
    <main class="viewer">
      <div class="stage">
        <Solids state={state} />
        <Drawing state={state} />
        <Pictures state={state} />
        {model && <ExportMenu model={model} status={state.status} />}
        {!model && hint && <p class="hint">{hint}</p>}
        <StatusLine status={state.status} />
      </div>
      {model && <Problems model={model} openPlace={openPlace} />}
    </main>
  );
}
