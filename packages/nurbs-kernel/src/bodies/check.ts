/*
 * Reports what is wrong with a body, going from quick looks at its records up to OpenCascade's own
 * analysis. The level decides how much runs: the joins between items at 0, edge lengths and edge
 * ends from 1, and sampled gaps between edges and faces at 2. These passes read the same body data
 * and their reports are put together in that order. Only when they find nothing is the native
 * analyzer asked, since it can merely name a face or the whole body, without a measured value.
 */
import type { BrepId } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { lengthBetween } from '../curves/length.ts';
import type { Kernel } from '../objects.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { distance } from '../vectors.ts';
import type { Body } from './body.ts';
import type { BodyData } from './data.ts';
import { analyzerOf } from './native-shapes.ts';

/** What is wrong with bodies. */
export interface CheckCalls {
  /** Level 0 looks at how the items hang together, 1 also at their geometry, 2 also at gaps along all edges. */
  check_brep(brep: BrepId, level: 0 | 1 | 2): readonly BodyReport[];
}

/** Something wrong with a body, held against what it should be. */
export interface BodyReport {
  readonly kind: 'face' | 'edge' | 'vertex' | 'body';
  /**
   * Place in the body data's list of that kind, counted from 0. A report on the body as a whole
   * has 0 here.
   */
  readonly index: number;
  readonly message: string;
  /**
   * The measured length or gap, given together with the tolerance it is held against. Reports that
   * rest on counting or on the native analyzer have neither.
   */
  readonly value?: number;
  readonly tolerance?: number;
  /** "topological", "degenerate", "gap" or "geometric". */
  readonly category: string;
  readonly test: string;
  readonly other_kind?: 'face' | 'edge' | 'vertex';
  readonly other_index?: number;
}

export function checkCalls(kernel: Kernel): CheckCalls {
  return {
    check_brep(id, level) {
      const body = kernel.bodies.get(id);
      const found = [
        ...topologyProblems(body.data),
        ...(level >= 1 ? edgeProblems(body.data) : []),
        ...(level >= 2 ? gapsToFaces(body.data) : []),
      ];
      return found.length > 0 ? found : nativeProblems(kernel, body, level);
    },
  };
}

/** How the items hang together: loops that close, and solids whose faces do. */
function topologyProblems({ faces, edges, shells, vertices }: BodyData): BodyReport[] {
  const problems: BodyReport[] = [];
  for (const [face, { loops }] of faces.entries()) {
    if (loops.length === 0) {
      problems.push({
        kind: 'face',
        index: face,
        message: 'the face has no boundary',
        category: 'topological',
        test: 'Bad Face Loop',
      });
    }
    for (const loop of loops) {
      for (const [at, use] of loop.entries()) {
        // The remainder leads from the last edge back to the first. A loop of one edge is thus
        // held against itself, and passes if that edge starts and ends at the same vertex.
        const next = loop[(at + 1) % loop.length]!;
        const [edge, after] = [edges[use.edge]!, edges[next.edge]!];
        // An edge that is used backwards is left at its start vertex, so both ends swap with the
        // direction of use.
        const end = use.forward ? edge.end : edge.start;
        const start = next.forward ? after.start : after.end;
        // Vertices are compared by number, not by place: two different vertices at one point are
        // still reported, with a gap of 0. A negative number means that there is no vertex to
        // compare.
        if (end === start || end < 0 || start < 0) continue;
        const gap = distance(vertices[end]!.point, vertices[start]!.point);
        const tolerance = vertices[end]!.tolerance + vertices[start]!.tolerance;
        problems.push({
          kind: 'vertex',
          index: end,
          message: `the boundary of a face is open here: its next edge starts ${gap} away`,
          value: gap,
          tolerance,
          category: 'topological',
          test: 'Bad Loop Connection Vertex',
          other_kind: 'face',
          other_index: face,
        });
      }
    }
  }
  for (const shell of shells) {
    // A shell that belongs to no solid is a sheet and may have open edges.
    if (shell.solid < 0) continue;
    // A face used against its natural side runs its loops the other way round, hence the
    // comparison with `natural`. Edges without a curve are left out, as they have no length along
    // which a second face could join. A seam counts twice for its one face, once in each
    // direction.
    const uses = Map.groupBy(
      shell.faces.flatMap(({ face, natural }) =>
        faces[face]!.loops.flat()
          .filter(({ edge }) => edges[edge]!.curve)
          .map(({ edge, forward }) => ({ edge, runsForward: forward === natural })),
      ),
      ({ edge }) => edge,
    );
    for (const [edge, ofEdge] of uses) {
      // In a closed solid each edge is run equally often both ways. Two uses, one of them forward,
      // give 1 * 2 = 2 and pass; two forward uses give 4 against 2, so the faces disagree. An odd
      // number of uses can never pair up and is told as an open edge.
      const forward = ofEdge.filter(({ runsForward }) => runsForward).length;
      const isOpen = ofEdge.length % 2 === 1;
      if (!isOpen && forward * 2 === ofEdge.length) continue;
      problems.push({
        kind: 'edge',
        index: edge,
        message: isOpen
          ? 'the solid is open here: the edge belongs to one of its faces alone'
          : 'the faces on both sides of the edge face opposite ways',
        category: 'topological',
        test: isOpen ? 'Open Edge' : 'Bad Face Orientation',
      });
    }
  }
  return problems;
}

