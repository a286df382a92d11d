/*
 * Turns one STEP body into flat lists of vertices, curves, edges, surfaces, faces and shells that
 * refer to each other by index. Reading goes down from the body through shells, faces and loops to
 * edges and points, and each step adds its record and hands back its index. Maps from instance
 * numbers to indexes let faces share edges and vertices, which is what connects them. Colours, the
 * product's name and the uncertainty come from the caller's context.
 */
import type {
  CurveData,
  EdgeData,
  FaceData,
  LoopData,
  Point,
  ShellData,
  SurfaceData,
} from '@zorlen/nurbs-kernel';
import type { BodyData } from '../body/record.ts';
import { type _Interp, _isTrue } from './interpreter.ts';
import {
  type StepColors,
  type Value,
  itemAt,
  integerOf,
  itemsOf,
} from '@zorlen/opencascade/step-text';

/** How files call what is a body. */
export const BODY_TYPES = [
  'MANIFOLD_SOLID_BREP',
  'BREP_WITH_VOIDS',
  'FACETED_BREP',
  'SHELL_BASED_SURFACE_MODEL',
];

/** Some programs write this for no name, others the number of the instance. */
const NAMELESS = /^\s*(?:NONE|#\d+)?\s*$/;

/** What a body has from the rest of its file. */
export interface BodyContext {
  readonly colors: StepColors;
  readonly product: string;
  /** Whether the product has no other body. People know both by the product's name then. */
  readonly isAlone: boolean;
  readonly uncertainty: number | null;
}

/** Reads the boundary of one body. */
export function readBody(interp: _Interp, id: number, context: BodyContext): BodyData {
  return new BodyReader(interp, context).read(id);
}

/**
 * Good for one body: read() fills the lists and returns those same arrays, so a second call would
 * add to the first body's data.
 */
class BodyReader {
  readonly #interp: _Interp;
  readonly #context: BodyContext;
  readonly #vertices: Point[] = [];
  readonly #curves: CurveData[] = [];
  readonly #edges: EdgeData[] = [];
  readonly #surfaces: SurfaceData[] = [];
  readonly #faces: FaceData[] = [];
  readonly #shells: ShellData[] = [];
  readonly #vertexNumbers = new Map<number, number>();
  readonly #edgeNumbers = new Map<number, number>();
  /** Edges between the corners of faces that have no edges of their own. */
  readonly #lineNumbers = new Map<string, number>();

  constructor(interp: _Interp, context: BodyContext) {
    this.#interp = interp;
    this.#context = context;
  }

  read(id: number): BodyData {
    const [type, values] = this.#interp.file.get(id);
    const isSheet = type === 'SHELL_BASED_SURFACE_MODEL';
    // For a solid the outer shell comes first and the cavities follow.
    const shells = isSheet
      ? itemsOf(itemAt(values, 1))
      : [itemAt(values, 1), ...(type === 'BREP_WITH_VOIDS' ? itemsOf(itemAt(values, 2)) : [])];
    for (const shell of shells) this.#shell(shell, false);
    const { colors, product, isAlone, uncertainty } = this.#context;
    const told = itemAt(values, 0);
    // With the product 'Bracket', a lone body is called 'Bracket' whatever it says itself. One of
    // several keeps its own 'Rib', while 'NONE' or '#12' count as no name and give 'Bracket'
    // again.
    const own = typeof told === 'string' && !NAMELESS.test(told) ? told : '';
    return {
      kind: isSheet ? 'sheet' : 'solid',
      name: (isAlone && product) || own || product,
      vertices: this.#vertices,
      curves: this.#curves,
      edges: this.#edges,
      surfaces: this.#surfaces,
      faces: this.#faces,
      shells: this.#shells,
      color: [id, ...shells.map(integerOf)].map((item) => colors.get(item)).find(Boolean) ?? null,
      product,
      entity: `#${id}`,
      uncertainty,
    };
  }

  #shell(ref: Value, reversed: boolean): void {
    const [type, values] = this.#interp.file.get(ref);
    if (type.startsWith('ORIENTED_')) {
      const inner = itemAt(values, 2);
      if (integerOf(inner) === integerOf(ref))
        throw new RangeError(`#${integerOf(ref)} refers to itself`);
      // Each orientation of .F. flips the sense gathered so far: false becomes true, and a second
      // .F. inside turns it back to false.
      this.#shell(inner, reversed !== !_isTrue(values[3]));
      return;
    }
    const faces = itemsOf(itemAt(values, 1)).map((face) => this.#face(face));
    this.#shells.push({ faces, reversed, closed: type !== 'OPEN_SHELL' });
  }

  #face(ref: Value): number {
    const [, [name, bounds, surface, sense]] = this.#interp.file.get(ref);
    const loops = itemsOf(bounds ?? null).flatMap((bound) => this.#loop(bound));
    // push returns the new length, so one less is the index of what was just added. The same holds
    // for the other lists here.
    return (
      this.#faces.push({
        surface: this.#surfaces.push(this.#interp.surface(surface!)) - 1,
        same_sense: _isTrue(sense),
        loops,
        name: typeof name === 'string' ? name : '',
        color: this.#context.colors.get(integerOf(ref)) ?? null,
      }) - 1
    );
  }

  #loop(bound: Value): LoopData[] {
    const { file } = this.#interp;
    const [boundType, [, loop, orientation]] = file.get(bound);
    const [type, values] = file.get(loop!);
    if (type === 'VERTEX_LOOP') return [{ vertex: this.#vertex(itemAt(values, 1)), outer: false }];
    const edges =
      type === 'POLY_LOOP'
        ? this.#polygon(itemsOf(itemAt(values, 1)))
        : itemsOf(itemAt(values, 1)).map((edge) => this.#orientedEdge(edge));
    // Walking a loop the other way reverses both the order and each edge's sense: edge 3 forward,
    // then edge 4 backward, becomes edge 4 forward, then edge 3 backward.
    const turned = edges.toReversed().map(([edge, forward]) => [edge, !forward] as const);
    const outer = boundType === 'FACE_OUTER_BOUND';
    return [{ edges: _isTrue(orientation) ? edges : turned, outer }];
  }

  #orientedEdge(ref: Value): readonly [number, boolean] {
    const [, values] = this.#interp.file.get(ref);
    return [this.#edge(itemAt(values, 3)), _isTrue(values[4])];
  }

  /**
   * Two faces that name the same edge instance get the same index. The ends and the curve are
   * added only on the first call.
   */
  #edge(ref: Value): number {
    return this.#edgeNumbers.getOrInsertComputed(integerOf(ref), () => {
      const [, [, start, end, curve, sense]] = this.#interp.file.get(ref);
      return (
        this.#edges.push({
          v0: this.#vertex(start!),
          v1: this.#vertex(end!),
          curve: this.#curves.push(this.#interp.curve(curve!)) - 1,
          same_sense: _isTrue(sense),
        }) - 1
      );
    });
  }

  #vertex(ref: Value): number {
    // Vertices are shared by instance number, not by position, so two instances with equal
    // coordinates stay two vertices.
    return this.#vertexNumbers.getOrInsertComputed(integerOf(ref), () => {
      const [type, values] = this.#interp.file.get(ref);
      // Corners of a POLY_LOOP are points themselves; the ends of an edge wrap theirs in a vertex.
      const point = type === 'CARTESIAN_POINT' ? ref : itemAt(values, 1);
      return this.#vertices.push(this.#interp.point(point)) - 1;
    });
  }

  #polygon(points: readonly Value[]): (readonly [number, boolean])[] {
    const corners = points.map((point) => this.#vertex(point));
    return corners.map((from, at) => {
      const to = corners[(at + 1) % corners.length]!;
      // Neighbouring faces run along their common side in opposite directions. If one has added an
      // edge from 0 to 1, another that goes from 1 to 0 finds the key "0 1" and uses that edge
      // backward.
      const known = this.#lineNumbers.get(`${to} ${from}`);
      if (known !== undefined) return [known, false] as const;
      const [origin, end] = [this.#vertices[from]!, this.#vertices[to]!];
      // Not scaled to unit length: it spans the whole way from one corner to the next.
      const direction: Point = [end[0] - origin[0], end[1] - origin[1], end[2] - origin[2]];
      const curve = this.#curves.push({ kind: 'line', origin, direction }) - 1;
      const edge = this.#edges.push({ v0: from, v1: to, curve, same_sense: true }) - 1;
      this.#lineNumbers.set(`${from} ${to}`, edge);
      return [edge, true] as const;
    });
  }
}
