import { assimp, desktopAssimpBackend } from '@zorlen/assimp-plugin';
import type { BambuStudioSlicer } from '@zorlen/bambu-studio-plugin/remote';
import { brep } from '@zorlen/brep-plugin';
import { scriptBundler } from '@zorlen/bundler-plugin';
import { gltf } from '@zorlen/gltf-plugin';
import { granulith } from '@zorlen/granulith-plugin';
import { heif } from '@zorlen/heif-plugin';
import { image } from '@zorlen/image-plugin';
import { jscad } from '@zorlen/jscad-plugin';
import { manifold } from '@zorlen/manifold-plugin';
import {
  geometryCache,
  gltfEdgeDetection,
  parameterFileResolver,
  parameterUnits,
} from '@zorlen/middleware-plugin';
import { morphex } from '@zorlen/morphex-plugin';
import { opencascade } from '@zorlen/opencascade-plugin';
import { replicad } from '@zorlen/replicad-plugin';
import { defineRuntime, type RuntimeDefinition } from '@zorlen/runtime';
import { slicer } from '@zorlen/slicer-plugin';
import { smlib } from '@zorlen/smlib-plugin';
import { tscircuit } from '@zorlen/tscircuit-plugin';
import type { NativeKernelsFrame } from '@zorlen/types';
import { zoo } from '@zorlen/zoo-plugin';
import { z } from 'zod';
import { nativeKernelIds } from './offered-kernels.ts';
import { desktopPlovaniteKernel } from './plovanite-kernel.ts';

export interface DesktopRuntimeOptions {
  /** Gives the native kernels that can run; nothing is composed before they are known. */
  nativeKernels(): Promise<NativeKernelsFrame>;
  /** Slices where programs may be started, which a kernel host may not. */
  readonly sliceWithBambuStudio?: BambuStudioSlicer | undefined;
  /** "locked": models get packages from their project's lock file only. */
  readonly acquisition?: string | undefined;
  /** "online": circuits get parts from the network that the application doesn't bring. */
  readonly circuitParts?: string | undefined;
  /** Shows where errors come from inside replicad, to those who work on its plug-in. */
  readonly withSourceMapping?: boolean;
}

const nativePlugins = {
  build123d: async () => (await import('@zorlen/build123d-plugin')).build123d,
  kestrelpy: async () => (await import('@zorlen/kestrelpy-plugin')).kestrelpy,
  picogk: async () => (await import('@zorlen/picogk-plugin')).picogk,
};

/** Kernels that are programs of their own are loaded only where they can be prepared. */
function loadNativePlugins() {
  const loading = Object.entries(nativePlugins).flatMap(([id, load]) =>
    nativeKernelIds.includes(id) ? [load()] : [],
  );
  return Promise.all(
    loading.map(async (plugin) => (await plugin)!({ kernels: { default: desktopNativeBounds } })),
  );
}

/** What their workers may use. Models take as long as they take; people stop them. */
const desktopNativeBounds = { requestTimeout: 0, maxArtifactBytes: 2 * 1024 ** 3 };

/** What people are told in place of the remote engine's own words. */
const remoteEngineCloseErrors = {
  4401: "The remote engine doesn't accept your sign-in any more. Sign in again.",
  4403: 'Your account may not use the remote engine.',
};

/**
 * Everything that the kernel hosts of the desktop run. Where two plug-ins could do the same, the earlier one does
 * it, so the order of these lists is part of how the application behaves.
 */
export function createDesktopRuntimeImplementation({
  nativeKernels,
  sliceWithBambuStudio,
  acquisition,
  circuitParts,
  withSourceMapping = false,
}: DesktopRuntimeOptions): RuntimeDefinition {
  return defineRuntime({
    configSchema: z.undefined(),
    async createRuntime() {
      await nativeKernels();
      return {
        plugins: [
          acquisition === 'locked'
            ? scriptBundler({ bundlers: { default: { acquisition } } })
            : scriptBundler(),
          opencascade(),
          jscad(),
          manifold(),
          smlib(),
          granulith(),
          gltf(),
          brep(),
          morphex(),
          image(),
          heif(),
          assimp({
            preset: 'all',
            transcoders: { export: { backend: desktopAssimpBackend } },
          }),
          replicad({ kernels: { default: { wasm: 'auto', withSourceMapping } } }),
          slicer({ transcoders: { default: { sliceWithBambuStudio } } }),
          zoo({ kernels: { default: { closeErrors: remoteEngineCloseErrors } } }),
          circuitParts === 'online'
            ? tscircuit({ kernels: { default: { parts: circuitParts } } })
            : tscircuit(),
          ...(await loadNativePlugins()),
        ],
        kernels: [desktopPlovaniteKernel()],
        middleware: [
          parameterFileResolver(),
          parameterUnits(),
          geometryCache(),
          gltfEdgeDetection(),
        ],
      };
    },
  });
}
