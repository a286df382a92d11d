import type { LoopData } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../../kernel/calls.ts';
import { GUARD_SECONDS, _underDeadline } from '../../guard/guard.ts';
import { KernelError, _KernelFault } from '../../kernel/errors.ts';
import { BrepHandle } from '../../kernel/handles.ts';
import { ext, k } from '../../kernel/module.ts';
import { _crashOf, _isCrash } from '../../kernel/native-failures.ts';
import { _warn } from '../../kernel/warnings.ts';
import { tessellate } from '../../meshes/tessellation.ts';
import '../../booleans/booleans.ts';
import { Part } from '../../bodies/part.ts';
import { Shell } from '../../bodies/shell.ts';
import { _buildBody } from '../body/build.ts';
import type { BodyData } from '../body/record.ts';

/** A face whose loops enclose less than this share of the square around them in u and v is a sliver. */
const SLIVER = 1e-9;
/** A face with less area than this share of the square of the whole model's size is a sliver too. */
const NO_AREA = 1e-12;

/**
 * Builds the sheet of one face, which looks to the side from which its outer loop runs counterclockwise. Gives nothing
 * for a sliver without area.
 */
export function _face(data: BodyData): Part | Shell | null {
  const [measured] = kernelCall('import IGES', () => ext.loop_areas(data));
  const { areas, span } = measured!;
  const known = areas.filter((area) => area !== null);
  if (known.length === 0 || known.length < areas.length) {
    return _buildBody(withHolesClockwise(data, areas), WHAT, false);
  }
  const total = known.reduce((sum, area) => sum + area, 0);
  if (Math.abs(total) <= SLIVER * span ** 2) return null;
  const sizes = known.map(Math.abs);
  const outer = sizes.indexOf(Math.max(...sizes));
  const isClockwise = known[outer]! < 0;
  const [face] = data.faces;
  const loops = face!.loops.map((loop, at) => {
    const runsLikeOuter = at !== outer && known[at]! < 0 === isClockwise;
    if (!runsLikeOuter || !('edges' in loop)) return loop;
    return reversed(loop);
  });
  const turned = { ...face!, loops, same_sense: !isClockwise };
  return _buildBody({ ...data, faces: [turned] }, WHAT, false);
}

/**
 * A face whose border winds around its surface, with holes that run the other way around. Files tell holes in either
 * direction, and on a ball that alone tells the face from the rest.
 */
function withHolesClockwise(data: BodyData, areas: readonly (number | null)[]): BodyData {
  const [face] = data.faces;
  const loops = face!.loops.map((loop, at) => {
    const area = areas[at] ?? null;
    const isHole = 'edges' in loop && !loop.outer && area !== null;
    return isHole && area < 0 !== face!.same_sense ? reversed(loop) : loop;
  });
  return { ...data, faces: [{ ...face!, loops }] };
}

type EdgeLoop = Extract<LoopData, { readonly edges: unknown }>;

const reversed = (loop: EdgeLoop): EdgeLoop => ({
  ...loop,
  edges: loop.edges.toReversed().map(([edge, forward]) => [edge, !forward]),
});

const WHAT = 'import IGES';

/** Joins sheets where they meet: parts where they close around a volume, and a shell for each other piece. */
export function _stitched(
  sheets: readonly (Part | Shell)[],
  resolution: number | null,
): (Part | Shell)[] {
  if (sheets.length === 0) return [];
  const loose = imported(kernelCall(WHAT, () => ext.combine(sheets.map(({ _brep }) => _brep))));
  const size = Shell._wrap(loose)._extent();
  const whole = sewn(loose, Math.max(resolution ?? 0, 1e-4 * size, 1e-9));
  const pieces = kernelCall(WHAT, () =>
    k.brep_face_count(whole.pointer) > 1
      ? ext.separate_bodies(whole.pointer)
      : [k.copy_brep(whole.pointer)],
  ).map(imported);
  loose.dispose();
  whole.dispose();
  const slivers = pieces.filter((piece) => isSliver(piece, size));
  for (const sliver of slivers) sliver.dispose();
  if (slivers.length > 0) {
    const faces = slivers.length === 1 ? 'a face' : `${slivers.length} faces`;
    _warn(`${WHAT}: left out ${faces} without area`);
  }
  return pieces
    .filter((piece) => !slivers.includes(piece))
    .map((piece) => asPart(piece) ?? Shell._wrap(piece));
}

/** Faces that only close across gaps as wide as the tolerance are joined anew, since small edges get lost step by step. */
function sewn(loose: BrepHandle, tolerance: number): BrepHandle {
  const [near, far] = [loose, loose].map(({ pointer }) => imported(k.copy_brep(pointer)));
  const isClosed = unlessKernelFails(() => k.stitch_into_solid(near!.pointer))?.[1];
  if (isClosed || !unlessKernelFails(() => k.stitch_into_shell(far!.pointer, tolerance))) {
    far!.dispose();
    return near!;
  }
  // It may also take two edges of one face for the same, and then nothing is left between them.
  const [before, after] = [loose, far!].map(({ pointer }) =>
    unlessKernelFails(() => areaOf(pointer)),
  );
  const isWhole = before !== null && after !== null && Math.abs(after! - before!) <= 1e-3 * before!;
  (isWhole ? near! : far!).dispose();
  return isWhole ? far! : near!;
}

const areaOf = (brep: number): number => k.brep_measure(brep, 1e-4).area;

function imported(brep: number): BrepHandle {
  const handle = new BrepHandle(brep);
  handle.imported = true;
  return handle;
}

function isSliver(piece: BrepHandle, size: number): boolean {
  if (k.brep_face_count(piece.pointer) !== 1) return false;
  // An exact area of next to nothing takes seconds.
  const mesh = unlessKernelFails(() => tessellate(Shell._wrap(piece), 1e-3 * size));
  return mesh !== null && !(mesh.area > NO_AREA * size ** 2);
}

function asPart(piece: BrepHandle): Part | null {
  if (!k.brep_is_manifold_solid(piece.pointer)) {
    unlessKernelFails(() => k.stitch_into_solid(piece.pointer));
  }
  if (!k.brep_is_manifold_solid(piece.pointer)) return null;
  const part = Part._wrap(piece);
  const volume = unlessKernelFails(() => part._quickVolume());
  return volume !== null && volume > 0 ? part : null;
}

/** The walls of a cavity may be a group of their own: what lies within the material of another part is one. */
export function _withCavities(parts: readonly Part[]): Part[] {
  const result: Part[] = [];
  for (const part of parts.toSorted((a, b) => b._extent() - a._extent())) {
    const corner = k.vertex_point(k.brep_vertices(part._brep)[0]!);
    const around = result.findLastIndex((other) => {
      if (!other.bbox().contains(corner)) return false;
      const [place] = k.classify_points(other._brep, [corner], 1e-6 * other._extent());
      return place![0] === 'inside';
    });
    if (around >= 0) result[around] = result[around]!.cut(part);
    else result.push(part);
  }
  return parts.length === result.length ? [...parts] : result;
}

/** Faces that can't be joined, or measured in time, stay as they are. A crash ends the import. */
function unlessKernelFails<Result>(step: () => Result): Result | null {
  const what = `${WHAT}: stitch`;
  try {
    return _underDeadline(what, GUARD_SECONDS, () => kernelCall(what, step));
  } catch (failure) {
    const isOfOne = failure instanceof KernelError || failure instanceof _KernelFault;
    if (isOfOne && !_isCrash(failure)) return null;
    throw _crashOf(failure);
  }
}
