import { Color, Line, Mesh, type LineBasicMaterial, type Material, type Object3D } from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';

const loader = new GLTFLoader();

/** What has no colour of its own. Lines in this grey could hardly be seen. */
const plainGrey = new Color(0.7, 0.7, 0.7);

export async function loadModel(glb: Uint8Array): Promise<Object3D> {
  const { scene } = await loader.parseAsync(glb.buffer as ArrayBuffer, '');
  for (const material of materialsOf(scene, Mesh)) {
    // Faces move back a little, or they would hide half of each edge.
    Object.assign(material, { polygonOffset: true, polygonOffsetFactor: 1, polygonOffsetUnits: 1 });
  }
  for (const { color } of materialsOf(scene, Line) as Set<LineBasicMaterial>) {
    if (color.equals(plainGrey)) color.multiplyScalar(0.25);
  }
  return scene;
}

/** Frees what the model holds on the graphics card. */
export function disposeModel(model: Object3D): void {
  model.traverse((node) => {
    const { geometry, material } = node as Partial<Mesh>;
    geometry?.dispose();
    (material as Material | undefined)?.dispose();
  });
}

function materialsOf(model: Object3D, Kind: typeof Mesh | typeof Line): Set<Material> {
  const materials = new Set<Material>();
  model.traverse((node) => {
    if (node instanceof Kind) materials.add(node.material as Material);
  });
  return materials;
}
