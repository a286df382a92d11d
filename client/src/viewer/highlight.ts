import { Group, Mesh, MeshBasicMaterial, type Material } from 'three';
import type { ModelView } from '../geometry/model-view.ts';
import type { ShownModel } from '../geometry/shown-model.ts';

/** Lays a veil over what is left of a part. The returned function takes it off. */
export function highlightPart(
  view: Pick<ModelView, 'marks' | 'draw'>,
  model: ShownModel | undefined,
  id: string | undefined,
): (() => void) | undefined {
  const part = model?.parts.find((part) => part.id === id);
  if (!part) return undefined;
  const material = new MeshBasicMaterial({
    color: '#1b86a8',
    transparent: true,
    opacity: 0.35,
    depthWrite: false,
  });
  const veils = new Group();
  part.node.traverse((node) => {
    if (!(node instanceof Mesh)) return;
    ({ clippingPlanes: material.clippingPlanes } = node.material as Material);
    const veil = new Mesh(node.geometry, material);
    veil.matrixWorldAutoUpdate = false;
    veil.matrixWorld = node.matrixWorld; // goes with the part when a joint moves
    veils.add(veil);
  });
  view.marks.add(veils);
  view.draw();
  return () => {
    veils.removeFromParent();
    material.dispose();
    view.draw();
  };
}
