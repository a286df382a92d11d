import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import type { BodyData } from './data.ts';
import { toBodyData } from './text/body-data.ts';
import { readShapeText } from './text/shape-text.ts';

/** A shape in its own frame, that a body and its rigid copies have in common: what is found out once holds for all. */
export class Prototype {
  readonly oc: OpenCascadeInstance;
  readonly #shape: TopoDS_Shape;
  #users = 1;
  #data: BodyData | undefined;

  /** Takes the shape over, for one user. */
  constructor(oc: OpenCascadeInstance, shape: TopoDS_Shape) {
    this.oc = oc;
    this.#shape = shape;
  }

  /** It must not be deleted, nor changed save for its mesh. */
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

  retain(): this {
    this.#users += 1;
    return this;
  }

  release(): void {
    this.#users -= 1;
    if (this.#users === 0) this.#shape.delete();
  }
}
