import type { EngineDigests } from '../engines/engine-locator.ts';

/** The engine is the single-threaded build of OpenCascade that `replicad-opencascadejs` 1.1 brings, packed by gzip. */
export const digests: EngineDigests = {
  opencascade: {
    gzip: {
      byteLength: 7_267_289,
      sha256: 'd8eefd53b167eb76b6456af1781c6965b26037bc76340e6b1203157b21db231f',
    },
    wasm: {
      byteLength: 22_980_267,
      sha256: '4c9f22e9f3828dca6f3c95405934cdbe624e593c35266f47f392ab337478dbde',
    },
  },
};
