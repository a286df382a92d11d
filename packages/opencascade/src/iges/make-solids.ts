import type {
  Bnd_Box,
  TopoDS_Shape,
  TopoDS_Solid,
} from '@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js';
import type { SecondOcctBuild } from '../second-build.ts';

/** How far apart two faces may be that count as joined, in millimetres. */
const closeFit = 0.001;
const looseFit = 0.01; // older programs wrote no better

/**
 * Makes solids of what an IGES file has. Most programs write the faces of a solid there and not how they belong
 * together, so faces are sewn together, and those that enclose something are a solid.
 */
export function makeSolids(oc: SecondOcctBuild, read: TopoDS_Shape): TopoDS_Shape {
  const { groups, others } = sortShapes(oc, read);
  // Faces of one group are tried first, since bodies of different groups may touch.
  const sewn = groups.map((faces) => sewFaces(oc, faces, closeFit));
  const rest = sewFaces(
    oc,
    sewn.flatMap(({ open }) => open),
    looseFit,
  );
  const closed = [...sewn, rest].flatMap(({ closed }) => closed);
  return joinShapes(oc, [...others, ...createBodies(oc, closed), ...rest.open]);
}

interface SortedShapes {
  /** The faces that no solid has, as the file groups them. */
  readonly groups: TopoDS_Shape[][];
  readonly others: TopoDS_Shape[];
}

function sortShapes(oc: SecondOcctBuild, read: TopoDS_Shape): SortedShapes {
  const { TopAbs_COMPOUND, TopAbs_SHELL, TopAbs_FACE } = oc.TopAbs_ShapeEnum;
  const sorted: SortedShapes = { groups: [], others: [] };
  const sortInto = (faces: TopoDS_Shape[], shape: TopoDS_Shape) => {
    const kind = shape.ShapeType();
    if (kind === TopAbs_COMPOUND) {
      const group: TopoDS_Shape[] = [];
      sorted.groups.push(group);
      for (const child of childrenOf(oc, shape)) sortInto(group, child);
    } else if (kind === TopAbs_SHELL || kind === TopAbs_FACE) {
      faces.push(shape);
    } else {
      sorted.others.push(shape);
    }
  };
  const single: TopoDS_Shape[] = [];
  sorted.groups.push(single);
  sortInto(single, read);
  return sorted;
}

interface SewnFaces {
  /** Shells that enclose something. */
  readonly closed: readonly TopoDS_Shape[];
  readonly open: readonly TopoDS_Shape[];
}

/**
 * Cutting edges where others end takes up to twenty times as long as all else, so it is left to what doesn't close
 * without.
 */
function sewFaces(
  oc: SecondOcctBuild,
  faces: readonly TopoDS_Shape[],
  tolerance: number,
): SewnFaces {
  const whole = joinEdges(oc, faces, { tolerance, isCutting: false });
  const rest = joinEdges(oc, whole.open, { tolerance, isCutting: true });
  return { closed: [...whole.closed, ...rest.closed], open: rest.open };
}

function joinEdges(
  oc: SecondOcctBuild,
  parts: readonly TopoDS_Shape[],
  { tolerance, isCutting }: { readonly tolerance: number; readonly isCutting: boolean },
): SewnFaces {
  if (parts.length === 0) return { closed: [], open: [] };
  const sewing = new oc.BRepBuilderAPI_Sewing(tolerance, true, true, isCutting, false);
  for (const part of parts) sewing.Add(part);
  sewing.Perform(new oc.Message_ProgressRange_1());
  const sewn = sewing.SewedShape();
  const isSingle = sewn.ShapeType() !== oc.TopAbs_ShapeEnum.TopAbs_COMPOUND;
  const shells = (isSingle ? [sewn] : childrenOf(oc, sewn)).map((part) => asShell(oc, part));
  const { closed = [], open = [] } = Object.groupBy(shells, (shell) =>
    oc.BRep_Tool.IsClosed_1(shell) ? 'closed' : 'open',
  );
  return { closed, open };
}

