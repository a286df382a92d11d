import type { _Body } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { _orElse } from '../kernel/fallback.ts';
import { k } from '../kernel/module.ts';
import { type BoundBox, _disjoint } from '../values/box.ts';
import { _formatE, _formatG } from '../values/text.ts';
import { _misplacesRounds } from './closed-faces.ts';
import { _canCover, _emptyIsRight } from './empty-results.ts';
import { Part, _TRUSTED } from '../bodies/part.ts';
import '../bodies/classify.ts';

/*
 * The kernel may give a wrong body without a word. These tests hold a result against what went into it: they find
 * operands that were lost or taken whole, not small errors.
 */

declare module '../bodies/part.ts' {
  interface Part {
    /** What is wrong with a Boolean's result of this part and the tools, or null. */
    _booleanProblem(result: Part, tools: readonly _Body[], op: number): string | null;
  }
}

const { UNION, DIFFERENCE, INTERSECTION } = k.BooleanOp;

attachMethods(Part, {
  _booleanProblem(result, tools, op) {
    if (k.brep_face_count(result._brep) === 0) return emptyProblem(this, tools, op);
    const problem = result._shapeProblem();
    if (problem !== null) return problem;
    if (!areSound(tools) || !isSound(this)) return result._solidProblem();
    const gaps = gapsProblem(result, [this, ...tools]);
    if (gaps !== null) return gaps;
    const found =
      op === INTERSECTION
        ? _intersectionProblem(result, [this, ...tools])
        : (_unionOrCutProblem(result, this, tools, op) ??
          lostPieceProblem(result, this, tools, op));
    if (found === null && _misplacesRounds(result, this, tools, op)) {
      return 'wrong where the operands meet';
    }
    if (found === null) result._h.sound = Math.max(result._h.sound, _TRUSTED);
    return found;
  },
});

const isSound = (body: _Body): body is Part =>
  body instanceof Part && (body._h.sound >= _TRUSTED || body._solidProblem() === null);
const areSound = (bodies: readonly _Body[]): bodies is readonly Part[] => bodies.every(isSound);

/** Where the kernel loses a piece of a face, what is left doesn't close up. */
function gapsProblem(result: Part, operands: readonly Part[]): string | null {
  const gapsOf = (part: Part) => part._props(SLACK).gaps;
  const gaps = gapsOf(result);
  if (gaps <= SLACK + 2 * Math.max(...operands.map(gapsOf))) return null;
  return `open between its faces, so that its volume is uncertain by ${_formatE(gaps, 1)} of its value`;
}

function emptyProblem(part: Part, tools: readonly _Body[], op: number): string | null {
  if (op === UNION) return 'empty';
  const near = tools.filter((tool) => !_disjoint(part._looseBox(), tool._looseBox()));
  if (op === INTERSECTION) {
    if (near.length < tools.length) return null;
    if (tools.length > 1) return 'empty'; // of several tools only one after the other tells whether it is right
  }
  if (near.length === 0 || !areSound(tools) || !areSound(near)) return 'empty';
  if (op === DIFFERENCE && !_canCover(tools, part)) return 'empty';
  return _emptyIsRight(part, near, op) ? null : 'empty';
}

// Volumes are measured roughly for these tests.
const SLACK = 1e-3;

/** Whether a result's volume lies outside of the bounds that the operands set. */
export function _volumeProblem(
  result: Part,
  part: Part,
  tools: readonly Part[],
  op: number,
): boolean {
  const measure = (body: Part) => (k.brep_face_count(body._brep) === 0 ? 0 : body._props().volume);
  const [least, most] = boundsOf(measure(part), tools.map(measure), op);
  const volume = measure(result);
  return !(volume >= least && volume <= most);
}

function boundsOf(part: number, tools: readonly number[], op: number) {
  const sum = tools.reduce((total, volume) => total + volume, 0);
  if (op === UNION) {
    return [Math.max(part, ...tools) * (1 - SLACK), (part + sum) * (1 + SLACK)] as const;
  }
  if (op === INTERSECTION) return [-Infinity, Math.min(part, ...tools) * (1 + SLACK)] as const;
  return [part - sum - SLACK * part, part * (1 + SLACK)] as const;
}