/** Edges without a length, and edges that end off their vertices. */
function edgeProblems({ edges, vertices }: BodyData): BodyReport[] {
  return edges.flatMap(({ curve, start, end, tolerance }, index): BodyReport[] => {
    if (!curve) return [];
    const length = lengthBetween(curve, curve.from, curve.to);
    // Written as a negation so that a length of NaN is reported too. The ends of such an edge are
    // not looked at any more.
    if (!(length > tolerance)) {
      return [
        {
          kind: 'edge',
          index,
          message: `the edge is ${length} long, no more than its tolerance ${tolerance}`,
          value: length,
          tolerance,
          category: 'degenerate',
          test: 'Short Edge',
        },
      ];
    }
    const ends = [
      [start, curve.from],
      [end, curve.to],
    ] as const;
    return ends.flatMap(([vertex, t]): BodyReport[] => {
      // An edge without a vertex at this end has a negative number, which finds nothing in the
      // list.
      const data = vertices[vertex];
      if (!data) return [];
      // The larger tolerance counts, not the sum: with 1e-3 at the vertex and 1e-5 at the edge,
      // the end may lie about 1e-3 away.
      const allowed = Math.max(data.tolerance, tolerance);
      return gapReport(
        'vertex',
        vertex,
        'edge',
        index,
        distance(data.point, pointOn(curve, t)),
        allowed,
      );
    });
  });
}

/**
 * Both ends of an edge and nine places between them. A gap that opens only between two of these
 * goes unnoticed.
 */
const SAMPLES = 11;

/** Edges that leave the faces that they bound. */
function gapsToFaces({ faces, edges }: BodyData): BodyReport[] {
  return faces.flatMap(({ surface, loops }, face) =>
    loops.flat().flatMap(({ edge, uv }) => {
      const { curve, tolerance } = edges[edge]!;
      if (!curve) return [];
      // The same parameter is put into the curve in space and into its image on the surface. The
      // two must therefore run in step: an edge that lies on the surface but moves along it at
      // another pace shows a gap as well.
      const gaps = placesOn(curve).map((t) => {
        const [u, v] = pointOn(uv, t);
        return distance(pointOnSurface(surface, u, v), pointOn(curve, t));
      });
      return gapReport('edge', edge, 'face', face, Math.max(...gaps), tolerance);
    }),
  );
}

/**
 * Evenly spaced parameters, both ends included: from 0 to 5 they are 0, 0.5, 1 and so on up to 5.
 */
const placesOn = ({ from, to }: Curve) =>
  Array.from({ length: SAMPLES }, (_, at) => from + ((to - from) * at) / (SAMPLES - 1));

/**
 * Gives a list of one report, or an empty one that vanishes in the caller's `flatMap`. The slack
 * lets a tolerance of 0.001 pass gaps up to about 0.001001, and the added 1e-12 still leaves room
 * where the tolerance is 0.
 */
function gapReport(
  kind: 'vertex' | 'edge',
  index: number,
  otherKind: 'edge' | 'face',
  other: number,
  gap: number,
  tolerance: number,
): BodyReport[] {
  // Tolerances are rounded where bodies are written.
  if (gap <= tolerance * 1.001 + 1e-12) return [];
  return [
    {
      kind,
      index,
      message: `the ${kind} lies ${gap} off the ${otherKind}, more than the tolerance ${tolerance}`,
      value: gap,
      tolerance,
      category: 'gap',
      test: 'Bad Gap',
      other_kind: otherKind,
      other_index: other,
    },
  ];
}

/** What OpenCascade finds beside: loops that cross each other or themselves, faces turned inside out. */
function nativeProblems({ oc }: Kernel, { prototype }: Body, level: number): BodyReport[] {
  const { shape, data, nativeFaces } = prototype;
  // The last argument turns on the geometric checks, so that level 0 stays with topology here too.
  const analyzer = analyzerOf(oc, shape, level >= 1);
  if (analyzer.IsValid()) return [];
  const category = level >= 1 ? 'geometric' : 'topological';
  // The native map counts from 1 and the body data from 0. Both must list the faces in the same
  // order for the reported index to be right.
  const faces = [...data.faces.keys()].filter(
    (face) => !analyzer.IsValid(nativeFaces.FindKey(face + 1)),
  );
  // The shape is invalid though each face passes by itself, so the report goes to the body as a
  // whole.
  if (faces.length === 0) {
    const message = 'the faces do not bound a solid the right way round';
    return [{ kind: 'body', index: 0, message, category, test: 'Bad Shape' }];
  }
  return faces.map((index) => ({
    kind: 'face',
    index,
    message: "the face's boundary crosses itself, leaves its surface or runs the wrong way round",
    category,
    test: 'Bad Face',
  }));
}
