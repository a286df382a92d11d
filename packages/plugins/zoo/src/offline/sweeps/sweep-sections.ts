import { makeCompound } from '@zorlen/opencascade';
import type { OfflineProfile, SweepResult } from '../entities.ts';
import { algoHistory, remapIds } from '../history.ts';
import type { Edge, Face, Native, OpenCascadeInstance, Shape, ShapeList } from '../native-types.ts';
import { toShapeList } from '../native-values.ts';
import { bodyOf } from '../pieces.ts';
import { ShapeMap } from '../shape-map.ts';
import { exploredShapes, ShapeIndex } from '../subshapes.ts';
import { generatedFaceOf, recordSweep, type SweptFaces } from './face-ids.ts';
import { wiresThrough } from './profile-wires.ts';

/** OpenCascade's operation that sweeps one section. */
export interface SectionMaker {
  Shape(): Shape;
  /** The faces that an edge of the section has generated. */
  Generated(edge: Shape): ShapeList;
  FirstShape(): Shape;
  LastShape(): Shape;
}

/** Sweeps each face of a profile, or its curves as open sections, and joins what touches. */
export function sweepSections(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  sweep: (section: Shape) => SectionMaker,
  ids: Pick<SweptFaces, 'preset' | 'mint'>,
): SweepResult {
  const makers = sectionsOf(oc, profile).map(sweep);
  const [body, ...others] = makers.map((maker) => maker.Shape()) as [Shape, ...Shape[]];
  const faces = new ShapeIndex(oc, body, ['TopAbs_FACE']);
  // What returns to its start, such as a ring, has no caps.
  const capOf = (shape: Shape) => (faces.has(shape) ? shape : undefined);
  const [first] = makers as [SectionMaker];
  const recorded = recordSweep(oc, {
    ...ids,
    profile,
    sideFace: (edge) =>
      makers
        .values()
        .map((maker) => generatedFaceOf(oc, maker, edge))
        .find((face) => face !== undefined),
    startCap: capOf(first.FirstShape()),
    endCap: capOf(first.LastShape()),
  });
  if (others.length === 0) return { ...recorded, shape: body };
  if (!haveCommonEdges(oc, profile.faces)) {
    return { ...recorded, shape: makeCompound(oc, [body, ...others]) };
  }
  return applyToSweep(oc, { ...recorded, shape: body }, new oc.BRepAlgoAPI_Fuse(), others);
}

type BooleanOperation = Native<'BRepAlgoAPI_BooleanOperation'>;

/** Joins what was swept with other bodies, or cuts them out of it. The sweep's ids follow their faces and edges. */
export function applyToSweep(
  oc: OpenCascadeInstance,
  swept: SweepResult,
  operation: BooleanOperation,
  others: readonly Shape[],
): SweepResult {
  operation.SetArguments(toShapeList(oc, [swept.shape]));
  operation.SetTools(toShapeList(oc, others));
  operation.Build(new oc.Message_ProgressRange());
  const shape = bodyOf(oc, operation.Shape());
  const history = algoHistory(operation);
  const index = new ShapeIndex(oc, shape, ['TopAbs_FACE', 'TopAbs_EDGE']);
  const faces = remapIds(oc, swept.faces, history, index);
  const edges = remapIds(oc, swept.edges, history, index);
  operation.delete();
  return { ...swept, shape, faces, edges };
}

function sectionsOf(oc: OpenCascadeInstance, { faces, curves }: OfflineProfile): readonly Shape[] {
  if (faces.length > 0) return faces;
  return wiresThrough(
    oc,
    curves.map(({ edge }) => edge),
  );
}

function haveCommonEdges(oc: OpenCascadeInstance, faces: readonly Face[]): boolean {
  const owners = new ShapeMap<Edge, Face>(oc);
  return faces.some((face) =>
    exploredShapes(oc, face, 'TopAbs_EDGE').some(
      (edge) => owners.getOrInsertComputed(edge, () => face) !== face,
    ),
  );
}
