import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { Body, createBody, type Marks } from '../bodies/body.ts';
import type { BodyData } from '../bodies/data.ts';
import { descentThrough } from '../bodies/history.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { freeBody } from '../bodies/lending.ts';
import { drainShapeList } from '../bodies/shape-lists.ts';
import { type BrepId, enumerations, type KernelEdge, type Point, type Tag } from '../records.ts';
import { closestOnCurve } from '../curves/closest.ts';
import { pointOn } from '../curves/evaluate.ts';
import { lengthBetween } from '../curves/length.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult, notSupported } from '../runtime/failures.ts';
import { distance, type Vector } from '../vectors.ts';
import { withPolesAside } from './polar-caps.ts';
import { reformRounds } from './round-forms/reform.ts';

const { RoundSection } = enumerations;

/** Rounds and bevels along edges. */
export interface RoundCalls {
  /** Rounds the edges in place. Where that fails, the body stays as it was. */
  round_edges(brep: BrepId, edges: readonly KernelEdge[], request: RoundRequest): RoundRecord;
  /** For each edge a new sheet: the round that it would get. */
  fillet_preview(brep: BrepId, edges: readonly KernelEdge[], radius: number): readonly BrepId[];
}

/** How edges are rounded or bevelled. Lists hold one entry for all edges, or one for each. */
export interface RoundRequest {
  /** A number of `RoundSection`. */
  readonly section: number;
  readonly radii: readonly number[];
  /** For bevels of two sizes, the ones on the other face: `radii` are then measured on `faces`. */
  readonly radii2?: readonly number[];
  readonly faces?: readonly number[];
  /** Radii that change along runs of edges, instead of `radii`. */
  readonly law?: RadiusLaw;
  /** 2 for rounds that begin with the curvature of their faces. */
  readonly continuity?: number;
  /** How full the section of rounds is; 1 for an arc. */
  readonly thumbweight?: number;
  /** How much farther from corners rounds end than they have to. */
  readonly setback?: number;
}

export interface RadiusLaw {
  /** The edges of each run in order, by their places in the list of edges. */
  readonly chains: readonly (readonly number[])[];
  /** Fractions of a run's length, from 0 to 1. */
  readonly at: readonly number[];
  readonly radii: readonly number[];
}

/** What became of a round: without a status it succeeded, else as much as is known of the place that failed. */
export interface RoundRecord {
  readonly status: string | null;
  readonly comment?: string;
  /** The place of an edge in the list of edges. */
  readonly edge?: number;
  /** The corner that failed. */
  readonly vertex?: Point;
}

export function roundCalls(kernel: Kernel): RoundCalls {
  const { oc, bodies } = kernel;
  return {
    round_edges(id, items, request) {
      const old = bodies.get(id);
      // The algorithm may widen the tolerances of edges, which copies of the body have in common. Of a duplicate it
      // takes three times as long as of one that was read.
      const copy = createBody(oc, oc.BRepToolsWrapper.Read(old.prototype.text), old.marks);
      const { body: source, edgeOf } = withPolesAside(oc, copy);
      try {
        const edges = items.map(({ index }) => edgeOf(index));
        const result =
          request.section === RoundSection.CHAMFER
            ? bevel(oc, source, edges, request)
            : round(oc, source, edges, request, (maker) =>
                reshaped(oc, source, edges, request, maker, resultOf(oc, source, maker)),
              );
        if (!(result instanceof Body)) return result;
        bodies.replace(id, new Body(result.prototype, old.placement, result.marks));
        freeBody(kernel, old);
        return { status: null };
      } finally {
        source.release();
      }
    },

    fillet_preview(id, items, radius) {
      const { prototype, placement } = bodies.get(id);
      const copy = createBody(oc, oc.BRepToolsWrapper.Read(prototype.text));
      const { body: source, edgeOf } = withPolesAside(oc, copy);
      try {
        const edges = items.map(({ index }) => edgeOf(index));
        // Each run by itself: corners would cut the rounds off, and fail where the rounds have no room together.
        const sheets = new Map<number, Body>();
        for (const run of runsAmong(oc, source, edges, radius)) {
          const failure = round(oc, source, run, { radii: [radius] }, (maker) => {
            for (const edge of run) sheets.set(edge, roundOf(source, maker, edge));
          });
          if (!failure) continue;
          for (const sheet of sheets.values()) sheet.release();
          const { status, comment = 'the rounds do not close' } = failure;
          throw (status === 'SM_ERR_INVALID_INPUT' ? invalidInput : noResult)(comment);
        }
        return edges.map((edge) => bodies.add(new Body(sheets.get(edge)!.prototype, placement)));
      } finally {
        source.release();
      }
    },
  };
}

