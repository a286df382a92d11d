import { Mesh, BoxGeometry, Box3 } from 'three';
import { expect, test } from 'vitest';
import { watchClicks } from './clicks.ts';
import { OrbitCamera } from './orbit-camera.ts';

const cases = [
  { name: 'a click by a hand that trembles', way: [1, 3, 2], clicks: 1, isTurned: false },
  { name: 'a slow drag', way: [2, 4, 6, 8], clicks: 0, isTurned: true },
  { name: 'a drag that ends where it began', way: [3, 30, 1], clicks: 0, isTurned: true },
  { name: 'a fine move by the right button', way: [2], button: 2, clicks: 0, isTurned: true },
];

test.each(cases)('$name clicks or moves the view, never both', (row) => {
  const { way, button = 0, clicks, isTurned } = row;
  const canvas = createCanvas();
  const orbit = new OrbitCamera(canvas as unknown as HTMLCanvasElement, () => undefined);
  orbit.setAspect(1.5);
  orbit.follow(new Box3().setFromObject(new Mesh(new BoxGeometry(0.08, 0.05, 0.004))));
  const clicked: number[] = [];
  const onClick = ({ offsetX }: { readonly offsetX: number }) => clicked.push(offsetX);
  watchClicks(canvas as unknown as HTMLCanvasElement, onClick, new AbortController().signal);
  const before = orbit.camera.position.clone();

  const tell = (type: string, x: number) => {
    const place = { x, y: 0, offsetX: x, clientX: x, clientY: 0, pageX: x, pageY: 0 };
    const event = new Event(type, { cancelable: true, bubbles: true });
    Object.assign(event, { ...place, button, pointerId: 1, pointerType: 'mouse' });
    canvas.dispatchEvent(event);
    if (!event.cancelBubble) canvas.ownerDocument.dispatchEvent(event);
  };
  tell('pointerdown', 100);
  for (const pixels of way) tell('pointermove', 100 + pixels);
  tell('pointerup', 100 + way.at(-1)!);
  if (button === 0) tell('click', 100 + way.at(-1)!);

  expect(clicked).toEqual(Array.from({ length: clicks }, () => 100)); // where the button went down
  expect(orbit.camera.position.distanceTo(before) > 1e-6).toBe(isTurned);
});

function createCanvas() {
  return Object.assign(new EventTarget(), {
    style: {},
    clientHeight: 600,
    clientWidth: 900,
    ownerDocument: new EventTarget(),
    getRootNode: () => new EventTarget(),
    setPointerCapture: () => undefined,
    releasePointerCapture: () => undefined,
  });
}
