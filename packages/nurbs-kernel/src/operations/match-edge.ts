/*
 * Pulls a border edge of a body onto a target curve by reshaping the one face it belongs to. The
 * surface is first turned so that this edge is its side at the start of v; `withFirstRow` then
 * puts that side on the curve and lets the change fade out across v. Once the surface is turned
 * back, `rimOn` holds the face's old edges against it and replaces those that came off. An edge
 * shared with another face must not move, since its neighbour keeps its own surface, so such a
 * match fails.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import type { CoEdge } from '../bodies/data.ts';
import { type Side, sidesAlong, turnedBack, turnedTo, wholeSideOf } from '../bodies/face-sides.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { withSurface } from '../bodies/new-surface.ts';
import { makeCompatible } from '../curves/compatible.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { reversed, runningAlong } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { grevillePlaces } from '../curves/interpolate.ts';
import { fromWeighted, toWeighted, type Weighted } from '../curves/refine.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { isoCurveOf } from '../surfaces/iso-curve.ts';
import { elevatedAlong, refinedAlong, rowsAlong, splineOver, withRows } from '../surfaces/rows.ts';
import { distance, type Vector } from '../vectors.ts';

/** How far an edge may lie off its face. */
const TOLERANCE = 1e-7;

/** A body with a border edge, one whole side of its face, along a curve. */
export function matchEdge(
  oc: OpenCascadeInstance,
  body: Body,
  edge: number,
  target: Curve,
  extent: number,
): Body {
  const { data } = body;
  const [index, ...others] = adjacencyOf(data).facesOfEdge[edge]!;
  if (index === undefined || others.length > 0) {
    throw invalidInput('the edge lies between two faces, which both would have to follow it');
  }
  const face = data.faces[index]!;
  const side = wholeSideOf(face, edge);
  const { u, v } = uvBoxOf(face);
  // The spline covers just the face's box in u and v, so a whole side of the face is also a side
  // of the surface.
  const surface = splineOver(face.surface, u, v);
  const reshaped = turnedBack(withFirstRow(turnedTo(surface, side), target, extent), side);
  return withSurface(oc, body, index, { surface: reshaped, ...rimOn(reshaped, body, index) });
}

const SPANS = 12; // across what is reshaped

/** The surface with its side at the start of v along a curve, and more of the old one the farther it lies from there. */
function withFirstRow(surface: BsplineSurface, target: Curve, extent: number): BsplineSurface {
  const rows = rowsAlong(surface, 'u');
  // The target goes in with the rows so that all get the same knots and number of poles; only then
  // can they be subtracted pole by pole. It is popped off again before the rows become a surface.
  const matched = makeCompatible([...rows, runningAlong(rows[0]!, target)]);
  const goal = weightedPoles(matched.pop()!);
  const [from, to] = surface.u;
  // Stretches knots from 0 to 1 over the old range of u: with u from 2 to 6, a knot at 0.25 goes
  // to 3. The face's edges have their uv curves in the old range.
  const toOldRange = (row: BsplineCurve): BsplineCurve => ({
    ...row,
    knots: row.knots.map((knot) => from + knot * (to - from)),
    from,
    to,
  });
  const [start, end] = surface.v;
  const reach = extent * (end - start);
  const smooth = elevatedAlong(withRows(surface, 'u', matched.map(toOldRange)), 'v', 3);
  // With v from 0 to 1 and an extent of 0.5, new knots come about 0.042 apart. One within a
  // quarter of that of an existing knot is left out, which avoids slivers of spans.
  const added = Array.from({ length: SPANS }, (_, at) => start + ((at + 1) / SPANS) * reach).filter(
    (knot) => smooth.knotsV.every((other) => Math.abs(other - knot) > reach / SPANS / 4),
  );
  const fine = refinedAlong(smooth, 'v', added);
  const { degreeV, knotsV } = fine;
  const places = grevillePlaces(degreeV, knotsV);
  // A row of poles acts on the surface up to the knot `degreeV + 1` places on. Rows from the first
  // one that acts beyond the reach stay, so the surface there keeps its shape. The factor lets a
  // knot at the reach itself count as within it despite rounding.
  const firstFixed = places.findIndex(
    (_, at) => knotsV[at + degreeV + 1]! > start + reach * 1.0001,
  );
  const across = rowsAlong(fine, 'u');
  const first = weightedPoles(across[0]!);
  const moved = across.map((row, at) => {
    const share = (places[at]! - start) / (places[firstFixed]! - start);
    if (at >= firstFixed) return row;
    // Falls from 1 at the edge to 0 at the first fixed row, with no slope or curvature at either
    // end: a share of 0.25 follows by about 0.9, one of 0.5 by half.
    const follows = 1 - share ** 3 * (10 - 15 * share + 6 * share * share);
    // Every moved row gets a part of the first row's shift, in weighted coordinates so that
    // weights blend too. The first row follows fully and lands on the goal.
    const poles = weightedPoles(row).map(
      (pole, i) =>
        pole.map(
          (part, k) => part + follows * (goal[i]![k]! - first[i]![k]!),
        ) as unknown as Weighted,
    );
    return { ...row, ...fromWeighted(poles) };
  });
  return withRows(fine, 'u', moved);
}

