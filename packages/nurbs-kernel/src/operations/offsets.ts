import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { Body, createBody } from '../bodies/body.ts';
import { marksByPlace, marksFromBehind } from '../bodies/descent-by-place.ts';
import { solidOf } from '../bodies/native-shapes.ts';
import { withShapeList } from '../bodies/shape-lists.ts';
import type { BrepId, KernelFace } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { noResult, notSupported } from '../runtime/failures.ts';
import { withPolesAside } from './polar-caps.ts';

/** Bodies between the faces of another one and faces at a distance from them. */
export interface OffsetCalls {
  /**
   * A new body of the walls that lie on the inside of a solid's faces, or outside of them. Where the openings are there
   * is none. Walls outside are rounded around the solid's edges unless they are `sharp`.
   */
  shell_brep(
    brep: BrepId,
    openings: readonly KernelFace[],
    thickness: number,
    outward: boolean,
    sharp: boolean,
  ): BrepId;
  /** Gives a body's faces the tags, colours and names of those of a solid that was offset by the distance to make it. */
  hand_on_faces(solid: BrepId, offset: BrepId, distance: number): void;
}

export function offsetCalls({ oc, bodies }: Kernel): OffsetCalls {
  return {
    shell_brep(id, openings, thickness, outward, sharp) {
      const body = bodies.get(id);
      const copy = createBody(oc, oc.BRepToolsWrapper.Read(body.prototype.text), body.marks);
      const { body: source } = withPolesAside(oc, copy);
      try {
        const distance = outward ? thickness : -thickness;
        const walls =
          openings.length > 0
            ? openShell(oc, source, openings, distance, sharp)
            : closedShell(oc, source, distance, sharp);
        const hollow = createBody(oc, walls);
        return bodies.add(new Body(hollow.prototype, body.placement, marksByPlace(source, hollow)));
      } finally {
        source.release();
      }
    },
    hand_on_faces(id, offset, distance) {
      const moved = bodies.get(offset);
      moved.marks = marksFromBehind(bodies.get(id), moved, distance);
    },
  };
}

const TOLERANCE = 1e-4;

function openShell(
  oc: OpenCascadeInstance,
  { prototype }: Body,
  openings: readonly { readonly index: number }[],
  distance: number,
  sharp: boolean,
): TopoDS_Shape {
  using maker = new oc.BRepOffsetAPI_MakeThickSolid();
  using progress = new oc.Message_ProgressRange();
  const faces = openings.map(({ index }) => prototype.nativeFaces.FindKey(index + 1));
  withShapeList(oc, faces, (list) =>
    maker.MakeThickSolidByJoin(
      prototype.shape,
      list,
      distance,
      TOLERANCE,
      oc.BRepOffset_Mode.BRepOffset_Skin,
      false,
      false,
      joinOf(oc, sharp),
      false,
      progress,
    ),
  );
  if (!maker.IsDone()) throw noResult('the walls do not close');
  return found(maker.Shape());
}

/** What lies between the outside of a solid and the same moved in or out. */
function closedShell(
  oc: OpenCascadeInstance,
  { prototype }: Body,
  distance: number,
  sharp: boolean,
): TopoDS_Shape {
  if (prototype.data.shells.length !== 1) {
    throw notSupported(
      'bodies with cavities or of several pieces are not hollowed without an opening',
      'open a face, or hollow each piece',
    );
  }
  using maker = new oc.BRepOffsetAPI_MakeOffsetShape();
  using progress = new oc.Message_ProgressRange();
  maker.PerformByJoin(
    prototype.shape,
    distance,
    TOLERANCE,
    oc.BRepOffset_Mode.BRepOffset_Skin,
    false,
    false,
    joinOf(oc, sharp),
    false,
    progress,
  );
  if (!maker.IsDone()) throw noResult('the walls do not close');
  using moved = found(maker.Shape());
  using own = onlyShellOf(oc, prototype.shape);
  using other = onlyShellOf(oc, moved);
  return solidOf(oc, distance < 0 ? [own, other] : [other, own]);
}

function found(shape: TopoDS_Shape): TopoDS_Shape {
  if (!shape.IsNull()) return shape;
  shape.delete();
  throw noResult('the walls leave nothing');
}

function onlyShellOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  using explorer = new oc.TopExp_Explorer(shape, oc.TopAbs_ShapeEnum.TopAbs_SHELL);
  if (!explorer.More()) throw noResult('the walls do not close');
  const shell = explorer.Current();
  explorer.Next();
  if (!explorer.More()) return shell;
  shell.delete();
  throw noResult('the walls meet within the part');
}

const joinOf = ({ GeomAbs_JoinType: join }: OpenCascadeInstance, sharp: boolean) =>
  sharp ? join.GeomAbs_Intersection : join.GeomAbs_Arc;
