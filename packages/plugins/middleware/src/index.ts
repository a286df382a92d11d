export { geometryCache } from './geometry-cache.ts';
export { gltfEdgeDetection } from './gltf-edge-detection.ts';
export { parameterFileResolver } from './parameter-file-resolver.ts';
export { parameterUnits } from './parameter-units.ts';
