import type { BrepId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../../kernel/calls.ts';
import { BrepHandle } from '../../kernel/handles.ts';
import { ext } from '../../kernel/module.ts';
import { _warn } from '../../kernel/warnings.ts';
import { Part } from '../../parts/part.ts';
import { Shell } from '../../sheets/shell.ts';
import { _generalText } from '../../values/numbers.ts';
import { _repr } from '../../values/text.ts';
import type { BodyData } from './record.ts';

/** Gaps up to this share of a body's size are closed. Wider ones are faults that a person should see. */
const WIDEST_GAP = 0.001;

/** Makes a part of a solid, and a sheet of anything else. `what` names the import. */
export function _buildBody(data: BodyData, what: string): Part | Shell {
  const handle = new BrepHandle(kernelCall(what, () => ext.build_brep(data)));
  handle.imported = true;
  const attributes = { name: data.name || null, color: data.color };
  if (data.kind === 'sheet') return Shell._wrap(handle, attributes);
  if (!ext.brep_is_manifold_solid(handle.brep)) stitch(handle.brep, data, what);
  const isSolid = ext
    .brep_dump(handle.brep, false)
    .regions.some((one) => !one.infinite && !one.void);
  if (isSolid) return Part._wrap(handle, attributes);
  _warn(`${what}: the faces of ${_label(data)} do not close up: it is read as a Shell`);
  return Shell._wrap(handle, attributes);
}

/** Joins faces whose edges lie apart, with twice the tolerance each time until they enclose a solid. */
function stitch(brep: BrepId, data: BodyData, what: string): void {
  const [x0, y0, z0, x1, y1, z1] = ext.brep_bounding_box(brep, false);
  const widest = WIDEST_GAP * Math.hypot(x1 - x0, y1 - y0, z1 - z0);
  const first = Math.max(data.uncertainty ?? 0, 1e-6);
  for (let tolerance = first; tolerance <= widest; tolerance *= 4) {
    const [, isClosed, , vertexGap, edgeGap] = kernelCall(`${what}: stitch`, () =>
      ext.stitch_into_solid(brep, tolerance),
    );
    if (!isClosed) continue;
    const gap = _generalText(Math.max(vertexGap, edgeGap), 2);
    _warn(
      `${what}: the faces of ${_label(data)} did not share their edges; stitched them, closing gaps of up to ${gap} mm`,
    );
    return;
  }
}

/** How messages call a body of a file. */
export function _label({ entity, name, product }: BodyData): string {
  const ofProduct = product && product !== name ? ` of ${_repr(product)}` : '';
  return `body ${entity}${name ? ` ${_repr(name)}` : ''}${ofProduct}`;
}
