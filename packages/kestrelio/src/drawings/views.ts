import { _Body } from '../topology/body.ts';
import './outlines.ts';
import { scope } from '../kernel/handles.ts';
import type { Edge } from '../topology/edge.ts';
import { BoundBox } from '../values/box.ts';
import { Pos } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import { _typeName } from '../values/text.ts';
import { Vector } from '../values/vector.ts';
import { DrawingView } from './view.ts';

type View = readonly [direction: Vector, x: Vector, y: Vector];

/** The sides that parts are drawn from: which way the viewer looks, and what then runs right and up. */
export const VIEWS: Readonly<Record<'front' | 'top' | 'right', View>> = {
  front: [new Vector(0, 1, 0), new Vector(1, 0, 0), new Vector(0, 0, 1)],
  top: [new Vector(0, 0, -1), new Vector(1, 0, 0), new Vector(0, 1, 0)],
  right: [new Vector(-1, 0, 0), new Vector(0, 1, 0), new Vector(0, 0, 1)],
};

type ViewName = keyof typeof VIEWS;

/**
 * A part from the front, from above and from the right, with the lines that it hides. Each view stands on its side of the
 * front view, in line with it.
 */
export function drawingViews(part: _Body): DrawingView[] {
  if (!(part instanceof _Body)) {
    throw new TypeError(`drawingViews takes a part, not a ${_typeName(part)}`);
  }
  return scope(() => {
    const [front, top, right] = (['front', 'top', 'right'] as const).map((name) => {
      return { view: viewOf(part, name), box: _boxOf(part, name) };
    });
    const { box } = front!;
    const gap = Math.max(MIN_GAP, box.diagonal / 10);
    return [
      front!.view,
      shifted(top!.view, 0, box.max.y + gap - top!.box.min.y),
      shifted(right!.view, box.max.x + gap - right!.box.min.x, 0),
    ];
  });
}

const MIN_GAP = 10;

function viewOf(part: _Body, name: ViewName): DrawingView {
  const [direction, x] = VIEWS[name];
  const plane = new Plane([0, 0, 0], x, direction.neg());
  const toPaper = plane.location.inverse();
  const [visible, hidden] = part
    .outline(plane, { hidden: true })
    .map((edges) => edges.map((edge) => edge.moved(toPaper))) as [Edge[], Edge[]];
  return new DrawingView(name, direction, visible, hidden);
}

function shifted(
  { name, direction, visible, hidden }: DrawingView,
  x: number,
  y: number,
): DrawingView {
  const place = Pos([x, y, 0]);
  const [seen, behind] = [visible, hidden].map((edges) => edges.map((edge) => edge.moved(place)));
  return new DrawingView(name, direction, seen!, behind!);
}

/** What a view fills, also where it has no lines. */
export function _boxOf(part: _Body, name: ViewName): BoundBox {
  const [, x, y] = VIEWS[name];
  const { min, max } = part.bbox();
  const corners = [min.x, max.x].flatMap((a) =>
    [min.y, max.y].flatMap((b) => [min.z, max.z].map((c) => new Vector(a, b, c))),
  );
  return BoundBox.ofPoints(corners.map((corner) => [corner.dot(x), corner.dot(y)]));
}
