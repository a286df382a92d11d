import type { BrepId } from '@zorlen/nurbs-kernel';
import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { _isolatedValue } from '../guard/guard.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { _KernelFault, ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import { _flattenFaces, type FaceSelection } from '../bodies/selection.ts';
import { Face } from '../topology/face.ts';
import { _list } from '../topology/shape-list.ts';
import { _formatG } from '../values/text.ts';
import { _Blends, filletFaces } from './defeature-blends.ts';
import { _problem, _spill } from './defeature-checks.ts';
import { _complete, _featureKind, _groups, _layers } from './defeature-groups.ts';

export interface RemoveOptions {
  /** Whether what can't be removed stays, instead of the whole operation failing. */
  partial?: boolean;
}
declareOptions<RemoveOptions>('removeFaces', 2, ['partial']);
declareOptions<RemoveOptions>('removeFillets', 2, ['partial']);
declareOptions<RemoveOptions>('Part.removeFaces', 1, ['partial']);
declareOptions<RemoveOptions>('Part.removeFillets', 1, ['partial']);

declare module '../bodies/part.ts' {
  interface Part {
    /** The part without holes, pockets, bosses and other features, named by their faces. The faces around grow over the gaps. */
    removeFaces(faces: FaceSelection, options?: RemoveOptions | null): Part;
    /** The part with sharp edges and corners where the rounds among the faces were. */
    removeFillets(faces: FaceSelection, options?: RemoveOptions | null): Part;
  }
}

attachMethods(Part, {
  removeFaces(faces, options) {
    _opts('Part.removeFaces', options, arguments.length);
    return removeFaces(this, faces, options);
  },
  removeFillets(faces, options) {
    _opts('Part.removeFillets', options, arguments.length);
    return removeFillets(this, faces, options);
  },
});

export function removeFaces(
  part: Part,
  faces: FaceSelection,
  options?: RemoveOptions | null,
): Part {
  _opts('removeFaces', options, arguments.length);
  part._requireValid('removeFaces');
  const selection = facesOf(part, faces, 'removeFaces');
  const blends = new _Blends();
  if (filletFaces(selection, null, { _blends: blends }).length === selection.length) {
    return removeFillets(part, selection, options);
  }
  const complete = _complete(selection);
  if (complete.length === k.brep_face_count(part._brep)) {
    throw new ModelingError('removeFaces: that is every face of the part; nothing would be left');
  }
  return scope(() => {
    const groups = _groups(complete);
    const together = closedTogether(part, groups);
    if (together) return together;
    const { left, failures } = removeEach(part, groups, closeGap);
    if (failures.length === 0 || options?.partial) return left;
    throw new ModelingError(
      `removeFaces: ${failureText(failures)}; select every face of the feature (the wall and the floor of a pocket, the side and the top of a boss), take out its fillets first (removeFillets), or keep it with partial: true`,
    );
  });
}

export function removeFillets(
  part: Part,
  faces: FaceSelection,
  options?: RemoveOptions | null,
): Part {
  _opts('removeFillets', options, arguments.length);
  part._requireValid('removeFillets');
  const blends = new _Blends();
  const selection = facesOf(part, faces, 'removeFillets');
  const fillets = filletFaces(selection, null, { _blends: blends });
  if (fillets.length === 0) throw new RangeError('removeFillets: the faces are no fillets');
  return scope(() => {
    let current = part;
    const failures: Failure[] = [];
    for (const layer of _layers(fillets, blends)) {
      const groups = _groups(current === part ? layer : heirsOf(current, layer));
      if (groups.length === 0) continue;
      // Most rounds go together, in one step of the kernel.
      const together = removedTogether(current, groups, 'removeFillets');
      if (together && filletProblem(together, current, groups.flat()) === null) {
        current = together;
        continue;
      }
      const one = removeEach(current, groups, closeFillets);
      current = one.left;
      failures.push(...one.failures);
    }
    if (failures.length === 0 || options?.partial) return current;
    throw new ModelingError(
      `removeFillets: ${failureText(failures)}; select every fillet that runs into it, since they go together, or keep it with partial: true`,
    );
  });
}

/** The selection as faces of the part, each once. */
function facesOf(part: Part, faces: FaceSelection, what: string): Face[] {
  if (_flattenFaces(faces).length === 0) throw new RangeError(`${what}: no faces selected`);
  return part._ownFaces(faces).map((item) => new Face(part, item));
}

interface Failure {
  readonly why: string;
  readonly group: readonly Face[];
  /** How many groups there were. */
  readonly of: number;
}

function failureText(failures: readonly Failure[]): string {
  const [{ why, group, of }] = failures as [Failure];
  const place = [...group[0]!.center()].map((one) => _formatG(one, 4)).join(', ');
  const more = failures.length > 1 ? ` (${failures.length} of ${of} features failed)` : '';
  return `${why} at (${place})${more}`;
}

