/*
 * Shows a drawing as an image in a frame and lets wheel, pointers and keys move it. All of them
 * end in a new `Place`, made from the last one by `moveBy`, `zoom` or `pinch`, which the markup
 * turns into a shift and a width. The fingers on the sheet are kept in `held`, outside the
 * rendered state, as they change nothing by themselves.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { ViewerState } from './state.ts';

/** How the sheet lies behind its frame. */
interface Place {
  readonly x: number;
  readonly y: number;
  readonly scale: number;
}

/** In the frame. */
interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * The sheet fitted into the frame, which is also the smallest scale that `zoom` allows.
 */
const whole: Place = { x: 0, y: 0, scale: 1 };
const MOST_SCALE = 50;
const STEP_PIXELS = 40;

/** One of a model's drawings, which can be moved and come closer like a map. */
export function Drawing({ state }: { readonly state: ViewerState }) {
  const { picture, content } = state.look.value?.shown.value ?? {};
  const svg = typeof content === 'string' ? content : undefined;
  const [address, setAddress] = useState<string>();
  // Width by height of the image. With a ratio of 2 its width is the smaller of 100cqw and 200cqh,
  // so it fits the frame both ways.
  const [ratio, setRatio] = useState(1);
  const [place, move] = useState(whole);
  const { current: held } = useRef(new Map<number, Point>()); // where each finger, or the mouse, holds the sheet
  useEffect(() => {
    if (svg === undefined) return undefined;
    // As an image, it can't run scripts that a model may have put there.
    const url = URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }));
    setAddress(url);
    // Each address is released when the drawing changes or the component goes, as the browser
    // would otherwise keep the blob.
    return () => URL.revokeObjectURL(url);
  }, [svg]);
  // Another picture starts whole. New content for the same one keeps its place.
  useEffect(() => move(whole), [picture?.view, picture?.instance]);

  // Builds on the latest place, so that several events before a rendering add up.
  const moveBy = (x: number, y: number) => move((at) => ({ ...at, x: at.x + x, y: at.y + y }));
  const moves: Record<string, () => void> = {
    // The sheet goes right so that the view goes left, and likewise for the other arrows.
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
        // Read now, because an event loses its `currentTarget` once it is handled.
        const pointer = pointOf(event);
        // A `deltaY` of -100 enlarges by about 1.28 and one of 100 shrinks by about 0.78, so equal
        // turns cancel out between the limits.
        move((at) => zoom(at, Math.exp(-event.deltaY / 400), pointer));
      }}
      onPointerDown={(event) => {
        // Keeps the moves coming when the pointer leaves the frame. Losing the capture is also
        // what takes it out of `held`.
        event.currentTarget.setPointerCapture(event.pointerId);
        held.set(event.pointerId, pointOf(event));
      }}
      onPointerMove={(event) => {
        const from = held.get(event.pointerId);
        if (!from) return;
        const to = pointOf(event);
        held.set(event.pointerId, to);
        // Compared by identity: `to` was just stored, so any other object belongs to another
        // finger, even at the same spot.
        const other = Array.from(held.values()).find((point) => point !== to);
        if (other) move((at) => pinch(at, from, to, other));
        else moveBy(to.x - from.x, to.y - from.y);
      }}
      onLostPointerCapture={({ pointerId }) => held.delete(pointerId)}
      onDblClick={() => move(whole)}
      onKeyDown={(event) => {
        const run = moves[event.key];
        // Shortcuts such as Ctrl and + stay with the browser.
        if (!run || event.ctrlKey || event.metaKey || event.altKey) return;
        event.preventDefault();
        run();
      }}
    >
      <div style={{ transform: `translate(${place.x}px, ${place.y}px)`, '--scale': place.scale }}>
        <img
          class={picture?.hasThemes ? 'drawing themed' : 'drawing'}
          alt={picture ? `Drawing “${picture.title}”` : ''}
          hidden={svg === undefined}
          src={address}
          draggable={false}
          style={{ width: `calc(var(--scale) * min(100cqw, ${100 * ratio}cqh))` }}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setRatio(naturalWidth / naturalHeight || 1)
          }
        />
      </div>
    </div>
  );
}

function pointOf({
  currentTarget,
  clientX,
  clientY,
}: MouseEvent & { readonly currentTarget: Element }): Point {
  const { left, top } = currentTarget.getBoundingClientRect();
  return { x: clientX - left, y: clientY - top };
}

/** One of two fingers moves: the middle between them takes the sheet along, which comes closer as they part. */
function pinch({ x, y, scale }: Place, from: Point, to: Point, other: Point): Place {
  // Never 0, as `pinch` divides by it.
  const distance = (finger: Point) => Math.hypot(finger.x - other.x, finger.y - other.y) || 1;
  // If one finger goes from 100 to 200 while the other stays at 0, the middle moves by 50 and the
  // scale doubles.
  const moved = { x: x + (to.x - from.x) / 2, y: y + (to.y - from.y) / 2, scale };
  const middle = { x: (to.x + other.x) / 2, y: (to.y + other.y) / 2 };
  return zoom(moved, distance(to) / distance(from), middle);
}

/** What is under the pointer stays there. */
function zoom({ x, y, scale }: Place, factor: number, pointer: Point): Place {
  const next = Math.min(MOST_SCALE, Math.max(1, scale * factor));
  // Back at the smallest scale, any shift is dropped too.
  if (next === 1) return whole;
  // Taken from the limited scale, not from `factor`, so the sheet stays put at the limit. Doubling
  // from x 0 with the pointer at 100 gives x -100, and what was under the pointer is again at 100.
  const ratio = next / scale;
  return {
    x: pointer.x - (pointer.x - x) * ratio,
    y: pointer.y - (pointer.y - y) * ratio,
    scale: next,
  };
}
