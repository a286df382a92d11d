/*
 * Collects the curves on a body's faces along which the surface normal is square to the direction
 * of view. Planes give none, cylinders, cones and spheres are solved in closed form and cut to the
 * face's region in u and v, and the faces left over go together through a rough search whose
 * curves are then refined. The result therefore isn't in the order of the faces: searched contours
 * come last.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { boxOfBody } from '../bodies/boxes.ts';
import type { FaceData } from '../bodies/data.ts';
import { bodyOfPieces } from '../bodies/descent.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { stretchesWhere } from '../bodies/projection.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { Circle, Curve } from '../curves/data.ts';
import { trimmed } from '../curves/ends.ts';
import { pointOn, wrapInto } from '../curves/evaluate.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { Cone, Cylinder, Sphere } from '../surfaces/data.ts';
import { isoCurveOf } from '../surfaces/iso-curve.ts';
import { cross, distance, dot, perpendicular, type Vector } from '../vectors.ts';
import { exactContour } from './contour.ts';
import { roughContours } from './rough-view.ts';

/**
 * Where round faces turn away from a viewer, who stands in the unit direction `towardsViewer`. Edges where faces do so
 * are left out.
 */
export function faceContoursOf(
  oc: OpenCascadeInstance,
  body: Body,
  towardsViewer: Vector,
): Curve[] {
  const others: number[] = [];
  const contours = body.data.faces.flatMap((face, index) => {
    switch (face.surface.kind) {
      case 'plane':
        return [];
      case 'cylinder':
      case 'cone':
        return straightContours(face, face.surface, towardsViewer);
      case 'sphere':
        return greatCircle(face, face.surface, towardsViewer);
      default:
        // Filled while `flatMap` runs, so the search below has to come after it.
        others.push(index);
        return [];
    }
  });
  return [...contours, ...searchedContours(oc, body, others, towardsViewer)];
}

const TURN = 2 * Math.PI;

/** The contours along a cylinder or a cone, at the two angles where the normal is square to the view. */
function straightContours(
  face: FaceData,
  surface: Cylinder | Cone,
  towardsViewer: Vector,
): Curve[] {
  const { x, y, z } = surface.frame;
  const slope = surface.kind === 'cone' ? Math.tan(surface.halfAngle) : 0;
  const [along, across] = [dot(x, towardsViewer), dot(y, towardsViewer)];
  // The normal at angle u is square to the view where cos(u − middle) equals this share. A
  // cylinder has share 0, so seen along x its contours lie at ±π/2.
  const share = (slope * dot(z, towardsViewer)) / Math.hypot(along, across);
  // Written as a negation so that NaN is caught too, as 0 / 0 gives for a cylinder seen exactly
  // along its axis.
  if (!(Math.abs(share) < 1 - 1e-12)) return []; // seen from its tip or along its axis
  const region = regionOf(face);
  const [from, to] = region.box.u;
  const middle = Math.atan2(across, along);
  return [1, -1].flatMap((side) => {
    const u = wrapInto(middle + side * Math.acos(share), from, from + TURN);
    // On a face short of a full turn, the ends of u are edges, which are left out. On a full turn
    // they are only the seam, where a contour still counts.
    const isOnRim = to - from < TURN - 1e-9 && (u - from < 1e-9 || Math.abs(to - u) < 1e-9);
    if (u > to || isOnRim) return [];
    return region.spans(1, u).map((span) => isoCurveOf(surface, true, u, span));
  });
}

function greatCircle(face: FaceData, { frame, radius }: Sphere, towardsViewer: Vector): Curve[] {
  const x = perpendicular(towardsViewer);
  const y = cross(towardsViewer, x);
  // Both axes are square to the view, and so is the sphere's normal all along this circle.
  const circle: Circle = { kind: 'circle', centre: frame.origin, x, y, radius, from: 0, to: TURN };
  const region = regionOf(face);
  const [from, to] = region.box.u;
  const placeAt = (t: number) => {
    const { u, v } = closestOnSurface(face.surface, pointOn(circle, t));
    const place = region.classify(u, v);
    const isOnSeam = to - from >= TURN - 1e-9 && Math.min(u - from, to - u) < 1e-9;
    return place === 'boundary' && isOnSeam ? 'inside' : place;
  };
  const stretches = stretchesWhere((t) => placeAt(t) !== 'outside', circle);
  return stretches.flatMap(([start, end]) => {
    if (end - start < 1e-9) return []; // only a corner
    // Stretches include places on the boundary, so one that runs along an edge shows up here. It
    // is dropped only if all three samples lie on the boundary.
    const places = [0.21, 0.47, 0.83].map((share) => placeAt(start + share * (end - start)));
    return places.every((place) => place === 'boundary') ? [] : trimmed(circle, start, end);
  });
}

/** OpenCascade finds them roughly on all kinds of faces. */
function searchedContours(
  oc: OpenCascadeInstance,
  body: Body,
  faces: readonly number[],
  towardsViewer: Vector,
): Curve[] {
  if (faces.length === 0) return [];
  // Indexed maps of OpenCascade count from 1.
  const natives = faces.map((face) => body.prototype.nativeFaces.FindKey(face + 1));
  const part = bodyOfPieces(body, compoundOf(oc, natives));
  try {
    const size = Math.max(1, distance(...boxOfBody(part.data)));
    // Rough curves for which no exact contour is found are dropped.
    return roughContours(oc, part, towardsViewer).flatMap(
      (curve) => exactContour(part.data, curve, towardsViewer, size) ?? [],
    );
  } finally {
    part.release();
  }
}