/** Takes one group after the other out, each from what the last one left. A removal tells why it can't be done. */
function removeEach(
  part: Part,
  groups: readonly (readonly Face[])[],
  remove: (part: Part, group: readonly Face[]) => Part | string,
): { readonly left: Part; readonly failures: readonly Failure[] } {
  let left = part;
  const failures: Failure[] = [];
  for (const group of groups) {
    const own = left === part ? group : heirsOf(left, group);
    if (own.length === 0) continue;
    const result = remove(left, own);
    if (typeof result === 'string') failures.push({ why: result, group, of: groups.length });
    else left = result;
  }
  return { left, failures };
}

/** The faces of a later state of the part that lie where the given ones did. Rounds carry no tags to go by. */
function heirsOf(part: Part, faces: readonly Face[]): Face[] {
  const tolerance = 1e-7 * Math.max(1, part.bbox().diagonal);
  const all = part.faces();
  const found = faces.flatMap((face) => {
    const inside = face.interiorPoint();
    return all.filter((one) => one.distanceTo(inside) <= tolerance);
  });
  return [...new Set(found)];
}

const CLOSINGS = ['extend', 'planar_cap'] as const;
type Closing = (typeof CLOSINGS)[number];

function closeGap(part: Part, group: readonly Face[]): Part | string {
  const expected = _featureKind(group);
  const before = part._props().volume;
  const bound = expected === 0 ? spanOf(group) : null;
  const check = (result: Part) =>
    _problem(result, before, expected) ?? (bound === null ? null : _spill(result, part, bound));
  return closed(part, group, 'removeFaces', check);
}

function closeFillets(part: Part, group: readonly Face[]): Part | string {
  return closed(part, group, 'removeFillets', (result) => filletProblem(result, part, group));
}

function filletProblem(result: Part, part: Part, fillets: readonly Face[]): string | null {
  const blends = new _Blends();
  const kinds = new Set(fillets.map((face) => blends.convex(face)));
  const expected = kinds.size > 1 ? 0 : kinds.has(true) ? 1 : -1;
  // Of a round of an edge as sharp as 30 degrees, what lies between the two is less than its area times its radius.
  const bound = fillets.reduce((sum, face) => sum + face.area * blends.radius(face), 0);
  return _problem(result, part._props().volume, expected, bound);
}

/** Tries the ways to close a gap in turn. Of the reasons why they fail only the first one is told. */
function closed(
  part: Part,
  group: readonly Face[],
  what: string,
  check: (result: Part) => string | null,
): Part | string {
  const reasons: string[] = [];
  for (const closing of CLOSINGS) {
    try {
      const { result, added } = defeature(part, [group], closing, what);
      const problem = result && check(result);
      if (result && problem === null) return result;
      if (result) reasons.push(`the kernel returned ${problem}`);
      else if (added) reasons.push('the kernel could not close the gap');
      else {
        reasons.push(
          'the kernel did not take the faces as a feature (it must be bounded by closed loops of edges)',
        );
      }
    } catch (error) {
      if (!(error instanceof _KernelFault) || error.here) throw error;
      reasons.push(error.reason);
    }
  }
  return reasons[0]!;
}

/**
 * Many holes, or many bosses, in one step of the kernel: each by itself would take a second of a plate with hundreds. Null
 * where there are features of both kinds, since one could hide what is wrong with another.
 */
function closedTogether(part: Part, groups: readonly (readonly Face[])[]): Part | null {
  if (groups.length < 2) return null;
  const kinds = new Set(groups.map(_featureKind));
  const [expected = 0, ...others] = kinds;
  if (expected === 0 || others.length > 0) return null;
  const result = removedTogether(part, groups, 'removeFaces');
  if (!result) return null;
  const bound = groups.reduce((sum, group) => sum + spanOf(group), 0);
  const problem =
    _problem(result, part._props().volume, expected) ??
    (expected === 1 ? _spill(result, part, bound) : null);
  return problem === null ? result : null;
}

/** All groups in one step, or null where the kernel can't, or breaks down over it. */
function removedTogether(
  part: Part,
  groups: readonly (readonly Face[])[],
  what: string,
): Part | null {
  try {
    return defeature(part, groups, 'extend', what).result;
  } catch (error) {
    if (!(error instanceof _KernelFault) || error.here) throw error;
    return null;
  }
}

/** The kernel's step, in the probe worker where there is one: it may crash, or never end. */
function defeature(
  part: Part,
  groups: readonly (readonly Face[])[],
  rebuild: Closing,
  what: string,
): { readonly result: Part | null; readonly added: boolean } {
  const items = groups.map((group) => group.map(({ _f }) => _f));
  const { brep, added } = _isolatedValue(
    what,
    () => kernelCall(what, () => ext.defeature(part._brep, items, rebuild)),
    () => ({
      op: 'defeature',
      bodies: [_bodyBytes(part._brep)],
      tags: [_carried(part._brep)],
      groups: items.map((group) => ext.face_indices(part._brep, group)),
      rebuild,
    }),
    { drop: ({ brep: late }: { brep: BrepId | null }) => void (late && ext.delete_brep(late)) },
  );
  if (brep === null) return { result: null, added };
  const result = part._like(brep);
  result._h.imported = part._h.imported;
  return { result, added };
}

/** The most that faces can hold between them: their area times the size of the box around them. */
function spanOf(group: readonly Face[]): number {
  const area = group.reduce((sum, face) => sum + face.area, 0);
  return area * _list(group).bbox().diagonal;
}
