/*
 * Draws three labelled axes as an SVG and turns them with the camera. The markup gives the lines
 * no ends; whenever the view draws, the effect writes them straight into the elements, without
 * rendering the component again.
 */
import { useEffect, useRef } from 'preact/hooks';
import { Quaternion, Vector3 } from 'three';
import type { ModelView } from '../geometry/model-view.ts';

const axes = [
  { name: 'x', direction: new Vector3(1, 0, 0) },
  { name: 'y', direction: new Vector3(0, 1, 0) },
  { name: 'z', direction: new Vector3(0, 0, 1) },
];
const LENGTH = 18;

/** Small axes, which show from where the model is seen. */
export function Gizmo({ view }: { readonly view: ModelView }) {
  const drawing = useRef<SVGSVGElement>(null);
  useEffect(
    () =>
      view.onDraw(() => {
        // Undoing the camera's rotation turns world directions into its own, where x points right
        // and y up. The depth, z, is dropped.
        const toEye = view.orbit.camera.getWorldQuaternion(new Quaternion()).invert();
        for (const [index, { direction }] of axes.entries()) {
          const { x, y } = direction.clone().applyQuaternion(toEye);
          // Found by position: groups must keep the order of `axes`, and the line must stand
          // before its text.
          const [line, label] = Array.from(drawing.current?.children[index]?.children ?? []);
          line?.setAttribute('x2', (LENGTH * x).toFixed(1));
          line?.setAttribute('y2', (-LENGTH * y).toFixed(1));
          label?.setAttribute('x', ((LENGTH + 7) * x).toFixed(1));
          label?.setAttribute('y', (-(LENGTH + 7) * y).toFixed(1));
        }
      }),
    [view],
  );
  return (
    <svg class="gizmo" ref={drawing} viewBox="-30 -30 60 60" aria-hidden="true">
      {axes.map(({ name }) => (
        <g key={name} class={name}>
          <line x1="0" y1="0" />
          <text>{name}</text>
        </g>
      ))}
    </svg>
  );
}
