import type { RecordCalls } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { buildBody } from './build.ts';
import { noTags } from './descent.ts';
import { curveOnSurface } from './curve-on-surface.ts';
import type { BodyRecord } from './record.ts';
import { curveBetween, surfaceOf } from './record-geometry.ts';
import { aroundFlatFace, type Rim, withPoleInHole } from './rims.ts';
import { enclose } from './sew.ts';
import type { BodyPlan } from './text/write-shape.ts';

const TOLERANCE = 1e-7;

/** `build_brep`: a body from what a file of another program says of it. */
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
  };
}

function planRecord(record: BodyRecord): BodyPlan {
  const { vertices, faces, shells } = record;
  // Each edge runs along its curve here, so loops take those turned round the other way.
  const edges = record.edges.map((edge) => {
    const [start, end] = edge.same_sense ? [edge.v0, edge.v1] : [edge.v1, edge.v0];
    const curve = curveBetween(record.curves[edge.curve]!, vertices[start]!, vertices[end]!);
    return { curve, start, end, tolerance: TOLERANCE };
  });
  const planned = faces.map(({ surface: index, same_sense, loops }) => {
    const surface = surfaceOf(record.surfaces[index]!);
    const rims = loops.flatMap((loop): Rim[] => {
      if (!('edges' in loop)) return []; // tips are found again
      const uses = loop.edges.map(([edge, forward]) => ({
        edge,
        forward: (forward === record.edges[edge]!.same_sense) === same_sense,
      }));
      return [same_sense ? uses : uses.toReversed()];
    });
    const face = { surface, loops: rims, tolerance: TOLERANCE, isTurned: false };
    if (surface.kind === 'sphere') return { ...face, ...withPoleInHole(surface, rims, edges) };
    if (surface.kind === 'plane') {
      return { ...face, ...aroundFlatFace(rims, edges, surface.frame.z) };
    }
    return face;
  });
  return {
    vertices: vertices.map((point) => ({ point, tolerance: TOLERANCE })),
    edges,
    faces: planned,
    shells: shells.map(({ faces: members, reversed: isReversed, closed = true }) => ({
      solid: -1,
      faces: members.map((face) => {
        // Files tell the side of a face twice. Where a closed shell's differ, its loops go with the neighbours'.
        const same = faces[face]!.same_sense !== (closed && planned[face]!.isTurned);
        return { face, natural: same !== isReversed };
      }),
    })),
  };
}
