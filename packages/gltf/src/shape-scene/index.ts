export { convertMechanism } from './mechanism.ts';
export { placeMesh } from './place-mesh.ts';
export type {
  EdgeLines,
  FaceColor,
  FaceMesh,
  ShapeAppearance,
  ShapeGeometry,
} from './shape-geometry.ts';
export { createShapeScene, type ShapeSceneOptions } from './shape-scene.ts';
export { addSurfaceCoordinates } from './surface-coordinates.ts';
export { visibleTrianglesOf } from './visible-triangles.ts';
