import { useEffect, useState } from 'preact/hooks';
import type { ViewerState } from './state.ts';

/** How the sheet lies behind its frame. */
interface Place {
  readonly x: number;
  readonly y: number;
  readonly scale: number;
}

const whole: Place = { x: 0, y: 0, scale: 1 };
const MOST_SCALE = 50;
const STEP_PIXELS = 40;

/** One of a model's drawings, which can be moved and come closer like a map. */
export function Drawing({ state }: { readonly state: ViewerState }) {
  const { picture, content } = state.look.value?.shown.value ?? {};
  const svg = typeof content === 'string' ? content : undefined;
  const [address, setAddress] = useState<string>();
  const [ratio, setRatio] = useState(1);
  const [place, move] = useState(whole);
  useEffect(() => {
    if (svg === undefined) return undefined;
    // As an image, it can't run scripts that a model may have put there.
    const url = URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }));
    setAddress(url);
    return () => URL.revokeObjectURL(url);
  }, [svg]);
  useEffect(() => move(whole), [picture?.view, picture?.instance]);

  const moveBy = (x: number, y: number) => move((at) => ({ ...at, x: at.x + x, y: at.y + y }));
  const moves: Record<string, () => void> = {
    ArrowLeft: () => moveBy(STEP_PIXELS, 0),
    ArrowRight: () => moveBy(-STEP_PIXELS, 0),
    ArrowUp: () => moveBy(0, STEP_PIXELS),
    ArrowDown: () => moveBy(0, -STEP_PIXELS),
    '+': () => move((at) => zoom(at, 1.2, { x: 0, y: 0 })),
    '-': () => move((at) => zoom(at, 1 / 1.2, { x: 0, y: 0 })),
    Home: () => move(whole),
  };
  return (
    <div
      class="paper"
      tabIndex={0}
      role="group"
      aria-label="Drawing"
      aria-description="The arrow keys move it, + and − come closer and go back, Home shows all of it."
      hidden={svg === undefined}
      onWheel={(event) => {
        event.preventDefault();
        const { left, top } = event.currentTarget.getBoundingClientRect();
        const pointer = { x: event.clientX - left, y: event.clientY - top };
        move((at) => zoom(at, Math.exp(-event.deltaY / 400), pointer));
      }}
      onPointerDown={({ currentTarget, pointerId }) => currentTarget.setPointerCapture(pointerId)}
      onPointerMove={({ buttons, movementX, movementY }) => {
        if (buttons > 0) moveBy(movementX, movementY);
      }}
      onDblClick={() => move(whole)}
      onKeyDown={(event) => {
        const run = moves[event.key];
        if (!run || event.ctrlKey || event.metaKey || event.altKey) return;
        event.preventDefault();
        run();
      }}
    >
      <div style={{ transform: `translate(${place.x}px, ${place.y}px) scale(${place.scale})` }}>
        <img
          class={picture?.hasThemes ? 'drawing themed' : 'drawing'}
          alt={picture ? `Drawing “${picture.title}”` : ''}
          hidden={svg === undefined}
          src={address}
          draggable={false}
          style={{ width: `min(100cqw, ${100 * ratio}cqh)` }}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setRatio(naturalWidth / naturalHeight || 1)
          }
        />
      </div>
    </div>
  );
}

/** What is under the pointer stays there. */
function zoom({ x, y, scale }: Place, factor: number, pointer: { x: number; y: number }): Place {
  const next = Math.min(MOST_SCALE, Math.max(1, scale * factor));
  if (next === 1) return whole;
  const ratio = next / scale;
  return {
    x: pointer.x - (pointer.x - x) * ratio,
    y: pointer.y - (pointer.y - y) * ratio,
    scale: next,
  };
}
