import type { BrepId } from '../records.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Kernel } from '../objects.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { distance } from '../vectors.ts';
import { Body } from './body.ts';
import { buildBody } from './build.ts';
import type { BodyData } from './data.ts';

const SAMPLES = 16; // along each edge
const MARGIN = 1.01; // tolerances are rounded where bodies are written, and gaps are widest between samples

/** How far the items of bodies lie apart where they should meet. */
export interface ToleranceCalls {
  /** The widest gaps between items that should meet, and whether one is wider than their tolerance. */
  tolerance_gaps(brep: BrepId): {
    readonly violated: boolean;
    readonly edge_face: number;
    readonly vertex_edge: number;
    readonly vertex_face: number;
  };
  /** Raises tolerances in place, so that they cover all gaps. */
  update_tolerances(brep: BrepId): void;
}

export function toleranceCalls({ oc, bodies }: Kernel): ToleranceCalls {
  return {
    tolerance_gaps(id) {
      const { vertices, edges, widest } = gapsOf(bodies.get(id).prototype.data);
      const isWider = ({ gap, tolerance }: Gap) => gap > tolerance * 1.001 + 1e-12;
      return { violated: [...vertices, ...edges].some(isWider), ...widest };
    },
    update_tolerances(id) {
      const body = bodies.get(id);
      const { data } = body.prototype;
      const gaps = gapsOf(data);
      const covering = ({ gap, tolerance }: Gap) => Math.max(tolerance, gap * MARGIN);
      const plan = {
        ...data,
        vertices: data.vertices.map((vertex, at) => ({
          ...vertex,
          tolerance: covering(gaps.vertices[at]!),
        })),
        edges: data.edges.map((edge, at) => ({ ...edge, tolerance: covering(gaps.edges[at]!) })),
      };
      const { prototype } = buildBody(oc, plan);
      bodies.replace(id, new Body(prototype, body.placement, body.marks));
      body.release();
    },
  };
}

interface Gap {
  readonly tolerance: number;
  gap: number;
}

/** For each vertex and each edge how far it lies off what it belongs to. */
function gapsOf({ vertices, edges, faces }: BodyData) {
  const ofVertices = vertices.map(({ tolerance }): Gap => ({ tolerance, gap: 0 }));
  const ofEdges = edges.map(({ tolerance }): Gap => ({ tolerance, gap: 0 }));
  const widest = { edge_face: 0, vertex_edge: 0, vertex_face: 0 };
  const enter = (item: Gap | undefined, kind: keyof typeof widest, gap: number) => {
    if (!item) return;
    item.gap = Math.max(item.gap, gap);
    widest[kind] = Math.max(widest[kind], gap);
  };
  for (const { curve, start, end } of edges) {
    if (!curve) continue;
    for (const [vertex, t] of [
      [start, curve.from],
      [end, curve.to],
    ] as const) {
      if (vertex < 0) continue;
      enter(
        ofVertices[vertex],
        'vertex_edge',
        distance(vertices[vertex]!.point, pointOn(curve, t)),
      );
    }
  }
  for (const { surface, loops } of faces) {
    for (const { edge, uv } of loops.flat()) {
      const { curve, start, end } = edges[edge]!;
      const onFace = (t: number) => {
        const [u, v] = pointOn(uv, t);
        return pointOnSurface(surface, u, v);
      };
      for (const [vertex, t] of [
        [start, uv.from],
        [end, uv.to],
      ] as const) {
        if (vertex < 0) continue;
        enter(ofVertices[vertex], 'vertex_face', distance(vertices[vertex]!.point, onFace(t)));
      }
      if (!curve) continue;
      for (let step = 0; step <= SAMPLES; step += 1) {
        const t = curve.from + ((curve.to - curve.from) * step) / SAMPLES;
        enter(ofEdges[edge], 'edge_face', distance(pointOn(curve, t), onFace(t)));
      }
    }
  }
  return { vertices: ofVertices, edges: ofEdges, widest };
}
