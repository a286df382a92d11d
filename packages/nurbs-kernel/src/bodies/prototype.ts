import type { IndexedShapeMap, OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import type { BodyData } from './data.ts';
import { toBodyData } from './text/body-data.ts';
import { readShapeText } from './text/shape-text.ts';

let lastId = 0;

/** A shape in its own frame, that a body and its rigid copies have in common: what is found out once holds for all. */
export class Prototype {
  /** A number that no other prototype ever gets. */
  readonly id = (lastId += 1);
  readonly oc: OpenCascadeInstance;
  readonly #shape: TopoDS_Shape;
  #users = 1;
  #data: BodyData | undefined;
  #faces: IndexedShapeMap | undefined;
  #edges: IndexedShapeMap | undefined;
  #solids: IndexedShapeMap | undefined;

  /** Takes the shape over, for one user. Without `data`, that is read of the shape when it is needed. */
  constructor(oc: OpenCascadeInstance, shape: TopoDS_Shape, data?: BodyData) {
    this.oc = oc;
    this.#shape = shape;
    this.#data = data;
  }

  /** The shape, which must not be deleted, nor changed save for its mesh. */
  get shape(): TopoDS_Shape {
    return this.#shape;
  }

  get data(): BodyData {
    this.#data ??= toBodyData(readShapeText(this.text));
    return this.#data;
  }

  get text(): string {
    // The text would hold the mesh, which makes it hundreds of times as long.
    this.oc.BRepTools.Clean(this.#shape, false);
    return this.oc.BRepToolsWrapper.Write(this.#shape);
  }

  /** The native faces, numbered from 1 in the order of the body's. They belong to the prototype. */
  get nativeFaces(): IndexedShapeMap {
    this.#faces ??= mapItems(this.oc, this.#shape, 'TopAbs_FACE');
    return this.#faces;
  }

  /** The native edges, numbered from 1 by their `nativeIndex`. */
  get nativeEdges(): IndexedShapeMap {
    this.#edges ??= mapItems(this.oc, this.#shape, 'TopAbs_EDGE');
    return this.#edges;
  }

  get nativeSolids(): TopoDS_Shape[] {
    this.#solids ??= mapItems(this.oc, this.#shape, 'TopAbs_SOLID');
    const solids = this.#solids;
    return Array.from({ length: solids.Extent() }, (_, index) => solids.FindKey(index + 1));
  }

  /** A solid of its own, for algorithms that change what they are given. Its items have the same numbers. */
  duplicate(): Prototype {
    using nowhere = new this.oc.gp_Trsf();
    using maker = new this.oc.BRepBuilderAPI_Transform(this.#shape, nowhere, true, false);
    return new Prototype(this.oc, maker.Shape(), this.data);
  }

  retain(): this {
    this.#users += 1;
    return this;
  }

  release(): void {
    this.#users -= 1;
    if (this.#users > 0) return;
    this.#faces?.delete();
    this.#edges?.delete();
    this.#solids?.delete();
    this.#shape.delete();
  }
}

function mapItems(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  kind: 'TopAbs_FACE' | 'TopAbs_EDGE' | 'TopAbs_SOLID',
): IndexedShapeMap {
  const items = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum[kind], items);
  return items;
}
