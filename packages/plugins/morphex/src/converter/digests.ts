import type { EngineDigests } from '../engines/engine-locator.ts';

/**
 * The engines are builds of OpenCascade: "opencascade" is the single-threaded one that `replicad-opencascadejs` 1.1
 * brings, and "iges" that of `@bitbybit-dev/occt` 0.20.11. They are packed by `fflate`, which gives the same bytes on
 * every machine.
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
  iges: {
    gzip: {
      byteLength: 5_397_356,
      sha256: '9264995441de8e2fcb1b9f6fd4f6263ae84abe3c4c4fa58313208414f83b7356',
    },
    wasm: {
      byteLength: 12_830_237,
      sha256: 'd7e418c13cd1f2e3979a2106ef7da9a8c12483b32fc1ea4f4c3a6417107c0a2e',
    },
  },
};
