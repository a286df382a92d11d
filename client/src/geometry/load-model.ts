import { Mesh, type Material, type Object3D } from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';

const loader = new GLTFLoader();

export async function loadModel(glb: Uint8Array): Promise<Object3D> {
  const { scene } = await loader.parseAsync(glb.buffer as ArrayBuffer, '');
  for (const material of surfaceMaterialsOf(scene)) {
    // Faces move back a little, or they would hide half of each edge.
    Object.assign(material, { polygonOffset: true, polygonOffsetFactor: 1, polygonOffsetUnits: 1 });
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

function surfaceMaterialsOf(model: Object3D): Set<Material> {
  const materials = new Set<Material>();
  model.traverse((node) => {
    if (node instanceof Mesh) materials.add(node.material as Material);
  });
  return materials;
}
