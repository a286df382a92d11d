import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { seamlessBall } from '../bodies/balls/seamless.ts';
import type { Body } from '../bodies/body.ts';
import { buildBody, type BodyPlan, matchByPlace } from '../bodies/build.ts';
import type { BodyData } from '../bodies/data.ts';
import type { Sphere } from '../surfaces/data.ts';
import { cross, dot, scaled } from '../vectors.ts';
import { curveInUv } from './refit/uv-curves.ts';

/** A body in place of another one, and where the other's edges are in it. */
export interface TurnedBody {
  readonly body: Body;
  edgeOf(edge: number): number;
}

/**
 * The body with its balls turned wherever a pole lies within a small face, as in the middle of a lens. OpenCascade often
 * fails to round or move such faces, and succeeds where the poles are out of the way. The faces keep their order. Takes
 * the body over.
 */
export function withPolesAside(oc: OpenCascadeInstance, body: Body): TurnedBody {
  const { data, tags, faceAttributes } = body;
  const faces = data.faces.map((face, index) => turnedCap(data, index) ?? face);
  if (faces.every((face, index) => face === data.faces[index])) {
    return { body, edgeOf: (edge) => edge };
  }
  try {
    const turned = buildBody(oc, { ...data, faces }, { tags, attributes: faceAttributes });
    const places = matchByPlace(
      turned.data.edges.flatMap(({ curve }) => curve ?? []),
      data.edges.map(({ curve }) => curve),
    );
    return { body: turned, edgeOf: (edge) => places.indexOf(edge) };
  } finally {
    body.release();
  }
}

function turnedCap(data: BodyData, index: number): BodyPlan['faces'][number] | null {
  const { surface, tolerance, loops: old } = data.faces[index]!;
  const hasPole = old.flat().some(({ edge }) => !data.edges[edge]!.curve);
  const ball = hasPole ? seamlessBall(data, index) : null;
  // Caps with holes stay as they are: some can be rounded only so.
  if (surface.kind !== 'sphere' || !ball?.isCap || ball.rims.length > 1) return null;
  const { origin, x, y, z } = surface.frame;
  const side = dot(cross(x, y), z) > 0 ? 1 : -1; // mirroring turns the normal
  const across = scaled(cross(ball.axis, ball.x), side);
  const turned: Sphere = { ...surface, frame: { origin, x: ball.x, y: across, z: ball.axis } };
  const loops = ball.rims.map((rim) =>
    rim.map(([edge, forward]) => {
      const uv = curveInUv(turned, data.edges[edge]!.curve!, [Math.PI, 0], !forward);
      return { edge, forward, ...(uv && { uv }) };
    }),
  );
  return { surface: turned, tolerance, loops };
}
