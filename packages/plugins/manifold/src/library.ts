import { keepClasses } from './kept-members.ts';
import type { FilesOfRun } from './project-files.ts';
import { trackObjects, type TrackedObjects } from './tracked-objects.ts';

/** The parts of the library, all of which keep state for the whole process. */
export type ManifoldLibrary = Awaited<ReturnType<typeof load>>;

let loading: ReturnType<typeof load> | undefined;

/** Loads the library once. Only the first address of its WebAssembly counts. */
export function loadLibrary(wasmUrl?: string): Promise<ManifoldLibrary> {
  loading ??= load(wasmUrl).catch((error: unknown) => {
    loading = undefined; // the next kernel may name another address
    throw error;
  });
  return loading;
}

async function load(wasmUrl: string | undefined) {
  const { getManifoldModule, setWasmUrl } = await import('manifold-3d/lib/wasm');
  if (wasmUrl !== undefined) setWasmUrl(wasmUrl);
  const wasm = await getManifoldModule();
  const scene = await import('manifold-3d/manifoldCAD');
  const [
    collector,
    nodes,
    sceneBuilder,
    detail,
    gltfIo,
    materials,
    animation,
    { gltfDocToManifold },
  ] = await Promise.all([
    import('manifold-3d/lib/garbage-collector'),
    import('manifold-3d/lib/gltf-node'),
    import('manifold-3d/lib/scene-builder'),
    import('manifold-3d/lib/level-of-detail'),
    import('manifold-3d/lib/gltf-io'),
    import('manifold-3d/lib/material'),
    import('manifold-3d/lib/animation'),
    import('manifold-3d/lib/import-model'),
  ]);
  const openRadii = new Set<number>();
  const objects: TrackedObjects = trackObjects(wasm, (radius) => openRadii.add(radius));
  const { GLTFNodeTracked, CrossSectionGLTFNode, VisualizationGLTFNode } = nodes;
  keepClasses([wasm.Manifold, wasm.CrossSection, wasm.Mesh]);
  keepClasses([GLTFNodeTracked, CrossSectionGLTFNode, VisualizationGLTFNode]);
  const constructors = {
    Manifold: objects.trackConstructor(wasm.Manifold),
    CrossSection: objects.trackConstructor(wasm.CrossSection),
  };
  return {
    wasm,
    scene,
    collector,
    nodes,
    sceneBuilder,
    detail,
    gltfIo,
    materials,
    animation,
    gltfDocToManifold,
    objects,
    constructors,
    /** The radii of the circles that a model has left to the detail. */
    openRadii,
    /** A model has marked solids to look at, whose materials then stay as the library sets them. */
    debugView: { isOn: false },
    /** The files of the project that runs. */
    files: { current: undefined as FilesOfRun | undefined },
  };
}