/** The edges in groups that run on into each other. */
function runsAmong(
  oc: OpenCascadeInstance,
  source: Body,
  edges: readonly number[],
  radius: number,
): Iterable<readonly number[]> {
  using maker = new oc.BRepFilletAPI_MakeFillet(source.prototype.shape);
  const contours = new Contours(source, maker);
  for (const index of edges) {
    if (contours.of(index) !== undefined) continue;
    using edge = nativeEdge(source, index);
    maker.Add(radius, edge);
    contours.update();
  }
  return Map.groupBy(edges, (edge) => contours.of(edge) ?? `${edge} alone`).values();
}

/** The sheet that rounds one edge. */
function roundOf(source: Body, maker: RoundMaker, index: number): Body {
  const { oc } = source.prototype;
  using edge = nativeEdge(source, index);
  using builder = new oc.TopoDS_Builder();
  const sheet = new oc.TopoDS_Compound();
  builder.MakeCompound(sheet);
  drainShapeList(maker.Generated(edge), (face) => builder.Add(sheet, face));
  return createBody(oc, sheet);
}

/** The rounded body, with rounds of another section where one is asked for. */
function reshaped(
  oc: OpenCascadeInstance,
  source: Body,
  edges: readonly number[],
  { continuity = 1, thumbweight: fullness = 1, setback = 0 }: RoundRequest,
  maker: RoundMaker,
  result: Body | Failure,
): Body | Failure {
  const isUsual = continuity === 1 && fullness === 1 && setback === 0;
  if (!(result instanceof Body) || isUsual) return result;
  const rounds = new Set<number>();
  for (const index of edges) {
    using edge = nativeEdge(source, index);
    drainShapeList(maker.Generated(edge), (face) => {
      rounds.add(result.prototype.nativeFaces.FindIndex(face) - 1);
    });
  }
  try {
    return reformRounds(oc, result, [...rounds], { continuity, fullness, setback });
  } finally {
    result.release();
  }
}

type Failure = RoundRecord & { readonly status: string };
type RoundMaker = InstanceType<OpenCascadeInstance['BRepFilletAPI_MakeFillet']>;
type BevelMaker = InstanceType<OpenCascadeInstance['BRepFilletAPI_MakeChamfer']>;

const sizeAt = (sizes: readonly number[], at: number) => sizes[at] ?? sizes[0]!;

function round<Result = Body | Failure>(
  oc: OpenCascadeInstance,
  source: Body,
  edges: readonly number[],
  { radii, law }: Pick<RoundRequest, 'radii' | 'law'>,
  read: (maker: RoundMaker) => Result,
): Result | Failure {
  using maker = new oc.BRepFilletAPI_MakeFillet(source.prototype.shape);
  const contours = new Contours(source, maker);
  for (const [at, index] of edges.entries()) {
    using edge = nativeEdge(source, index);
    const radius = sizeAt(radii, at);
    const contour = contours.of(index);
    if (contour === undefined) {
      maker.Add(radius, edge);
      contours.update();
    } else if (radii.length > 1) {
      maker.SetRadius(radius, contour, edge); // a contour has the radius of its first edge till told otherwise
    }
  }
  const refusal = contours.findRefusal(edges);
  if (refusal) return refusal;
  if (law) applyLaw(source, maker, contours, edges, law);
  using progress = new oc.Message_ProgressRange();
  maker.Build(progress);
  return maker.IsDone() ? read(maker) : failureOf(source, maker, contours, edges);
}

function bevel(
  oc: OpenCascadeInstance,
  source: Body,
  edges: readonly number[],
  { radii, radii2 = [], faces = [] }: RoundRequest,
): Body | Failure {
  const { nativeFaces } = source.prototype;
  const sizes = new Map<number, string>();
  using maker = new oc.BRepFilletAPI_MakeChamfer(source.prototype.shape);
  const contours = new Contours(source, maker);
  for (const [at, index] of edges.entries()) {
    const first = sizeAt(radii, at);
    const second = radii2.length > 0 ? sizeAt(radii2, at) : first;
    const size = `${first} ${second}`;
    const contour = contours.of(index);
    if (contour !== undefined) {
      if (sizes.get(contour) === size) continue;
      throw notSupported(
        'edges that run on tangentially are not bevelled by several sizes',
        'give them the same one',
      );
    }
    using edge = nativeEdge(source, index);
    if (radii2.length > 0) {
      const face = faces[at] ?? faces[0];
      if (face === undefined) throw invalidInput('a bevel of two sizes needs a face');
      using reference = oc.TopoDS.Face(nativeFaces.FindKey(face + 1));
      maker.Add(first, second, edge, reference);
    } else {
      maker.Add(first, edge);
    }
    contours.update();
    sizes.set(maker.NbContours(), size);
  }
  const refusal = contours.findRefusal(edges);
  if (refusal) return refusal;
  using progress = new oc.Message_ProgressRange();
  maker.Build(progress);
  return maker.IsDone() ? resultOf(oc, source, maker) : { status: 'SM_ERR_NO_RESULT' };
}

