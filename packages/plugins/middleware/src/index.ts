export { geometryCache } from './geometry-cache.ts';
export { parameterFileResolver } from './parameter-file-resolver.ts';
export { parameterUnits } from './parameter-units.ts';