// A body that was cut measures a little differently even where nothing is gone.
const SAME = 1e-5;

/**
 * Whether a result has the volume that it would have if the operands lay apart, or one within the other. Then it may be
 * right or not.
 */
export function _looksLost(result: Part, part: Part, tools: readonly Part[], op: number): boolean {
  if (k.brep_face_count(result._brep) === 0) return true;
  const volume = result._quickVolume();
  const own = part._quickVolume();
  const others = tools.map((tool) => tool._quickVolume());
  const sum = others.reduce((total, other) => total + other, 0);
  const isAbout = (expected: number) =>
    Math.abs(volume - expected) <= SAME * Math.min(own, ...others.map(Math.abs));
  if (op === UNION) return isAbout(own + sum) || isAbout(Math.max(own, ...others));
  return op === DIFFERENCE
    ? isAbout(own) || isAbout(own - sum)
    : isAbout(own) || others.some(isAbout);
}

/** Tests a union or a cut by its volume, and looks closer where the kernel may have left an operand alone. */
export function _unionOrCutProblem(
  result: Part,
  part: Part,
  tools: readonly Part[],
  op: number,
): string | null {
  const volume = result._quickVolume();
  const own = part._quickVolume();
  const others = tools.map((tool) => tool._quickVolume());
  const [least, most] = boundsOf(own, others, op);
  if (volume < least) return `of volume ${_formatG(volume)}, less than the operands leave`;
  if (!(volume <= most)) return `of volume ${_formatG(volume)}, more than the operands have`;

  const operands = [part, ...tools];
  const sum = others.reduce((total, other) => total + other, own);
  const isUntouched =
    volume > (op === UNION ? sum : own) - SAME * Math.min(own, ...others.map(Math.abs));
  if (isUntouched) {
    const missed = tools.some(
      (tool) => overlapsBox(part, tool) && !_emptyIsRight(part, [tool], INTERSECTION),
    );
    return missed ? 'put together as if the operands did not overlap' : null;
  }
  if (op === DIFFERENCE) {
    const isAllGone = volume < 2 * own - sum + SAME * Math.min(own, ...others.map(Math.abs));
    return isAllGone && tools.some((tool) => reachesOut(tool, part))
      ? 'cut as if the tool lay within the part'
      : null;
  }
  const alone = operands[[own, ...others].indexOf(Math.max(own, ...others))]!;
  const isLost =
    volume < alone._quickVolume() * (1 + 1e-6) &&
    operands.some((operand) => operand !== alone && !_emptyIsRight(operand, [alone], DIFFERENCE));
  return isLost ? 'one of the operands alone' : null;
}

/** The kernel may lose one of several pieces that stand out of the other operand, which the volume alone doesn't show. */
function lostPieceProblem(
  result: Part,
  part: Part,
  tools: readonly Part[],
  op: number,
): string | null {
  const near = Math.max(1e-4 * result._extent(), 1e-5);
  const outsideOf = (body: Part, points: readonly Point[]) =>
    points.length === 0
      ? []
      : body
          ._classify(points, near)
          .flatMap(([place], at) => (place === 'outside' ? [points[at]!] : []));
  const operands = op === UNION ? [part, ...tools] : [part];
  const corners = operands.flatMap(({ _brep }) => fewOf(k.brep_vertices(_brep)).map(placeOf));
  const missing = outsideOf(result, corners);
  const lost =
    op === UNION ? missing : tools.reduce((left, tool) => outsideOf(tool, left), missing);
  if (lost.length > 0) return 'without a piece of an operand';
  // Beside a tool that was lost, others may have taken their part away.
  if (op === UNION || tools.length === 1) return null;
  const isLeft = result
    ._classify(tools.flatMap(middlesOf), near)
    .some(([place]) => place === 'inside');
  return isLeft ? 'cut as if a tool were not there' : null;
}

const MAX_CORNERS = 24; // of an operand

const fewOf = <Item>(items: readonly Item[]) =>
  items.filter((_, at) => at % Math.ceil(items.length / MAX_CORNERS) === 0);