/** OpenCascade's edge for an edge of the body. The caller frees it. */
function nativeEdge({ prototype }: Body, index: number) {
  const { nativeIndex } = prototype.data.edges[index]!;
  return prototype.oc.TopoDS.Edge(prototype.nativeEdges.FindKey(nativeIndex + 1));
}

/** What is rounded in one go: an edge with all that continue it, whether anybody asked for them or not. */
class Contours {
  readonly #source: Body;
  readonly #maker: RoundMaker | BevelMaker;
  /**
   * The contour of each edge, by the edge's native number. To ask the maker for each edge takes longer than the
   * rounding.
   */
  readonly #contours = new Map<number, { readonly contour: number; readonly place: number }>();
  #known = 0;

  constructor(source: Body, maker: RoundMaker | BevelMaker) {
    this.#source = source;
    this.#maker = maker;
  }

  /** The contour, from 1, that an edge lies in. */
  of(edge: number): number | undefined {
    return this.#find(edge)?.contour;
  }

  /** Where in its contour the edge comes, from 1. */
  placeOf(edge: number): number {
    return this.#find(edge)!.place;
  }

  #find(edge: number) {
    return this.#contours.get(this.#source.data.edges[edge]!.nativeIndex);
  }

  /** Reads the contours that were added. */
  update(): void {
    while (this.#known < this.#maker.NbContours()) {
      this.#known += 1;
      for (let place = 1; place <= this.#maker.NbEdges(this.#known); place += 1) {
        using edge = this.#maker.Edge(this.#known, place);
        const native = this.#source.prototype.nativeEdges.FindIndex(edge) - 1;
        this.#contours.set(native, { contour: this.#known, place });
      }
    }
  }

  /** Refuses edges that can't be rounded, and those that run on into edges that nobody asked to round. */
  findRefusal(edges: readonly number[]): Failure | undefined {
    const status = 'SM_ERR_INVALID_INPUT';
    const smooth = edges.findIndex((edge) => this.of(edge) === undefined);
    if (smooth >= 0) return { status, comment: 'the faces meet smoothly', edge: smooth };
    const natives = new Set(edges.map((edge) => this.#source.data.edges[edge]!.nativeIndex));
    const stranger = this.#contours.entries().find(([native]) => !natives.has(native));
    if (!stranger) return undefined;
    const edge = edges.findIndex((one) => this.of(one) === stranger[1].contour);
    return { status, comment: 'the edge runs on tangentially', edge };
  }
}

function failureOf(
  { prototype: { oc } }: Body,
  maker: RoundMaker,
  contours: Contours,
  edges: readonly number[],
): Failure {
  const status = 'SM_ERR_NO_RESULT';
  if (maker.NbFaultyVertices() > 0) {
    using vertex = maker.FaultyVertex(1);
    using point = oc.BRep_Tool.Pnt(vertex);
    return { status, vertex: [point.X(), point.Y(), point.Z()] };
  }
  if (maker.NbFaultyContours() === 0) return { status };
  const faulty = maker.FaultyContour(1);
  return { status, edge: edges.findIndex((edge) => contours.of(edge) === faulty) };
}

function resultOf(
  oc: OpenCascadeInstance,
  source: Body,
  maker: RoundMaker | BevelMaker,
): Body | Failure {
  const shape = maker.Shape();
  if (shape.IsNull()) {
    shape.delete();
    return { status: 'SM_ERR_NO_RESULT' };
  }
  const result = createBody(oc, shape);
  result.marks = withShortenedEdges(source, result, descentThrough(maker, [source], result));
  return result;
}

/** Of edges that end at a round now the history tells nothing. They lie on the old ones, between the same faces. */
function withShortenedEdges(source: Body, { prototype: { data } }: Body, marks: Marks): Marks {
  const { tags } = marks;
  if (typeof tags === 'number') return marks;
  const old = source.tags;
  const between = new Map<string, number[]>();
  for (const [edge, faces] of adjacencyOf(source.data).facesOfEdge.entries()) {
    for (const pair of pairsOf(faces.map((face) => old.faces[face]!))) {
      between.getOrInsertComputed(pair, () => []).push(edge);
    }
  }
  const { facesOfEdge } = adjacencyOf(data);
  const edges = tags.edges.map((known, edge) => {
    if (known.length > 0) return known;
    const curve = data.edges[edge]!.curve!;
    const middle = pointOn(curve, (curve.from + curve.to) / 2);
    const candidates = pairsOf(facesOfEdge[edge]!.map((face) => tags.faces[face]!)).flatMap(
      (pair) => between.get(pair) ?? [],
    );
    const before = candidates.find((one) => {
      const whole = source.data.edges[one]!.curve;
      return whole && closestOnCurve(whole, middle).distance <= 1e-6;
    });
    return before === undefined ? known : old.edges[before]!;
  });
  return { ...marks, tags: { ...tags, edges } };
}

/** Every way to take a tag of each face around an edge, whichever face comes first. */
function pairsOf([one = [], other = one]: readonly (readonly Tag[])[]): string[] {
  return one.flatMap((a) => other.map((b) => [a, b].toSorted().join(' ')));
}

/** Gives each edge its stretch of the law. Contours run either way along their chains. */
function applyLaw(
  source: Body,
  maker: RoundMaker,
  contours: Contours,
  edges: readonly number[],
  law: RadiusLaw,
): void {
  const { oc } = source.prototype;
  for (const members of law.chains) {
    const chain = members.map((at) => edges[at]!);
    const lengths = chain.map((edge) => lengthOf(source.data, edge));
    const total = lengths.reduce((sum, length) => sum + length, 0);
    const isBackward = runsBackward(source, maker, contours, chain);
    let before = 0;
    for (const [at, edge] of chain.entries()) {
      const [from, to] = [before / total, (before + lengths[at]!) / total];
      before += lengths[at]!;
      const steps = law.at.length === 2 ? 1 : CURVED_STEPS;
      const radii = Array.from({ length: steps + 1 }, (_, step) =>
        radiusAt(law, from + ((to - from) * step) / steps),
      );
      if (isBackward) radii.reverse();
      using places = new oc.NCollection_Array1_gp_Pnt2d(1, radii.length);
      for (const [step, radius] of radii.entries()) {
        using place = new oc.gp_Pnt2d(step / steps, radius);
        places.SetValue(step + 1, place);
      }
      maker.SetRadius(places, contours.of(edge)!, contours.placeOf(edge));
    }
  }
}

/** The kernel lays a smooth curve through radii at so many places of an edge. */
const CURVED_STEPS = 8;

const lengthOf = ({ edges }: BodyData, edge: number): number => {
  const curve = edges[edge]!.curve!;
  return lengthBetween(curve, curve.from, curve.to);
};

function runsBackward(
  { prototype: { oc }, data: { edges, vertices } }: Body,
  maker: RoundMaker,
  contours: Contours,
  chain: readonly number[],
): boolean {
  const [first] = chain as readonly [number];
  if (chain.length > 1) return contours.placeOf(first) > contours.placeOf(chain.at(-1)!);
  using vertex = maker.FirstVertex(contours.of(first)!);
  using point = oc.BRep_Tool.Pnt(vertex);
  const start: Vector = [point.X(), point.Y(), point.Z()];
  const ends = [edges[first]!.start, edges[first]!.end].map((end) => vertices[end]!.point);
  return distance(start, ends[0]!) > distance(start, ends[1]!);
}

/**
 * The radius at a fraction of the run: linear between two places, and through more of them a curve that never leaves the
 * range of the two radii around it.
 */
function radiusAt({ at, radii }: RadiusLaw, place: number): number {
  const next = Math.max(
    1,
    at.findIndex((one) => one >= place),
  );
  const slopes = at.slice(1).map((one, i) => (radii[i + 1]! - radii[i]!) / (one - at[i]!));
  const slopeAt = (i: number) => {
    const [before, after] = [slopes[i - 1], slopes[i]];
    if (before === undefined || after === undefined) return before ?? after!;
    return before * after <= 0 ? 0 : (2 * before * after) / (before + after);
  };
  const [from, width] = [at[next - 1]!, at[next]! - at[next - 1]!];
  const t = (place - from) / width;
  const [r0, r1] = [radii[next - 1]!, radii[next]!];
  const [s0, s1] = [slopeAt(next - 1) * width, slopeAt(next) * width];
  return (
    r0 * (1 + 2 * t) * (1 - t) ** 2 +
    s0 * t * (1 - t) ** 2 +
    r1 * t * t * (3 - 2 * t) +
    s1 * t * t * (t - 1)
  );
}
