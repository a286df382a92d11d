import { sha256Hex } from '@zorlen/core';
import type { Vector } from '@zorlen/gltf';
import type { ModelFault } from '../language/model-fault.ts';
import type { Position } from '../language/syntax.ts';
import type { Geometry, GeometryKernel } from './kernel.ts';

/**
 * What a model describes, before anything is computed. Equal descriptions have equal ids, also in later renders, so
 * that what was computed once is found again (`GeometryCache`).
 */
export type Shape = ShapeFacts &
  (
    | {
        readonly kind: 'made';
        readonly make: MakeGeometry;
        readonly children: readonly Shape[];
        /** What a hull is made from in place of this shape, where the shape itself may have faults. */
        readonly forHull?: Shape | undefined;
        /** Set where its faces may enclose no solid (`OpenFaces`). */
        readonly openFaults?: OpenFaults | undefined;
      }
    | {
        readonly kind: Combination;
        readonly children: readonly Shape[];
      }
    | { readonly kind: 'placed'; readonly matrix: Matrix; readonly child: Shape }
    | {
        readonly kind: 'colored';
        readonly color: Color;
        readonly at: Position;
        readonly child: Shape;
      }
    | { readonly kind: 'module'; readonly at: Position; readonly child: Shape }
  );

/** What the model has marked for its pictures: a part of the shape ("#"), or something beside it ("%"). */
export interface MarkedShape {
  readonly mark: '#' | '%';
  readonly at: Position;
  readonly shape: Shape;
}

export type MadeShape = Extract<Shape, { kind: 'made' }>;

interface ShapeFacts {
  readonly id: number;
  /** What the shape is made by: "cube", "difference" or a module of the model. */
  readonly name: string;
  /** Undefined where there is no geometry at all. */
  readonly dimension: Dimension | undefined;
  /** All of it has one colour and comes from one module. */
  readonly isUniform: boolean;
  /** In the frame that the shape itself stands in. It changes no geometry. */
  readonly marked?: readonly MarkedShape[];
  /** There is nothing but what is marked, and the shape doesn't count among others. */
  readonly isAside?: true;
}

export type Dimension = 2 | 3;

/** Computes the geometry from that of the children. It frees neither. It may tell what is wrong with its result. */
export type MakeGeometry = (
  kernel: GeometryKernel,
  children: readonly Geometry[],
  tell: (fault: ModelFault) => void,
) => Geometry;

/** Four columns of a placement in space. */
export type Matrix = readonly number[];

/** Where the three axes and the origin come to lie. */
export function placement(x: Vector, y: Vector, z: Vector, origin: Vector = [0, 0, 0]): Matrix {
  return [...x, 0, ...y, 0, ...z, 0, ...origin, 1];
}

/** sRGB and alpha, from 0 to 1. */
export type Color = readonly [red: number, green: number, blue: number, alpha: number];

const LONGEST_KEY = 200; // longer ones are kept as digests: a list of points may have megabytes

/** Describes shapes, and knows all that were described before. */
export class ShapeTable {
  readonly #ids = new Map<string, number>();
  #lastId = 0;

  /** A shape of its own, or one made from others. `parameters` tell all that its geometry depends on. */
  made(
    { name, parameters, dimension, forHull, openFaults }: MadeFacts,
    make: MakeGeometry,
    children: readonly Shape[] = [],
  ): MadeShape {
    const id = this.#idOf(`${name}(${parameters})`, children);
    return {
      kind: 'made',
      id,
      name,
      dimension,
      isUniform: true,
      make,
      children,
      forHull,
      openFaults,
    };
  }

  /** Children of another dimension than the first have to be left out before. */
  combined(kind: Combination, children: readonly Shape[]): Shape {
    const aside = children.filter(({ isAside }) => isAside);
    if (aside.length === 0) return this.#combined(kind, children);
    const shape = this.#combined(
      kind,
      children.filter(({ isAside }) => !isAside),
    );
    return aside.flatMap(({ marked = [] }) => marked).reduce(withMarked, shape);
  }

  #combined(kind: Combination, children: readonly Shape[]): Shape {
    if (children.length === 1) return children[0]!;
    return {
      kind,
      id: this.#idOf(kind, children),
      name: kind,
      dimension: children.find(({ dimension }) => dimension !== undefined)?.dimension,
      isUniform: children.every(({ isUniform }) => isUniform),
      children,
    };
  }

  /** Marks a part of the model, or takes it out of the model. */
  marked(shape: Shape, mark: '#' | '%', at: Position): Shape {
    const marked = { shape, mark, at };
    if (mark === '#') return withMarked(shape, marked);
    return { ...withMarked(this.#combined('union', []), marked), isAside: true };
  }

  placed(child: Shape, matrix: Matrix): Shape {
    const id = this.#idOf(`at ${matrix.join()}`, [child]);
    return { ...factsOf(child), kind: 'placed', id, matrix, child };
  }

  /** Colours change no geometry, and neither do modules: the id stays. */
  colored(child: Shape, color: Color, at: Position): Shape {
    return { ...factsOf(child), kind: 'colored', isUniform: false, color, at, child };
  }

  module(child: Shape, name: string, at: Position): Shape {
    return { ...factsOf(child), kind: 'module', isUniform: false, name, at, child };
  }

  /** What a hull around the shape is made from: its parts needn't be joined for that. */
  forHull(shape: Shape): readonly Shape[] {
    if (shape.dimension === undefined) return [];
    switch (shape.kind) {
      case 'made':
        return [shape.forHull ?? shape];
      case 'placed':
        return this.forHull(shape.child).map((part) => this.placed(part, shape.matrix));
      case 'colored':
      case 'module':
        return this.forHull(shape.child);
      case 'union':
        return shape.children.flatMap((child) => this.forHull(child));
      default:
        return [shape];
    }
  }

  /** Forgets all. Shapes of before and after must not be mixed. */
  clear(): void {
    this.#ids.clear();
  }

  #idOf(key: string, children: readonly Shape[]): number {
    const own = key.length > LONGEST_KEY ? sha256Hex(new TextEncoder().encode(key)) : key;
    const full = `${own}<${children.map(({ id }) => id).join()}`;
    const known = this.#ids.get(full);
    if (known !== undefined) return known;
    this.#lastId += 1;
    this.#ids.set(full, this.#lastId);
    return this.#lastId;
  }
}

type Combination = 'union' | 'difference' | 'intersection';

function withMarked(shape: Shape, marked: MarkedShape): Shape {
  return { ...shape, marked: [...(shape.marked ?? []), marked] };
}

export interface MadeFacts {
  readonly name: string;
  readonly parameters: string;
  readonly dimension: Dimension;
  readonly forHull?: Shape;
  readonly openFaults?: OpenFaults | undefined;
}

/** What to say where a solid is needed, and the faces leave gaps. */
export interface OpenFaults {
  readonly refused: ModelFault;
  readonly mended: ModelFault;
}

/** Those of a file that may be all of the shape. */
export function openFaultsOf(shape: Shape): OpenFaults | undefined {
  if (shape.kind === 'made') return shape.openFaults;
  return 'child' in shape ? openFaultsOf(shape.child) : undefined;
}

function factsOf({ id, name, dimension, isUniform }: Shape): ShapeFacts {
  return { id, name, dimension, isUniform };
}
