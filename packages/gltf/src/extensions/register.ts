import type { PlatformIO } from '@gltf-transform/core';
import { KittyCadBoundaryRepresentation } from './kitty-cad-boundary-representation.ts';
import { ZorlenTopology } from './zorlen-topology.ts';

/** Lets a reader and writer of glTF documents keep the system's own extensions. */
export function registerQivGltfExtensions<Io extends PlatformIO>(io: Io): Io {
  return io.registerExtensions([ZorlenTopology, KittyCadBoundaryRepresentation]);
}
