import type { Object3D } from 'three';
import type { HitTest } from './hit-test.ts';

/** Names the part under the pointer, unless the person is turning the model. */
export function showPartNames(
  canvas: HTMLCanvasElement,
  label: HTMLElement,
  hitTest: HitTest,
): void {
  canvas.addEventListener('pointermove', (event) => {
    const { offsetX, offsetY, buttons } = event;
    const hit = buttons === 0 ? hitTest(event) : undefined;
    const name = hit ? partNameOf(hit.object) : '';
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
