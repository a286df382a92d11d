import type { gp_Cylinder, TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { analyzerOf } from '../shape-issues.ts';

/**
 * Whether faces that share a cylinder end at their edges. Where OpenCascade begins to join such faces and gives up, it can
 * leave them with edges that run around the other side, and doesn't tell. Others aren't looked at, to save time.
 */
export function areStripsSound(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  using owner = new DisposableStack();
  const strips = new Map<string, TopoDS_Face[]>();
  for (const part of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    const face = owner.use(oc.TopoDS.Face(part));
    using surface = new oc.BRepAdaptor_Surface(face, false);
    if (surface.GetType() !== 'GeomAbs_Cylinder') continue;
    using cylinder = surface.Cylinder();
    strips.getOrInsertComputed(nameOf(cylinder), () => []).push(face);
  }
  const isSound = (face: TopoDS_Face) => {
    const analyzer = analyzerOf(oc, face);
    analyzer.Init(face, true);
    return analyzer.IsValid();
  };
  return strips.values().every((faces) => faces.length < 2 || faces.every(isSound));
}

/** The same for all faces of one cylinder, wherever they begin along its axis. */
function nameOf(cylinder: gp_Cylinder): string {
  using axis = cylinder.Axis();
  using place = axis.Location();
  using direction = axis.Direction();
  const [at, along] = [place, direction].map((one) => [one.X(), one.Y(), one.Z()]) as [
    number[],
    number[],
  ];
  const height = at.reduce((sum, value, index) => sum + value * along[index]!, 0);
  const nearest = at.map((value, index) => value - height * along[index]!); // to the origin
  return [cylinder.Radius(), ...nearest].map((size) => Math.round(size * 100)).join(' ');
}
