import type { TopAbs_ShapeEnum, TopoDS_Shape } from 'replicad-opencascadejs';
import { hashCodeOf } from './extensions/hash-code.ts';
import type { Bindings } from './instance.ts';

/**
 * Has OpenCascade compute anew where edges lie on their surfaces. Cones of STEP files whose seam is off by a hair get no
 * triangles else, such as the countersinks of some programs. Doubling and halving changes no number.
 */
export function remakeSeams(oc: Bindings, shape: TopoDS_Shape): TopoDS_Shape {
  const parts = partsOf(oc, shape);
  const prototypes = new Set(parts.map(({ prototype }) => prototype));
  try {
    return prototypes.size < parts.length ? remakeEach(oc, parts) : remake(oc, shape);
  } finally {
    for (const { placed } of parts) placed.delete();
    for (const prototype of prototypes) prototype.delete();
  }
}

function remake(oc: Bindings, shape: TopoDS_Shape): TopoDS_Shape {
  using doubled = scale(oc, shape, 2);
  return scale(oc, doubled, 0.5);
}

function scale(oc: Bindings, shape: TopoDS_Shape, factor: number): TopoDS_Shape {
  using origin = new oc.gp_Pnt(0, 0, 0);
  using scaling = new oc.gp_Trsf();
  scaling.SetScale(origin, factor);
  using maker = new oc.BRepBuilderAPI_Transform(shape, scaling, true, false);
  return maker.Shape();
}

interface Part {
  readonly placed: TopoDS_Shape;
  /** The part without its place: the same object for all screws of a kind. */
  readonly prototype: TopoDS_Shape;
}

/** OpenCascade would give each screw of an assembly a surface of its own, which takes many times as long as reading it. */
function remakeEach(oc: Bindings, parts: readonly Part[]): TopoDS_Shape {
  const whole = new oc.TopoDS_Compound();
  using builder = new oc.TopoDS_Builder();
  builder.MakeCompound(whole);
  const remade = new Map<TopoDS_Shape, TopoDS_Shape>();
  for (const { placed, prototype } of parts) {
    const made = remade.getOrInsertComputed(prototype, () => remake(oc, prototype));
    using place = placed.Location();
    using moved = made.Located(place);
    using turned = moved.Oriented(placed.Orientation());
    builder.Add(whole, turned);
  }
  for (const made of remade.values()) made.delete();
  return whole;
}

/** The solids, and what belongs to none. */
function partsOf(oc: Bindings, shape: TopoDS_Shape): Part[] {
  const kinds = oc.TopAbs_ShapeEnum;
  const parts: Part[] = [];
  const known = new Map<number, TopoDS_Shape[]>();
  using origin = new oc.TopLoc_Location();
  let larger: TopAbs_ShapeEnum = kinds.TopAbs_SHAPE; // stands for none
  for (const kind of [
    kinds.TopAbs_SOLID,
    kinds.TopAbs_SHELL,
    kinds.TopAbs_FACE,
    kinds.TopAbs_WIRE,
    kinds.TopAbs_EDGE,
    kinds.TopAbs_VERTEX,
  ]) {
    using explorer = new oc.TopExp_Explorer(shape, kind, larger);
    for (; explorer.More(); explorer.Next()) {
      const placed = explorer.Current();
      const unplaced = placed.Located(origin);
      const alike = known.getOrInsertComputed(hashCodeOf(oc, unplaced), () => []);
      const prototype = alike.find((other) => other.IsPartner(unplaced));
      if (prototype) unplaced.delete();
      else alike.push(unplaced);
      parts.push({ placed, prototype: prototype ?? unplaced });
    }
    larger = kind;
  }
  return parts;
}
