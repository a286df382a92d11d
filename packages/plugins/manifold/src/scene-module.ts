import { keepFunctions } from './kept-members.ts';
import type { ManifoldLibrary } from './library.ts';
import { UNKNOWN_RADIUS } from './open-circles.ts';
import { createImporters } from './project-files.ts';

/** The settings of the library that its own editor lets models make without an import. */
export const sceneSettings = [
  'setMinCircularAngle',
  'setMinCircularEdgeLength',
  'setCircularSegments',
  'resetToCircularDefaults',
  'setAnimationDuration',
  'setAnimationFPS',
  'setAnimationMode',
] as const;

/** What models import to build solids and scenes. */
export type SceneModule = ReturnType<typeof createSceneModule>;

export function createSceneModule(library: ManifoldLibrary) {
  const { scene, nodes, constructors, detail, animation, openRadii, debugView } = library;
  /** With a detail that the model reads or sets, only another run tells what the requested one changes. */
  const markDetailUse =
    <Args extends readonly unknown[], Result>(use: (...args: Args) => Result) =>
    (...args: Args) => {
      openRadii.add(UNKNOWN_RADIUS);
      return use(...args);
    };
  const markDebugView =
    (view: typeof scene.show): typeof scene.show =>
    (solid) => {
      debugView.isOn = true;
      return view(solid);
    };
  return keepFunctions({
    ...scene,
    ...constructors,
    ...createImporters(library),
    GLTFNode: nodes.GLTFNodeTracked,
    getGLTFNodes: nodes.getGLTFNodes,
    resetGLTFNodes: nodes.resetGLTFNodes,
    getMinCircularAngle: markDetailUse(scene.getMinCircularAngle),
    getMinCircularEdgeLength: markDetailUse(scene.getMinCircularEdgeLength),
    setMinCircularAngle: markDetailUse(detail.setMinCircularAngle),
    setMinCircularEdgeLength: markDetailUse(detail.setMinCircularEdgeLength),
    setCircularSegments: markDetailUse(detail.setCircularSegments),
    resetToCircularDefaults: markDetailUse(detail.resetToCircularDefaults),
    setAnimationDuration: animation.setAnimationDuration,
    setAnimationFPS: animation.setAnimationFPS,
    setAnimationMode: animation.setAnimationMode,
    show: markDebugView(scene.show),
    only: markDebugView(scene.only),
  });
}

/**
 * The library as its package gives it: a function that starts it, here with the classes as members. All models share
 * what is started already, so that their solids have the requested detail and are freed.
 */
export function createRootModule({ wasm, constructors }: ManifoldLibrary) {
  const { Mesh, triangulate } = wasm;
  const members = Object.getOwnPropertyDescriptors(constructors);
  const start = async () => Object.create(wasm, members) as typeof wasm;
  // Models that import the whole package find the function as its default export.
  return keepFunctions(
    Object.assign(start, { ...constructors, Mesh, triangulate, default: start }),
  );
}
