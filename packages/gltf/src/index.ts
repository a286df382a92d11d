export {
  edgeGroupUnit,
  faceGroupUnit,
  type CadComponentCapabilities,
  type CadPrimitiveRef,
  type CadTopologyComponent,
  type CadTopologyPayload,
  type ComponentNodeExtras,
  type EdgeGroup,
  type EdgePrimitiveExtras,
  type FaceGroup,
  type FacePrimitiveExtras,
  type SurfacePrimitiveExtras,
} from './cad-topology.ts';
export {
  formatComponentId,
  formatNamedComponentId,
  formatNodeSelector,
  formatPrimitiveSelector,
  uniqueComponentId,
} from './component-ids.ts';
export type {
  GlbExtraBufferView,
  GlbScene,
  GlbSceneImage,
  GlbSceneNode,
  GlbScenePrimitive,
} from './glb-scene.ts';
export {
  formatShapeName,
  resolveShapeName,
  uniqueShapeName,
  type NameSource,
} from './shape-names.ts';
export type { UsedNames } from './used-names.ts';
