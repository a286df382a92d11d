import { randomUuid } from '@zorlen/core';
import type { OpenCascadeInstance, TopLoc_Location, TopoDS_Shape } from '@zorlen/opencascade';
import type {
  BrepId,
  CurveId,
  KernelEdge,
  KernelFace,
  KernelItem,
  KernelVertex,
  Rgb,
  SurfaceId,
  Tag,
} from '../records.ts';
import {
  composed,
  identity,
  movedCurve,
  movedSurface,
  movePoint,
  type Matrix,
} from '../placements.ts';
import type { BodyData } from './data.ts';
import { nativeLocation } from './native-shapes.ts';
import { Prototype } from './prototype.ts';

/** What is known of a body's faces and edges beside their geometry. */
export interface Marks {
  readonly tags: TopologyTags;
  /** Colours and names by face, or null where no face has any of its own. */
  readonly attributes: readonly FaceAttributes[] | null;
}

/** Tags by face and by edge, or the number of the body that all of them are made from when somebody asks. */
export type TopologyTags = number | ItemTags;

export interface ItemTags {
  readonly faces: readonly (readonly Tag[])[];
  readonly edges: readonly (readonly Tag[])[];
}

export interface FaceAttributes {
  readonly color: Rgb | null;
  readonly name: string | null;
}

/** Bodies travel between kernels with their tags, so those of two kernels must differ. */
const kernelName = randomUuid().slice(0, 8);
let bodyCount = 0;

/** Marks of a body that descends from no other. */
export function freshMarks(): Marks {
  bodyCount += 1;
  return { tags: bodyCount, attributes: null };
}

const freshTag = (body: number, item: number): Tag => `${kernelName}.${body}.${item}`;

/** Tags with new ones for items that descend from no other. Copies of a body have them in common. */
const completedTags = new WeakMap<ItemTags, ItemTags>();

function completed(tags: ItemTags): ItemTags {
  return completedTags.getOrInsertComputed(tags, () => {
    const { faces, edges } = tags;
    if ([...faces, ...edges].every(({ length }) => length > 0)) return tags;
    bodyCount += 1;
    const body = bodyCount;
    const complete = (items: readonly (readonly Tag[])[], from: number) =>
      items.map((known, index) => (known.length > 0 ? known : [freshTag(body, from + index)]));
    return { faces: complete(faces, 0), edges: complete(edges, faces.length) };
  });
}

/** A body: a prototype at its place, with its marks. Whoever changes a body in place puts a new one under its id. */
export class Body {
  readonly prototype: Prototype;
  readonly placement: Matrix;
  marks: Marks;
  /** Ids that were lent out for the curves and surfaces of the body's edges and faces. */
  readonly lentCurves = new Map<number, CurveId>();
  readonly lentSurfaces = new Map<number, SurfaceId>();
  #data: BodyData | undefined;
  #shape: TopoDS_Shape | undefined;
  #location: TopLoc_Location | undefined;
  #items: { faces: KernelFace[]; edges: KernelEdge[]; vertices: KernelVertex[] } | undefined;

  /** Takes one use of the prototype over. */
  constructor(prototype: Prototype, placement: Matrix = identity, marks: Marks = freshMarks()) {
    this.prototype = prototype;
    this.placement = placement;
    this.marks = marks;
  }

  /** The body's data, with everything at its place. */
  get data(): BodyData {
    this.#data ??= placeData(this.prototype.data, this.placement);
    return this.#data;
  }

  /** The tags of all items. Each item has at least one, so that it is found again in what becomes of the body. */
  get tags(): ItemTags {
    const { tags } = this.marks;
    if (typeof tags !== 'number') return completed(tags);
    const { faces, edges } = this.prototype.data;
    return {
      faces: faces.map((_, index) => [freshTag(tags, index)]),
      edges: edges
        .filter(({ curve }) => curve)
        .map((_, index) => [freshTag(tags, faces.length + index)]),
    };
  }

  get faceAttributes(): readonly FaceAttributes[] {
    const { attributes } = this.marks;
    return attributes ?? this.prototype.data.faces.map(() => ({ color: null, name: null }));
  }

  renewTags(): void {
    this.marks = { ...this.marks, tags: freshMarks().tags };
  }

  /** The shape at its place. It belongs to the body. */
  get shape(): TopoDS_Shape {
    if (this.placement === identity) return this.prototype.shape;
    this.#shape ??= this.placeItem(this.prototype.shape);
    return this.#shape;
  }

  /** A copy of the prototype's shape, or of an item of it, at the body's place. The caller owns it. */
  placeItem(item: TopoDS_Shape): TopoDS_Shape {
    // OpenCascade takes shapes for the same only when their location is the very same object.
    this.#location ??= nativeLocation(this.prototype.oc, this.placement);
    return item.Moved(this.#location);
  }

  /** The items under the body's id: the same objects each time. */
  itemsOf(id: BrepId) {
    this.#items ??= createItems(id, this.prototype.data);
    return this.#items;
  }

  copy(): Body {
    return new Body(this.prototype.retain(), this.placement, this.marks);
  }

  /** A copy with a solid of its own. */
  duplicate(): Body {
    return new Body(this.prototype.duplicate(), this.placement, this.marks);
  }

  /** A copy moved by a turn and a shift. */
  moved(matrix: Matrix): Body {
    return new Body(this.prototype.retain(), composed(matrix, this.placement), this.marks);
  }

  release(): void {
    this.#shape?.delete();
    this.#location?.delete();
    this.#shape = this.#location = undefined;
    this.prototype.release();
  }
}

/** Takes a new shape over. It must not have been moved as a whole: only what is inside of it may have a location. */
export function createBody(oc: OpenCascadeInstance, shape: TopoDS_Shape, marks?: Marks): Body {
  return new Body(new Prototype(oc, shape), identity, marks);
}

function placeData(data: BodyData, placement: Matrix): BodyData {
  if (placement === identity) return data;
  return {
    vertices: data.vertices.map((vertex) => ({
      ...vertex,
      point: movePoint(placement, vertex.point),
    })),
    edges: data.edges.map((edge) => ({
      ...edge,
      curve: edge.curve && movedCurve(edge.curve, placement),
    })),
    faces: data.faces.map((face) => ({ ...face, surface: movedSurface(face.surface, placement) })),
    shells: data.shells,
  };
}

function createItems(body: BrepId, { faces, edges, vertices }: BodyData) {
  const list = <Kind extends 'face' | 'edge' | 'vertex'>(kind: Kind, items: readonly unknown[]) =>
    items.map((_, index): KernelItem<Kind> => Object.freeze({ kind, body, index }));
  return {
    faces: list('face', faces),
    edges: list(
      'edge',
      edges.filter(({ curve }) => curve),
    ),
    vertices: list('vertex', vertices),
  };
}
