/*
 * Checks how a mechanism is read from a GLB, posed, reported and refused, along with the matrix
 * helpers that posing rests on. Most tests build a small GLB from one shared scene and one sliding
 * joint, then compare bounds or whole result objects. The numbers are chosen so that a mistake in
 * units or in the order of the transforms shows in the bounds.
 */
import { readGlbChunks, TRIANGLES, withCadTopology, writeGlb, type GlbScene } from '@zorlen/gltf';
import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import { invertAffine, localMatrix, multiply } from '../container/matrices.ts';
import { modelBoundsOf } from '../container/model-bounds.ts';
import { evaluatePoseRequest } from './evaluate-pose-request.ts';
import { mechanismOfGlb, poseGlb } from './pose-glb.ts';
import { reportModelMechanism } from './report-model-mechanism.ts';

const primitive = {
  mode: TRIANGLES,
  positions: new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]),
  material: {},
} as const;
/**
 * The group doubles its content and shifts it by 3 along x, so the arm's unit triangle spans 3 to
 * 5 in x and 0 to 2 in y. The arm stands below a scaled parent on purpose: a displacement applied
 * in the parent's space would come out doubled.
 */
const scene: GlbScene = {
  nodes: [
    { name: 'base', primitives: [primitive] },
    {
      name: 'group',
      primitives: [],
      matrix: [2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 3, 0, 0, 1],
      children: [2],
    },
    { name: 'arm', primitives: [primitive] },
  ],
};
/**
 * The units are millimetres while the file is in metres, so the upper limit of 5000 is 5 in the
 * scene.
 */
const slide = {
  schemaVersion: 1,
  units: { length: 'mm', angle: 'deg' },
  root: 'base',
  links: { base: { components: ['base'] }, arm: { components: ['arm'] } },
  joints: {
    slide: {
      type: 'prismatic',
      parent: 'base',
      child: 'arm',
      axis: [1, 0, 0],
      limits: { lower: 0, upper: 5000 },
    },
  },
  animations: [
    {
      id: 'out',
      duration: 2,
      keyframes: [
        { time: 0, coordinates: { slide: 0 } },
        { time: 2, coordinates: { slide: 4000 } },
      ],
    },
  ],
};
const componentOf = (id: string, nodeIndex: number) => ({ id, nodeIndex }) as never;

function glbWith(mechanism: unknown): Uint8Array {
  // The indexes point into the scene's nodes: 0 is the base and 2 the arm. The group at 1 belongs
  // to no component.
  const components = [componentOf('base', 0), componentOf('arm', 2)];
  return writeGlb(withCadTopology(scene, { schemaVersion: 1, components, mechanism }));
}

test('moves the parts of a link, wherever they stand in the scene', () => {
  const glb = glbWith(slide);
  const chunks = readGlbChunks(glb)!;
  expect(modelBoundsOf(chunks)).toMatchObject({ min: [0, 0, 0], max: [5, 2, 0] });
  const model = mechanismOfGlb(chunks)!;
  // Time 1 is halfway between the keyframes at 0 and 2, which gives a slide of 2000 between 0 and
  // 4000.
  const pose = evaluatePoseRequest(model.mechanism, { animation: { id: 'out', time: 1 } });
  if (pose.status !== 'posed') throw new Error(pose.message);
  expect(pose).toMatchObject({ coordinates: { slide: 2000 }, atLimit: [] });
  const posed = readGlbChunks(poseGlb(glb, chunks, model, pose))!;
  // 2000 mm are 2 m, so the far edge goes from 5 to 7. It would reach 9 if the group's scale were
  // applied to the movement too.
  expect(modelBoundsOf(posed)).toMatchObject({ min: [0, 0, 0], max: [7, 2, 0] });
});

test.for<[what: string, request: object, message: string]>([
  [
    'an unknown animation',
    { animation: { id: 'in', time: 0 } },
    "This model's mechanism has no animation in; its animations are out.",
  ],
  [
    'unknown coordinates',
    { coordinates: { a: 1, b: 2 } },
    '/coordinates/a Degree of freedom "a" does not exist; /coordinates/b Degree of freedom "b" does not exist. Its driver coordinates are slide.',
  ],
])('tells what there is in place of %s', ([, request, message]) => {
  const { mechanism } = mechanismOfGlb(readGlbChunks(glbWith(slide))!)!;
  expect(evaluatePoseRequest(mechanism, request)).toEqual({ status: 'refused', message });
});

test('a pose tells the joints that can go no further', () => {
  const { mechanism } = mechanismOfGlb(readGlbChunks(glbWith(slide))!)!;
  // 9000 lies beyond the upper limit of 5000. The pose is still given, at the limit, and names the
  // joint that was held back.
  expect(evaluatePoseRequest(mechanism, { coordinates: { slide: 9000 } })).toMatchObject({
    coordinates: { slide: 5000 },
    atLimit: ['slide'],
  });
});

test('an evaluation tells of a mechanism, and of what is wrong with it', () => {
  const none = { links: 0, joints: 0, couplings: 0, animations: [] };
  const wrong = { code: 'UNKNOWN_LINK', path: '/joints/a', message: 'a', recovery: '' };
  const issue = { details: { mechanism: wrong } } as unknown as KernelIssue;
  const chunksWith = (mechanism: unknown) => readGlbChunks(glbWith(mechanism));
  expect(reportModelMechanism(chunksWith(slide), [])).toEqual({
    declared: true,
    admitted: true,
    links: 2,
    joints: 1,
    couplings: 0,
    animations: ['out'],
  });
  // The topology is there but holds no mechanism, so there is still a report, with everything at
  // zero.
  expect(reportModelMechanism(chunksWith(undefined), [])).toEqual({
    declared: false,
    admitted: false,
    ...none,
  });
  // The same issue goes in twice and comes out once, since issues are told apart by code and path.
  // One issue is enough to count as declared, even without a GLB.
  expect(reportModelMechanism(undefined, [issue, issue])).toEqual({
    declared: true,
    admitted: false,
    ...none,
    issues: [wrong],
  });
  // Neither a topology nor an issue: the only case without a report.
  expect(reportModelMechanism(readGlbChunks(writeGlb(scene)), [])).toBeUndefined();
});

test('placements can be undone, unless they are flat', () => {
  // The rotation is a unit quaternion that turns by 120 degrees about the diagonal, and the
  // negative scale mirrors, so the inverse is tried on more than plain shifts.
  const placement = localMatrix({
    translation: [1, 2, 3],
    rotation: [0.5, 0.5, 0.5, 0.5],
    scale: [-2, 1, 3],
  });
  const back = multiply(invertAffine(placement), placement);
  // In a flat list of 16, the indexes 0, 5, 10 and 15 are the diagonal, where the identity has its
  // ones.
  for (const [index, value] of back.entries()) expect(value).toBeCloseTo(index % 5 === 0 ? 1 : 0);
  expect(() => invertAffine(localMatrix({ scale: [1, 0, 1] }))).toThrow(
    'A node placement is singular.',
  );
  const matrix = Array.from({ length: 16 }, (_, index) => index);
  // A matrix takes precedence over the translation and is handed back as the same array, not a
  // copy.
  expect(localMatrix({ matrix, translation: [1, 1, 1] })).toBe(matrix);
});
