/*
 * Builds random hollow bottles and checks that they survive a trip through STEP into OpenCascade.
 * Each seed fixes one stack of outlines, which is lofted into a solid, hollowed with its top face
 * open, written out and read back. The OpenCascade instance is made once and shared by all trials,
 * so only the seed sets them apart.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct, readStep } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { measureMesh } from '../../../opencascade/src/fixtures/measure-mesh.ts';
import {
  Circle,
  Ellipse,
  loft,
  makeFace,
  ModelingError,
  type Part,
  type Sketch,
  Spline,
  toStep,
} from '../index.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

/** Three to five outlines above each other: circles, ovals, and wavy ones through points. */
function createOutlines(random: (end: number) => number): Sketch[] {
  let height = 0;
  return Array.from({ length: 3 + random(3) }, () => {
    const length = 12 + random(25);
    const width = length * (0.6 + random(40) / 100);
    const drawn = () => {
      // With 8 to 16 points and a wave of 0 to 0.07, the reach stays between 0.93 and 1.07, so
      // three shallow bulges never make the outline cross itself.
      const [count, wave] = [8 + random(9), random(8) / 100];
      const points = Array.from({ length: count }, (_, i) => {
        const angle = (2 * Math.PI * i) / count;
        const reach = 1 + wave * Math.cos(3 * angle);
        return [length * reach * Math.cos(angle), width * reach * Math.sin(angle)] as const;
      });
      return makeFace(Spline(points, { closed: true }));
    };
    const outline = [() => Circle(length), () => Ellipse(length, width), drawn][random(3)]!();
    const placed = outline.translate([0, 0, height]);
    height += 25 + random(30);
    return placed;
  });
}

/** The part as OpenCascade reads it from a STEP file. */
function readBack(part: Part) {
  const { whole } = readStep(oc, new TextEncoder().encode(toStep(part)))!;
  using check = new oc.BRepCheck_Analyzer(whole, true, false);
  const mesh = measureMesh(oc, whole);
  return { isValid: check.IsValid(), openEdgeCount: mesh.openEdgeCount, volume: mesh.volume };
}

// SEEDS=1-100 tries more.
test.for(trialSeeds(13, 18, 21))(
  'other programs open a hollow bottle whole (seed %i)',
  (seed, { skip }) => {
    const random = createRandom(seed * 7919);
    const outlines = createOutlines(random);
    const solid = loft(outlines, random(2) === 0 ? {} : { endTangent: [0, 0, 1] });
    const wall = 0.8 + random(14) / 10;
    let bottle: Part;
    try {
      bottle = solid.shell(wall, solid.faces().top());
    } catch (error) {
      // A ModelingError counts as a refusal and skips the seed; anything else fails the test.
      if (!(error instanceof ModelingError)) throw error;
      return skip(`It was refused: ${error.message}`);
    }
    // Volume is taken out because the exact comparison below covers just validity and open edges.
    const { volume, ...found } = readBack(bottle);
    expect(found).toEqual({ isValid: true, openEdgeCount: 0 });
    expect(volume / bottle.volume).toBeCloseTo(1, 1); // inner walls are meshed coarsely
    // A thin wall's volume is about its area times its thickness; the open top has no wall, so its
    // area is left out.
    const plate = (solid.area - solid.faces().top().one().area) * wall; // less what is lost as walls bend
    expect(volume / plate).toBeGreaterThan(0.8);
    expect(volume / plate).toBeLessThan(1.05);
  },
);