const weightedPoles = ({ poles, weights }: BsplineCurve) => toWeighted(poles, weights);

/** The edges of a face where its new surface has them. Those that other faces have too must not have moved. */
function rimOn(surface: BsplineSurface, { data }: Body, index: number) {
  const face = data.faces[index]!;
  const box = uvBoxOf(face);
  const { facesOfEdge } = adjacencyOf(data);
  const curves = new Map<number, Curve>();
  const points = new Map<number, Vector>();
  const loops = face.loops.map((loop) =>
    loop.map((use): CoEdge => {
      const { curve, start, end } = data.edges[use.edge]!;
      // Edges still in place keep their curve and uv.
      if (!curve || isOnSurface(surface, curve, use.uv)) return use;
      if (facesOfEdge[use.edge]!.length > 1) {
        throw noResult('the curve leads the edge away from a neighbouring face');
      }
      const [side] = sidesAlong(box, use.uv);
      if (!side) throw invalidInput('the face has an edge within its surface');
      const moved = sideCurve(surface, side, use.uv);
      curves.set(use.edge, moved.curve);
      points.set(start, pointOn(moved.curve, moved.curve.from));
      points.set(end, pointOn(moved.curve, moved.curve.to));
      return { ...use, uv: moved.uv };
    }),
  );
  return { loops, curves, points };
}

function isOnSurface(surface: BsplineSurface, curve: Curve, uv: Curve): boolean {
  // Curve and uv are read at the same parameter, so an edge that slid along the surface counts as
  // moved too.
  return [0, 0.1, 0.3, 0.5, 0.7, 0.9, 1].every((share) => {
    const t = curve.from + share * (curve.to - curve.from);
    const [u, v] = pointOn(uv, t);
    return distance(pointOnSurface(surface, u, v), pointOn(curve, t)) <= TOLERANCE;
  });
}

/** A side of a surface in space and in its u and v, over the same parameter and in the direction of an old edge. */
function sideCurve(
  surface: BsplineSurface,
  { axis, end }: Side,
  old: Curve,
): { readonly curve: Curve; readonly uv: Curve } {
  // On a side where u is fixed, v is what varies, and the other way round.
  const along = axis === 'u' ? 1 : 0;
  const [first, last] = [old.from, old.to].map((t) => pointOn(old, t)[along]!) as [number, number];
  const [from, to] = [Math.min(first, last), Math.max(first, last)];
  const at = surface[axis][end];
  const curve = isoCurveOf(surface, axis === 'u', at, [from, to]);
  const place = (value: number): Vector => (axis === 'u' ? [at, value, 0] : [value, at, 0]);
  const direction = (sign: number): Vector => (axis === 'u' ? [0, sign, 0] : [sign, 0, 0]);
  // Both results must run as the old edge did. If it went from 3 down to 1, the uv line starts
  // from 4 and runs backwards: parameter 1 gives 3 and parameter 3 gives 1, in step with the
  // reversed curve.
  return first < last
    ? { curve, uv: { kind: 'line', origin: place(0), direction: direction(1), from, to } }
    : {
        curve: reversed(curve),
        uv: { kind: 'line', origin: place(from + to), direction: direction(-1), from, to },
      };
}
