/*
 * Turns a solid, shell or face of an IGES file into one flat BodyData, whose records name each
 * other by index. Reading goes from shells down to faces, loops, edges and vertices, and each
 * level places its entity within the matrix handed down to it. One SolidReader serves one body, so
 * its indices mean nothing in another. Edges and vertices are kept by their place in the file's
 * lists, which is how neighbouring faces come to share them.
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
import type { Matrix } from '../../values/matrices.ts';
import type { BodyData } from '../body/record.ts';
import { curve } from './curves.ts';
import type { Entity, Value } from './file.ts';
import type { _Interp } from './interpreter.ts';
import { surface } from './surfaces.ts';

/** Reads a solid that the file tells with its shells, faces and edges, or a shell or face of that kind alone. */
export function readSolid(interp: _Interp, entity: Entity, within: Matrix): BodyData {
  const { type, de, params } = entity;
  // Shells and faces place themselves when they are read, so their own matrix must not go in here,
  // or it would apply twice.
  const reader = new SolidReader(interp, type === 186 ? interp.placed(entity, within) : within);
  const [side, count] = type === 186 ? interp.ints(entity, 1, 2) : [1, 0];
  if (type === 510) reader.faceAlone(de);
  else reader.shell(type === 186 ? params[0] : de, side !== 1);
  // Voids come as pairs of a shell and its orientation flag: two of them fill 3 to 6, and the name
  // is looked up from 7. For a shell or face alone the count is 0 and nothing is read.
  const voids = interp.ints(entity, 3, 2 * count!);
  for (let at = 0; at < count!; at += 1) reader.shell(voids[2 * at], voids[2 * at + 1] !== 1);
  return {
    kind: type === 186 ? 'solid' : 'sheet',
    name: interp.name(entity, type === 186 ? 3 + 2 * count! : null),
    vertices: reader.vertices,
    curves: reader.curves,
    edges: reader.edges,
    surfaces: reader.surfaces,
    faces: reader.faces,
    shells: reader.shells,
    color: interp.color(entity),
    product: '',
    entity: `DE ${de}`,
    uncertainty: interp.resolution,
  };
}

class SolidReader {
  readonly vertices: Point[] = [];
  readonly curves: CurveData[] = [];
  readonly edges: EdgeData[] = [];
  readonly surfaces: SurfaceData[] = [];
  readonly faces: FaceData[] = [];
  readonly shells: ShellData[] = [];
  /** Vertices by their list and place in it: faces that name the same one share it. */
  readonly #vertexAt = new Map<string, number>();
  /**
   * Edges by list and place, so that faces which meet along an edge refer to one record.
   */
  readonly #edgeAt = new Map<string, number>();
  readonly #interp: _Interp;
  readonly #solid: Matrix;

  constructor(interp: _Interp, solid: Matrix) {
    this.#interp = interp;
    this.#solid = solid;
  }

