import { keepFunctions } from './kept-members.ts';
import type { ManifoldLibrary } from './library.ts';

/** What models import to build solids and scenes. */
export type SceneModule = ReturnType<typeof createSceneModule>;

export function createSceneModule({ scene, nodes, constructors, debugView }: ManifoldLibrary) {
  const markDebugView =
    (view: typeof scene.show): typeof scene.show =>
    (solid) => {
      debugView.isOn = true;
      return view(solid);
    };
  return keepFunctions({
    ...scene,
    ...constructors,
    GLTFNode: nodes.GLTFNodeTracked,
    getGLTFNodes: nodes.getGLTFNodes,
    resetGLTFNodes: nodes.resetGLTFNodes,
    show: markDebugView(scene.show),
    only: markDebugView(scene.only),
  });
}

/**
 * The library as its package gives it: a function that starts it, and the classes. All models share what is started
 * already, so that their solids have the requested detail and are freed.
 */
export function createRootModule({ wasm, constructors }: ManifoldLibrary) {
  const { Mesh, triangulate } = wasm;
  const members = Object.getOwnPropertyDescriptors(constructors);
  const start = async () => Object.create(wasm, members) as typeof wasm;
  return keepFunctions({ ...constructors, Mesh, triangulate, default: start });
}
