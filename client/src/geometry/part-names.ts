import { Raycaster, Vector2, type Object3D, type PerspectiveCamera } from 'three';

export interface PartNameOptions {
  readonly canvas: HTMLCanvasElement;
  readonly label: HTMLElement;
  readonly camera: PerspectiveCamera;
  model(): Object3D | undefined;
}

/** Names the part under the pointer, unless the person is turning the model. */
export function showPartNames({ canvas, label, camera, model }: PartNameOptions): void {
  const raycaster = new Raycaster();

  const nameAt = (x: number, y: number): string => {
    const shown = model();
    if (!shown) return '';
    const { clientWidth, clientHeight } = canvas;
    const place = new Vector2((x / clientWidth) * 2 - 1, 1 - (y / clientHeight) * 2);
    raycaster.setFromCamera(place, camera);
    raycaster.params.Line.threshold = camera.near / 4; // outlines have no surface to point at
    const [hit] = raycaster.intersectObject(shown);
    return hit ? partNameOf(hit.object) : '';
  };

  canvas.addEventListener('pointermove', ({ offsetX, offsetY, buttons }) => {
    const name = buttons === 0 ? nameAt(offsetX, offsetY) : '';
    label.textContent = name;
    label.hidden = name === '';
    const farthest = canvas.clientWidth - label.offsetWidth - 2 * label.offsetLeft;
    label.style.translate = `${Math.min(offsetX, farthest)}px ${offsetY}px`;
  });
  canvas.addEventListener('pointerleave', () => {
    label.hidden = true;
  });
}

export function partNamesOf(model: Object3D): string[] {
  return model.children.map(partNameOf);
}

/** What the model calls it. The loader changes names that have spaces, and keeps them aside. */
function partNameOf(object: Object3D): string {
  const name: unknown = object.userData['name'];
  if (typeof name === 'string') return name;
  return object.parent ? partNameOf(object.parent) : '';
}
