import type { IdTable, OfflineProfile, SweepResult } from '../entities.ts';
import type { Edge, Face, OpenCascadeInstance, Shape, ShapeMaker } from '../native-types.ts';
import { takeShapes } from '../native-values.ts';
import { ShapeMap } from '../shape-map.ts';

/** The ids that an extrusion's faces have to take. */
export interface PresetFaceIds {
  readonly sides: readonly { readonly path_id: string; readonly face_id: string }[];
  /** Where the sweep starts. */
  readonly bottom?: string;
  readonly top?: string;
}

export type MintId = () => string;

export interface SweptFaces {
  readonly profile: OfflineProfile;
  /** The face that an edge of the profile has generated. */
  sideFace(edge: Edge): Face | undefined;
  /** Caps count only where they are faces. */
  readonly startCap?: Shape | undefined;
  readonly endCap?: Shape | undefined;
  readonly preset?: PresetFaceIds | null | undefined;
  readonly mint: MintId;
}

/** Gives ids to what a sweep has made: to the side faces in the order of their curves, then to the caps. */
export function recordSweep(
  oc: OpenCascadeInstance,
  { profile, sideFace, startCap, endCap, preset, mint }: SweptFaces,
): Omit<SweepResult, 'shape'> {
  const faces: IdTable<Face> = new Map();
  const edges: IdTable<Edge> = new Map();
  const sideFaceByCurve = new Map<string, string>();
  const presetIds = new Map(preset?.sides.map(({ path_id, face_id }) => [path_id, face_id]));
  const idsByFace = new ShapeMap<Face, string>(oc);
  for (const { id: curveId, edge } of profile.curves) {
    edges.set(curveId, edge);
    const face = sideFace(edge);
    if (!face) continue;
    // Two curves that continue each other may have generated one face.
    const faceId = idsByFace.getOrInsertComputed(face, () => presetIds.get(curveId) ?? mint());
    faces.set(faceId, face);
    sideFaceByCurve.set(curveId, faceId);
  }
  const nameCap = (cap: Shape | undefined, presetId: string | undefined): string | undefined => {
    if (!cap || cap.IsNull() || cap.ShapeType() !== 'TopAbs_FACE') return undefined;
    const id = presetId ?? mint();
    faces.set(id, oc.TopoDS.Face(cap));
    return id;
  };
  const startCapId = nameCap(startCap, preset?.bottom);
  const endCapId = nameCap(endCap, preset?.top);
  const curveIds = profile.curves.map(({ id }) => id);
  return { faces, edges, sweep: { curveIds, sideFaceByCurve, startCapId, endCapId } };
}

/** The face that an operation has made of an edge of its section. */
export function generatedFaceOf(
  oc: OpenCascadeInstance,
  maker: Pick<ShapeMaker, 'Generated'>,
  edge: Edge,
): Face | undefined {
  const face = takeShapes(maker.Generated(edge)).find((made) => made.ShapeType() === 'TopAbs_FACE');
  return face && oc.TopoDS.Face(face);
}
