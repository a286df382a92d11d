import { Vector3 } from 'three';
import { Gizmo } from './gizmo.tsx';
import { lengthIn } from './lengths.ts';
import type { ViewerState } from './state.ts';

/** How large the model is, or the chosen part, and from where it is seen. */
export function SizeReadout({ state }: { readonly state: ViewerState }) {
  const { value: solids } = state.solids;
  const { value: selected } = state.selected;
  void state.options.hidden.value; // the size is that of what is seen
  const { value: view } = state.view;
  if (!view || !solids || solids.isEmpty) return null;
  const part = solids.parts.find(({ id }) => id === selected);
  const { x, y, z } = (part ? solids.boundsOf(part) : solids.bounds).getSize(new Vector3());
  const { value: settings } = state.options.settings;
  const unit = settings['grid.unit'];
  const size = [x, y, z].map((length) => lengthIn(unit, length)).join(' × ');
  return (
    <div class="corner">
      {settings['display.gizmo'] && <Gizmo view={view} />}
      <p class="size">
        {part && <span class="name">{part.name}</span>} {size} {unit}
      </p>
    </div>
  );
}