const placeOf = (vertex: Parameters<typeof k.vertex_point>[0]): Point => {
  const [x, y, z] = k.vertex_point(vertex);
  return [x, y, z];
};

function reachesOut(tool: Part, part: Part): boolean {
  const near = Math.max(1e-4 * tool._extent(), 1e-5);
  return (
    part._classify(_surfacePoints(tool), near).some(([place]) => place === 'outside') &&
    !_emptyIsRight(tool, [part], DIFFERENCE)
  );
}

const isCopyOf = (result: _Body, operand: _Body, tolerance = 1e-6 * operand._extent()) =>
  k.brep_face_count(result._brep) === k.brep_face_count(operand._brep) &&
  _sameVertices(result, operand, tolerance);

/** Whether the boxes have more than their sides in common. */
function overlapsBox(one: _Body, other: _Body): boolean {
  const boxes = [one._looseBox(), other._looseBox()] as const;
  return !_disjoint(...boxes, -1e-6 * Math.min(...boxes.map((box) => box.diagonal)));
}

type Point = [number, number, number];

/** Finds an intersection that reaches out of an operand, as when the kernel gives back the other one whole. */
export function _intersectionProblem(result: Part, operands: readonly Part[]): string | null {
  const finding = 'partly outside an operand (the kernel took one operand for inside the other)';
  const box = result._looseBox();
  const tolerance = 1e-6 * box.diagonal + 1e-5;
  const near = Math.max(1e-4 * box.diagonal, 1e-5);
  let known: Point[] | undefined;
  const points = () => (known ??= _surfacePoints(result));
  const holds = (around: BoundBox, corners: Iterable<readonly number[] | Point>, gap: number) =>
    [...corners].every((corner) => around.contains(corner, gap));
  for (const operand of operands) {
    const around = operand._looseBox();
    if (holds(around, [box.min.toArray(), box.max.toArray()], tolerance)) continue;
    if (!holds(around, points(), near)) return finding;
  }
  if (!operands.some((operand) => isCopyOf(result, operand, tolerance))) return null;
  const reachesOut = operands.some((operand) =>
    operand._classify(points(), near).some(([place]) => place === 'outside'),
  );
  return reachesOut ? finding : null;
}

/** Each vertex, the middle of each edge, and a place on each face. */
export function _surfacePoints(body: _Body): Point[] {
  const vertices = k.brep_vertices(body._brep).map((vertex) => k.vertex_point(vertex));
  const places = k.brep_faces(body._brep).flatMap((face) => {
    const [[u0, v0], [u1, v1]] = k.face_uv_domain(face);
    const [u, v] = [(u0 + u1) / 2, (v0 + v1) / 2];
    const isInside = _orElse(false, () => k.face_classify_uv(face, u, v) === 'inside');
    return _orElse([], () => [
      isInside ? k.face_point_at_uv(face, u, v) : k.face_interior_point(face),
    ]);
  });
  return [...vertices, ...middlesOf(body), ...places].map(([x, y, z]) => [x, y, z]);
}

/** The middle of each edge. */
const middlesOf = (body: _Body): Point[] =>
  k.brep_edges(body._brep).map((edge) => {
    const [from, to] = k.edge_parameter_range(edge);
    const [x, y, z] = k.curve_evaluate(k.edge_curve(edge), (from + to) / 2);
    return [x, y, z];
  });

/**
 * Whether two bodies have their vertices in the same places, or with `among` those of the first one among the second
 * one's. Vertices up to about four tolerances apart may count as one.
 */
export function _sameVertices(a: _Body, b: _Body, tolerance: number, among = false): boolean {
  const cellsOf = (body: _Body) =>
    k
      .brep_vertices(body._brep)
      .map((vertex) => k.vertex_point(vertex).map((at) => Math.floor(at / tolerance)) as Point);
  const [own, others] = [cellsOf(a), cellsOf(b)];
  if (among ? own.length > others.length : own.length !== others.length) return false;
  const known = new Set(others.map((cell) => cell.join()));
  const steps = [-1, 0, 1];
  return own.every(([x, y, z]) =>
    steps.some((dx) =>
      steps.some((dy) => steps.some((dz) => known.has([x + dx, y + dy, z + dz].join()))),
    ),
  );
}
