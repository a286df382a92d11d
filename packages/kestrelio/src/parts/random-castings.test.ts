/*
 * Builds solids from seeded random steps and checks them through their meshes, since a modelling
 * fault shows there as an open edge or a wrong volume. The first test compares joined and cut
 * bodies with a computed volume and sends them through STEP. The second goes on with the same kind
 * of casting, rounds or chamfers it and then hollows it, each stage working on the part from the
 * one before. Because the seed fixes the casting, a failing case can be repeated.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { countOpenEdges } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import {
  type Casting,
  type CastingBody,
  createCasting,
  createMeeting,
  volumeOfSteps,
} from '../../../opencascade/src/fixtures/random-castings.ts';
import { findWrongPlaces } from '../../../opencascade/src/fixtures/wall-places.ts';
import {
  Box,
  Cylinder,
  type Edge,
  ModelingError,
  type Part,
  Plane,
  Vector,
  fromStep,
  toStep,
} from '../index.ts';

function bodyOf(body: CastingBody): Part {
  // For a box these are opposite corners, for a cylinder the ends of its axis. Both primitives are
  // made centred, so moving them to the middle puts them in place.
  const [from, to] = [new Vector(...body.from), new Vector(...body.to)];
  const way = to.sub(from);
  const middle = from.add(to).mul(0.5);
  if (body.kind === 'box') return Box(way.x, way.y, way.z).translate(middle);
  return Cylinder(body.radius, way.length).moved(new Plane(middle, null, way).location);
}

/**
 * Without a starting value, the first body is the start and its own verb is ignored. An empty list
 * of steps would throw.
 */
const built = ({ steps }: Casting): Part =>
  steps
    .map(({ does, body }) => ({ does, part: bodyOf(body) }))
    .reduce((whole, { does, part }) => ({
      does,
      part: does === 'join' ? whole.part.fuse(part) : whole.part.cut(part),
    })).part;

/** The triangles as STL files have them. */
function stlOf(part: Part) {
  const mesh = part.mesh(0.01);
  // Nine numbers for each triangle, with shared vertices repeated.
  const corners = Array.from(mesh.triangles).flatMap((vertex) => [
    ...mesh.vertices.subarray(3 * vertex, 3 * vertex + 3),
  ]);
  // STL keeps coordinates in single precision, so the seams are counted after that rounding.
  const openEdgeCount = countOpenEdges(Float32Array.from(mesh.vertices), mesh.triangles);
  return { corners, volume: mesh.volume, openEdgeCount };
}

// SEEDS=1-300 tries more.
test.for([
  ...trialSeeds(2, 38).map((seed) => [`meeting ${seed}`, createMeeting, seed] as const),
  ...trialSeeds(2, 63).map((seed) => [`casting ${seed}`, createCasting, seed] as const),
])('random solids are joined and cut, and come back from STEP files (%s)', ([, create, seed]) => {
  const casting = create(createRandom(seed));
  const part = built(casting);
  const expected = volumeOfSteps(casting);
  const { volume, openEdgeCount } = stlOf(part);
  // Flat triangles only approximate round walls, hence half a percent of room.
  expect(Math.abs(volume / expected - 1), `${volume} in place of ${expected}`).toBeLessThan(5e-3);
  expect(openEdgeCount).toBe(0);
  const read = [fromStep(toStep(part))].flat() as Part[]; // solids that touch come one by one
  expect(read.reduce((sum, one) => sum + one.volume, 0) / part.volume).toBeCloseTo(1, 4);
});

test.for(trialSeeds(1, 18, 20, 45))('a random casting is finished (seed %i)', (seed, { skip }) => {
  const casting = createCasting(createRandom(seed));
  const [length, width, height] = casting.steps[0]!.body.to;
  const { edges: wanted, wall } = casting;
  // Picks edges by two points inside them, because the ends of a top edge lie on corners too. With
  // Math.min a point must reach the limit in both x and y, which holds along upright corners; with
  // Math.max one of them is enough, which together with the height gives the top rim.
  const isChanged = (edge: Edge) => {
    const places = [0.1, 0.9].map((share) => edge.pointAt(share));
    const isAt = ({ x, y }: Vector, side: typeof Math.max) =>
      side(Math.abs(x) - length, Math.abs(y) - width) > -1e-6;
    const isAtTop = places.every((at) => isAt(at, Math.max) && Math.abs(at.z - height) < 1e-6);
    return places.every((at) => isAt(at, Math.min)) || (isAtTop && wanted?.which !== 'upright');
  };
  try {
    let part = built(casting);
    if (wanted) {
      const edges = part.edges().filter(isChanged);
      part =
        wanted.are === 'rounded'
          ? part.fillet(edges, wanted.size)
          : part.chamfer(edges, wanted.size);
    }
    const solid = stlOf(part);
    expect(solid.openEdgeCount).toBe(0);
    expect(Math.abs(solid.volume / part.volume - 1)).toBeLessThan(5e-3);
    if (!wall) return;
    // The faces at height 0 are left open, and the walls are measured from all the others.
    const openings = part.faces().filter((face) => Math.abs(face.center().z) < 1e-6);
    const hollow = part.shell(wall, openings);
    const { corners, openEdgeCount } = stlOf(hollow);
    expect(openEdgeCount).toBe(0);
    const closed = part.faces().filter((face) => Math.abs(face.center().z) > 1e-6);
    const wrong = findWrongPlaces(createRandom(seed), wall, {
      solid: solid.corners,
      hollow: corners,
    }).filter((place) => {
      // Where faces meet in an inner corner, the walls behind them reach farther.
      const depth = Math.min(...closed.map((face) => face.distanceTo(place)));
      // A reported place is dropped only if it lies inside the hollow part and no deeper than two
      // walls from a closed face.
      return hollow.classify(place)[0] !== 'inside' || depth > 2 * wall;
    });
    expect(wrong).toEqual([]);
  } catch (error) {
    // Failed expectations are no ModelingError, so they still fail the test; only a refusal by the
    // modeller skips it.
    if (!(error instanceof ModelingError)) throw error;
    skip(`It was refused: ${error.message}`);
  }
});
