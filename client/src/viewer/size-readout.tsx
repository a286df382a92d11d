import type { ReadonlySignal } from '@preact/signals';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { Vector3 } from 'three';
import type { ShownModel } from '../geometry/shown-model.ts';
import { Gizmo } from './gizmo.tsx';
import { sizeOfDrawing } from './drawing-file.ts';
import { lengthIn } from './lengths.ts';
import type { ViewerState } from './state.ts';

/** How large the model is, or the chosen part, and from where it is seen. */
export function SizeReadout({ state }: { readonly state: ViewerState }) {
  const { value: solids } = state.solids;
  const { value: view } = state.view;
  const { value: settings } = state.options.settings;
  const hasShapes = solids !== undefined && !solids.isEmpty;
  return (
    <div class="corner">
      {hasShapes && view && settings['display.gizmo'] && <Gizmo view={view} />}
      {/* Screen readers say what changes in a place that is there already. */}
      <output class="size">{hasShapes && <Size solids={solids} state={state} />}</output>
    </div>
  );
}

function Size({ solids, state }: { readonly solids: ShownModel; readonly state: ViewerState }) {
  const { value: selected } = state.selected;
  void state.options.hidden.value; // the size is that of what is seen
  useRest(state.options.coordinates); // moving parts of a large model are measured once they stand still
  const part = solids.parts.find(({ id }) => id === selected);
  const bounds = part ? solids.boundsOf(part) : solids.bounds;
  const { x, y, z } = bounds.getSize(new Vector3());
  const unit = state.options.settings.value['grid.unit'];
  const lengths = [x, y, z].map((length) => lengthIn(unit, length)).join(' × ');
  const size = solids.hasRoughBounds(part) ? `about ${lengths}` : lengths;
  return (
    <>
      {part && <span class="name">{part.name}</span>}{' '}
      {bounds.isEmpty() ? 'All parts are hidden' : `${size} ${unit}`}
    </>
  );
}

/** How large a drawing is that was designed in millimetres. Pictures of circuits have no size of their own. */
export function DrawingSize({ svg, state }: { readonly svg: string; readonly state: ViewerState }) {
  const size = useMemo(() => sizeOfDrawing(svg), [svg]);
  if (!size) return null;
  const unit = state.options.settings.value['grid.unit'];
  return (
    <div class="corner">
      <p class="size">
        {size.map((length) => lengthIn(unit, length / 1000)).join(' × ')} {unit}
      </p>
    </div>
  );
}

const REST_MILLISECONDS = 150;

/** Draws the component anew once the value has stayed the same for a moment. */
function useRest(signal: ReadonlySignal<unknown>): void {
  const [, drawAnew] = useState({});
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = signal.subscribe(() => {
      clearTimeout(timer);
      timer = setTimeout(() => drawAnew({}), REST_MILLISECONDS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [signal]);
}
