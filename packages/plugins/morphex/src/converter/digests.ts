import type { EngineDigests } from '../engines/engine-locator.ts';

/**
 * The engine is the single-threaded build of OpenCascade that `replicad-opencascadejs` 1.1 brings. It is packed by
 * `fflate`, which gives the same bytes on every machine.
 */
export const digests: EngineDigests = {
  opencascade: {
    gzip: {
      byteLength: 7_501_713,
      sha256: '18ef742d492811f3061d013d3e87e49fa1f070d7476928450342ddc8c81fc992',
    },
    wasm: {
      byteLength: 22_980_267,
      sha256: '4c9f22e9f3828dca6f3c95405934cdbe624e593c35266f47f392ab337478dbde',
    },
  },
};
