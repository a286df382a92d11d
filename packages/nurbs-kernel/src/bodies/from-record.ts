import type { BrepId } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import { lineBetween } from '../curves/make.ts';
import type { Kernel } from '../objects.ts';
import type { Vector } from '../vectors.ts';
import { buildBody } from './build.ts';
import { faceOnBall } from './balls/face.ts';
import { noTags } from './descent.ts';
import { curveOnSurface } from './curve-on-surface.ts';
import { loopAreas } from './loop-areas.ts';
import type { BodyRecord, CurveData, FaceData, FileUnits, SurfaceData } from './record.ts';
import { curveBetween, surfaceOf } from './record-geometry.ts';
import { holesInRing } from './ring-rims.ts';
import { aroundFlatFace, type Rim, tipWithoutSeam } from './rims.ts';
import { enclose } from './sew.ts';
import type { BodyPlan, FacePlan } from './text/write-shape.ts';

const TOLERANCE = 1e-7;

/** Bodies from what files of other programs say of them. */
export interface RecordCalls {
  /** A solid where the faces close up, else a sheet. Seams, tips and cavities are found. */
  build_brep(body: BodyRecord): BrepId;
  /** The curve in space that a file tells in the u and v of a surface, where z is 0. */
  curve_on_surface(surface: SurfaceData, curve: CurveData, units: FileUnits): CurveData;
  /**
   * For each face what its loops enclose in u and v: negative where one runs clockwise, null where it doesn't close there.
   * `span` is how far they reach along u or v.
   */
  loop_areas(
    body: BodyRecord,
  ): readonly { readonly areas: readonly (number | null)[]; readonly span: number }[];
}

export function recordCalls({ oc, bodies }: Kernel): RecordCalls {
  return {
    build_brep(record) {
      const attributes = record.faces.map(({ name, color }) => ({
        name: name || null,
        color: color ?? null,
      }));
      const hasOwn = attributes.some(({ name, color }) => name !== null || color !== null);
      const marks = { tags: noTags, attributes: hasOwn ? attributes : null };
      let built = buildBody(oc, planRecord(record), marks, true);
      if (!built.prototype.data.shells.some(({ solid }) => solid >= 0)) {
        const open = built; // flat faces are taken as they are, without a look at the whole
        built = enclose(oc, open);
        open.release();
      }
      built.renewTags();
      return bodies.add(built);
    },
    curve_on_surface: curveOnSurface,
    loop_areas: loopAreas,
  };
}

function planRecord(record: BodyRecord): BodyPlan {
  // Cones may get a tip and a seam beside what the file tells.
  const vertices = [...record.vertices];
  // Each edge runs along its curve here, so loops take those turned round the other way.
  const edges = record.edges.map(({ curve: index, v0, v1, same_sense }): PlannedEdge => {
    const [start, end] = same_sense ? [v0, v1] : [v1, v0];
    const curve = curveBetween(record.curves[index]!, vertices[start]!, vertices[end]!);
    return { curve, start, end, tolerance: TOLERANCE };
  });
  const faces = record.faces.map((face) => planFace(face, record, vertices, edges));
  return {
    vertices: vertices.map((point) => ({ point, tolerance: TOLERANCE })),
    edges,
    faces,
    shells: record.shells.map(({ faces: members, reversed, closed = true }) => ({
      solid: -1,
      faces: members.map((face) => {
        // Files tell the side of a face twice. Where a closed shell's differ, its loops go with the neighbours'.
        const same = record.faces[face]!.same_sense !== (closed && faces[face]!.isTurned);
        return { face, natural: same !== reversed };
      }),
    })),
  };
}

type PlannedEdge = BodyPlan['edges'][number] & { readonly curve: Curve };

function planFace(
  { surface: index, same_sense, loops }: FaceData,
  record: BodyRecord,
  vertices: Vector[],
  edges: PlannedEdge[],
): FacePlan & { readonly isTurned: boolean } {
  const surface = surfaceOf(record.surfaces[index]!);
  const rims = loops.flatMap((loop): Rim[] => {
    if (!('edges' in loop)) return []; // tips are found again
    const uses = loop.edges.map(([edge, forward]) => ({
      edge,
      forward: (forward === record.edges[edge]!.same_sense) === same_sense,
    }));
    return [same_sense ? uses : uses.toReversed()];
  });
  // A face without any other border is all of its surface. Files list the seams of rings in any order.
  const isWhole = surface.kind !== 'sphere' && isSeamOnly(rims.flat());
  const face = {
    surface,
    loops: isWhole ? [] : rims,
    tolerance: TOLERANCE,
    isTurned: false,
  };
  switch (surface.kind) {
    case 'plane':
      return { ...face, ...aroundFlatFace(rims, edges, surface.frame.z) };
    case 'sphere':
      return { ...face, ...faceOnBall(surface, rims, edges) };
    case 'cone': {
      const found = tipWithoutSeam(surface, rims, edges);
      if (!found) return face;
      const { tip, start, turned } = found;
      const end = vertices.push(tip) - 1;
      const curve = lineBetween(vertices[start]!, tip);
      const edge = edges.push({ curve, start, end, tolerance: TOLERANCE }) - 1;
      const seam = [true, false].map((forward) => ({ edge, forward }));
      return { ...face, surface: turned, loops: [[...rims[0]!, ...seam]] };
    }
    case 'bspline':
    case 'revolution': {
      // A point beside other loops stands for the border that a closed surface doesn't have.
      const mayBePierced = loops.some((loop) => 'vertex' in loop);
      return { ...face, mayBePierced };
    }
    case 'torus': {
      const holes = isWhole ? null : holesInRing(surface, rims, edges);
      return holes ? { ...face, loops: holes, mayBePierced: true } : face;
    }
    default:
      return face;
  }
}

const isSeamOnly = (uses: Rim): boolean =>
  uses.length > 0 &&
  uses.every(({ edge, forward }) =>
    uses.some((other) => other.edge === edge && other.forward !== forward),
  );
