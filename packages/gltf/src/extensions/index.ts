export { readGltfDocument, writeGltfDocument } from './gltf-io.ts';
export {
  KittyCadBoundaryRepresentation,
  KittyCadBrepNode,
  KittyCadBrepRoot,
} from './kitty-cad-boundary-representation.ts';
export { prepareGltfIo } from './prepare-io.ts';
export { registerQivGltfExtensions } from './register.ts';
export { ZorlenTopology, ZorlenTopologyRoot } from './zorlen-topology.ts';
