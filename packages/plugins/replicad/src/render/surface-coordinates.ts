import { needsSurfaceCoordinates, type Vector } from '@zorlen/gltf';
import type { FaceMesh, ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { gp_Vec, OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';

/**
 * Gives a mesh the coordinates on its surfaces, and tangents along them, where a material needs that. The shape stands
 * in the frame of the mesh, which it still has.
 */
export function addSurfaceCoordinates(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  faces: FaceMesh,
  material: ShapeAppearance['material'],
): FaceMesh {
  if (faces.texCoords || !needsSurfaceCoordinates(material)) return faces;
  const texCoords: number[] = [];
  const tangents: number[] = [];
  const { TopAbs_FACE, TopAbs_SHAPE } = oc.TopAbs_ShapeEnum;
  using explorer = new oc.TopExp_Explorer(shape, TopAbs_FACE, TopAbs_SHAPE);
  for (; explorer.More(); explorer.Next()) {
    using current = explorer.Current();
    using face = oc.TopoDS.Face(current);
    using location = new oc.TopLoc_Location();
    using triangulation = oc.BRep_Tool.Triangulation(face, location, 0);
    using surface = new oc.BRepAdaptor_Surface(face, false);
    using point = new oc.gp_Pnt();
    using alongU = new oc.gp_Vec();
    using alongV = new oc.gp_Vec();
    for (let node = 1; node <= triangulation.NbNodes(); node += 1) {
      using uv = triangulation.UVNode(node);
      surface.D1(uv.X(), uv.Y(), point, alongU, alongV);
      const normal = faces.normals.subarray((texCoords.length / 2) * 3);
      tangents.push(...tangentOf(normal as ArrayLike<number> as Vector, alongU, alongV));
      texCoords.push(uv.X(), uv.Y());
    }
  }
  if (texCoords.length !== (faces.vertices.length / 3) * 2 || !texCoords.every(Number.isFinite)) {
    throw new Error(
      'Native surface UVs must match the tessellated vertex count and remain finite.',
    );
  }
  return {
    ...faces,
    texCoords: Float64Array.from(texCoords),
    tangents: Float64Array.from(tangents),
  };
}

/** The direction in which u grows, laid onto the surface, and on which side of it v grows. */
function tangentOf(normal: Vector, alongU: gp_Vec, alongV: gp_Vec): readonly number[] {
  const [x, y, z] =
    layOnto(normal, [alongU.X(), alongU.Y(), alongU.Z()]) ??
    layOnto(normal, [1, 0, 0]) ?? // a pole, where u leads nowhere
    ([0, 1, 0] as const);
  const [nx, ny, nz] = normal;
  const side =
    (ny * z - nz * y) * alongV.X() +
    (nz * x - nx * z) * alongV.Y() +
    (nx * y - ny * x) * alongV.Z();
  return [x, y, z, side > 0 ? -1 : 1]; // a picture's v counts downwards
}

function layOnto([nx, ny, nz]: Vector, [x, y, z]: Vector): Vector | undefined {
  const lean = x * nx + y * ny + z * nz;
  const flat: Vector = [x - nx * lean, y - ny * lean, z - nz * lean];
  const length = Math.hypot(...flat);
  return length < 1e-6 ? undefined : [flat[0] / length, flat[1] / length, flat[2] / length];
}
