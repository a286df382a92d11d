import type { KernelIssue } from '@zorlen/types';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from './instance.ts';
import { adopt } from './scope.ts';

interface NamedShape {
  readonly kernelId: string;
  readonly name: string;
}

/** Warns that a shape of a model shows nothing. The reason goes on after a colon. */
export function createEmptyShapeIssue({
  reason,
  ...named
}: NamedShape & { readonly reason: string }): KernelIssue {
  return createShapeIssue(named, `is empty: ${reason}.`);
}

/** Warns of a shape whose mesh tells that an operation went wrong, which OpenCascade often doesn't. */
export function findShapeIssue(
  oc: Bindings,
  { shape, ...named }: NamedShape & { readonly shape: TopoDS_Shape },
  mesh: {
    readonly isEmpty: boolean;
    readonly isClosed: boolean;
    /** How many faces got triangles. */
    readonly faceCount: number;
  },
): KernelIssue | undefined {
  if (mesh.isEmpty) return createEmptyShapeIssue({ ...named, reason: 'it has no size' });
  if (mesh.isClosed) return undefined;
  if (isSound(oc, shape)) {
    if (countFaces(oc, shape) <= mesh.faceCount) return undefined; // a single face is sound, but not closed
    return createShapeIssue(
      named,
      'is shown without some of its faces, as they could not be divided into triangles. STEP files have them, mesh files do not.',
    );
  }
  return createBrokenShapeIssue(named);
}

/** Warns of a shape whose surface isn't closed as it should be. */
export function createBrokenShapeIssue(named: NamedShape): KernelIssue {
  return createShapeIssue(
    named,
    'is broken: some of its faces miss or cross each other. Look for a fillet that is too large, an outline that is open or crosses itself, or a file with holes.',
  );
}

const knownSoundness = new WeakMap<TopoDS_Shape, boolean>(); // of a thousand faces, it takes a tenth of a second

/** Whether OpenCascade finds no fault in the shape, which it often doesn't tell by itself. */
export function isSound(oc: Bindings, shape: TopoDS_Shape): boolean {
  return knownSoundness.getOrInsertComputed(shape, () => {
    const analyzer = analyzerOf(oc, shape);
    analyzer.Init(shape, true); // with the geometry, whose faults leave most gaps
    return analyzer.IsValid();
  });
}

function countFaces(oc: Bindings, shape: TopoDS_Shape): number {
  using faces = new oc.TopExp_Explorer(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE);
  let count = 0;
  for (; faces.More(); faces.Next()) count += 1;
  return count;
}

type Analyzer = InstanceType<Bindings['BRepCheck_Analyzer']>;
const analyzers = new WeakMap<Bindings, Analyzer>();

/** Each instance has one analyzer for good: a deleted one leaves what it found in native memory, 70 KB a shape. */
export function analyzerOf(oc: Bindings, anyShape: TopoDS_Shape): Analyzer {
  return analyzers.getOrInsertComputed(oc, () =>
    adopt(new oc.BRepCheck_Analyzer(anyShape, false, false, false)),
  );
}

function createShapeIssue({ kernelId, name }: NamedShape, fault: string): KernelIssue {
  return createModelWarning(kernelId, `The shape "${name}" ${fault}`);
}

/** Warns of a model that runs, but hardly shows what was meant. */
export function createModelWarning(kernelId: string, message: string): KernelIssue {
  return {
    message,
    code: 'GEOMETRY_INVALID',
    type: 'kernel',
    severity: 'warning',
    details: { producer: { kernelId } },
  };
}
