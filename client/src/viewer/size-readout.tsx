import { Vector3 } from 'three';
import { lengthIn } from './lengths.ts';
import type { ViewerState } from './state.ts';

/** How large the model is, or the chosen part. */
export function SizeReadout({ state }: { readonly state: ViewerState }) {
  const { value: solids } = state.solids;
  const { value: selected } = state.selected;
  void state.options.hidden.value; // the size is that of what is seen
  if (!solids || solids.isEmpty) return null;
  const part = solids.parts.find(({ id }) => id === selected);
  const { x, y, z } = (part ? solids.boundsOf(part) : solids.bounds).getSize(new Vector3());
  const unit = state.options.settings.value['grid.unit'];
  const size = [x, y, z].map((length) => lengthIn(unit, length)).join(' × ');
  return (
    <p class="size">
      {part && <span class="name">{part.name}</span>} {size} {unit}
    </p>
  );
}
