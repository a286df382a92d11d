// What pages read and change of a GLB by themselves. It loads no glTF document library.
export type {
  CadTopologyPayload,
  EdgeGroup,
  ExactBoundsExtras,
  FaceGroup,
} from './cad-topology.ts';
export { groupEdges } from './edge-groups.ts';
export { isFlatMesh } from './flat-mesh.ts';
export { readGlbChunks, writeGlbJson } from './glb-chunks.ts';
export type { AsideExtras } from './glb-scene.ts';
export { joinNearCorners } from './mending/join-corners.ts';
export { openBordersOf } from './open-borders.ts';
export { readCadTopology } from './topology-extension.ts';
