import type { OfflineProfile, SweepResult } from '../entities.ts';
import { algoHistory, remapIds } from '../history.ts';
import type { Edge, Face, OpenCascadeInstance, Shape, ShapeList } from '../native-types.ts';
import { makeCompound, takeShapes, toShapeList } from '../native-values.ts';
import { ShapeMap } from '../shape-map.ts';
import { exploredShapes, ShapeIndex } from '../subshapes.ts';
import { recordSweep, type SweptFaces } from './face-ids.ts';
import { wiresThrough } from './profile-wires.ts';

/** OpenCascade's operation that sweeps one section. */
interface SectionMaker {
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
  const [first] = makers;
  const recorded = recordSweep(oc, {
    ...ids,
    profile,
    sideFace: (edge) => generatedFace(oc, makers, edge),
    startCap: first?.FirstShape(),
    endCap: first?.LastShape(),
  });
  const bodies = makers.map((maker) => maker.Shape());
  if (bodies.length === 1) return { ...recorded, shape: bodies[0]! };
  if (!haveCommonEdges(oc, profile.faces)) return { ...recorded, shape: makeCompound(oc, bodies) };

  const fuse = new oc.BRepAlgoAPI_Fuse();
  fuse.SetArguments(toShapeList(oc, bodies.slice(0, 1)));
  fuse.SetTools(toShapeList(oc, bodies.slice(1)));
  fuse.Build(new oc.Message_ProgressRange());
  const shape = fuse.Shape();
  const history = algoHistory(fuse);
  const index = new ShapeIndex(oc, shape, ['TopAbs_FACE', 'TopAbs_EDGE']);
  return {
    ...recorded,
    shape,
    faces: remapIds(oc, recorded.faces, history, index),
    edges: remapIds(oc, recorded.edges, history, index),
  };
}

function sectionsOf(oc: OpenCascadeInstance, { faces, curves }: OfflineProfile): readonly Shape[] {
  if (faces.length > 0) return faces;
  return wiresThrough(
    oc,
    curves.map(({ edge }) => edge),
  );
}

function generatedFace(
  oc: OpenCascadeInstance,
  makers: readonly SectionMaker[],
  edge: Edge,
): Face | undefined {
  for (const maker of makers) {
    const face = takeShapes(maker.Generated(edge)).find(
      (shape) => shape.ShapeType() === 'TopAbs_FACE',
    );
    if (face) return oc.TopoDS.Face(face);
  }
  return undefined;
}

function haveCommonEdges(oc: OpenCascadeInstance, faces: readonly Face[]): boolean {
  const owners = new ShapeMap<Edge, Face>(oc);
  return faces.some((face) =>
    exploredShapes(oc, face, 'TopAbs_EDGE').some(
      (edge) => owners.getOrInsertComputed(edge, () => face) !== face,
    ),
  );
}