/** A face that is closed by itself, such as a ball's, comes out of the sewing without a shell. */
function asShell(oc: SecondOcctBuild, part: TopoDS_Shape): TopoDS_Shape {
  if (part.ShapeType() !== oc.TopAbs_ShapeEnum.TopAbs_FACE) return part;
  const shell = new oc.TopoDS_Shell();
  const builder = new oc.BRep_Builder();
  builder.MakeShell(shell);
  builder.Add(shell, part);
  return shell;
}

interface Body {
  readonly solid: TopoDS_Solid;
  readonly volume: number;
  readonly box: Bnd_Box;
}

/** A shell within another one is a cavity there, and a shell within a cavity is a body again. */
function createBodies(oc: SecondOcctBuild, shells: readonly TopoDS_Shape[]): TopoDS_Solid[] {
  const largestFirst = shells
    .map((shell) => createBody(oc, shell))
    .toSorted((a, b) => b.volume - a.volume);
  const nested = largestFirst.map((body, index) => ({
    body,
    around: largestFirst.slice(0, index).filter((other) => isInside(oc, body, other)),
  }));
  const isCavity = ({ around }: (typeof nested)[number]) => around.length % 2 === 1;
  const builder = new oc.BRep_Builder();
  for (const { body, around } of nested.filter(isCavity)) {
    const [shell] = childrenOf(oc, body.solid);
    builder.Add(around.at(-1)!.solid, shell!.Reversed());
  }
  return nested.filter((entry) => !isCavity(entry)).map(({ body }) => body.solid);
}

function createBody(oc: SecondOcctBuild, shell: TopoDS_Shape): Body {
  // This turns the shell so that its faces look outwards.
  const solid = new oc.ShapeFix_Solid_1().SolidFromShell(oc.TopoDS.Shell_1(shell));
  const properties = new oc.GProp_GProps_1();
  oc.BRepGProp.VolumeProperties_1(solid, properties, false, false, false);
  const box = new oc.Bnd_Box_1();
  oc.BRepBndLib.Add(solid, box, false);
  return { solid, volume: properties.Mass(), box };
}

/** Bodies don't cross each other, so one corner tells, unless it lies on the other body's surface. */
function isInside(oc: SecondOcctBuild, { solid }: Body, other: Body): boolean {
  const { TopAbs_VERTEX, TopAbs_SHAPE } = oc.TopAbs_ShapeEnum;
  const { TopAbs_IN, TopAbs_ON } = oc.TopAbs_State;
  const corners = new oc.TopExp_Explorer_2(solid, TopAbs_VERTEX as never, TopAbs_SHAPE as never);
  for (; corners.More(); corners.Next()) {
    const corner = oc.BRep_Tool.Pnt(oc.TopoDS.Vertex_1(corners.Current()));
    if (other.box.IsOut_1(corner)) return false;
    const state = new oc.BRepClass3d_SolidClassifier_3(other.solid, corner, closeFit).State();
    if (state !== TopAbs_ON) return state === TopAbs_IN;
  }
  return false;
}

function joinShapes(oc: SecondOcctBuild, shapes: readonly TopoDS_Shape[]): TopoDS_Shape {
  const [first, ...others] = shapes;
  if (first && others.length === 0) return first;
  const compound = new oc.TopoDS_Compound();
  const builder = new oc.BRep_Builder();
  builder.MakeCompound(compound);
  for (const shape of shapes) builder.Add(compound, shape);
  return compound;
}

function childrenOf(oc: SecondOcctBuild, shape: TopoDS_Shape): TopoDS_Shape[] {
  const children: TopoDS_Shape[] = [];
  const rest = new oc.TopoDS_Iterator_2(shape, true, true);
  for (; rest.More(); rest.Next()) children.push(rest.Value());
  return children;
}