  shell(pointer: Value | undefined, reversed: boolean): void {
    const interp = this.#interp;
    const entity = interp.get(pointer, 514);
    const m = interp.placed(entity, this.#solid);
    const [count] = interp.ints(entity, 0, 1) as [number];
    const uses = interp.ints(entity, 1, 2 * count);
    const faces = Array.from({ length: count }, (_, at) =>
      this.#face(uses[2 * at]!, uses[2 * at + 1] === 1, m),
    );
    this.shells.push({ faces, reversed, closed: entity.form !== 2 });
  }

  faceAlone(pointer: number): void {
    const face = this.#face(pointer, true, this.#solid);
    this.shells.push({ faces: [face], reversed: false, closed: false });
  }

  #face(pointer: number, agrees: boolean, within: Matrix): number {
    const interp = this.#interp;
    const entity = interp.get(pointer, 510);
    const m = interp.placed(entity, within);
    const [count, hasOuter] = interp.ints(entity, 1, 2) as [number, number];
    const loops = interp
      .ints(entity, 3, count)
      .flatMap((loop, at) => this.#loop(loop, agrees, hasOuter === 1 && at === 0, m));
    // A face looks along the kernel's normal when both flags say the same: one used backwards
    // (agrees is false) on a surface of sense -1 gets same_sense true.
    const { surface: told, sense } = surface(interp, entity.params[0], m);
    return (
      this.faces.push({
        surface: this.surfaces.push(told) - 1,
        same_sense: agrees === sense > 0,
        loops,
        name: interp.name(entity, 3 + count),
        color: interp.color(entity),
      }) - 1
    );
  }

  #loop(pointer: number, agrees: boolean, outer: boolean, within: Matrix): LoopData[] {
    const interp = this.#interp;
    const entity = interp.get(pointer, 508);
    const m = interp.placed(entity, within);
    const edges: (readonly [edge: number, forward: boolean])[] = [];
    let vertex: number | null = null;
    let at = 1;
    for (let [left] = interp.ints(entity, 0, 1) as [number]; left > 0; left -= 1) {
      const [type, list, index, side, images] = interp.ints(entity, at, 5) as [
        number,
        number,
        number,
        number,
        number,
      ];
      if (type === 1) vertex = this.#vertex(list, index, m);
      else edges.push([this.#edge(list, index, m), side === 1]);
      // With 2 images the next use starts 9 numbers on. A negative count is taken as 0, so the
      // position still moves forward.
      at += 5 + 2 * Math.max(images, 0); // how the edge runs in u and v isn't needed
    }
    if (edges.length > 0) {
      // Running a loop backwards takes both the reverse order and a flipped flag on each edge, or
      // their ends would no longer meet.
      const turned = edges.toReversed().map(([edge, forward]) => [edge, !forward] as const);
      return [{ edges: agrees ? edges : turned, outer }];
    }
    // A vertex stands for the loop only where there are no edges. A loop with neither vanishes,
    // which is why the result is an array.
    return vertex === null ? [] : [{ vertex, outer: false }];
  }

  /**
   * Places count from 1, so vertex 2 has its coordinates at 4 to 6. The returned index is the new
   * length of the array less 1.
   */
  #vertex(list: number, index: number, within: Matrix): number {
    return this.#vertexAt.getOrInsertComputed(`${list} ${index}`, () => {
      const interp = this.#interp;
      const entity = interp.get(list, 502);
      const [count] = interp.ints(entity, 0, 1) as [number];
      checkIndex('vertex', index, list, count);
      const point = interp.nums(entity, 1 + 3 * (index - 1), 3);
      return this.vertices.push(interp.P(interp.placed(entity, within), point)) - 1;
    });
  }

  /**
   * Each entry has five numbers, so edge 3 starts at 11. Its curve and both vertex lists are
   * placed within the matrix of the edge list. The edge always runs as its curve does; the flag in
   * the loop tells which way a face uses it.
   */
  #edge(list: number, index: number, within: Matrix): number {
    return this.#edgeAt.getOrInsertComputed(`${list} ${index}`, () => {
      const interp = this.#interp;
      const entity = interp.get(list, 504);
      const [count] = interp.ints(entity, 0, 1) as [number];
      checkIndex('edge', index, list, count);
      const m = interp.placed(entity, within);
      const [told, startList, start, endList, end] = interp.ints(
        entity,
        1 + 5 * (index - 1),
        5,
      ) as [number, number, number, number, number];
      const piece = curve(interp, told, m, 'the curve of an edge');
      return (
        this.edges.push({
          curve: this.curves.push(piece.curve) - 1,
          v0: this.#vertex(startList, start, m),
          v1: this.#vertex(endList, end, m),
          same_sense: true,
        }) - 1
      );
    });
  }
}

/**
 * Must run before the entry is read, since a place past the count would take its numbers from
 * beyond the list. A NaN fails both comparisons and is refused too.
 */
function checkIndex(kind: string, index: number, list: number, count: number): void {
  if (index >= 1 && index <= count) return;
  throw new RangeError(
    `IGES: ${kind} ${index} of the ${kind} list at DE ${list}, which has ${count}`,
  );
}
