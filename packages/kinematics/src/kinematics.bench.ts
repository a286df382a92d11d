/*
 * Times how long long chains of hinged links take to be admitted or refused, and then how long an
 * admitted chain takes to be posed over and over. Each step prints a line as it finishes, and an
 * unexpected outcome throws and ends the run.
 */
import type { MechanismCoupling, MechanismDocument, MechanismJoint } from '@zorlen/types';
import { admitMechanism, evaluatePose } from './index.ts';

const numbers = Array.from({ length: 20_000 }, (_, index) => index);
const driverPeriod = 360;
const chain = chainOf(numbers);

admit('20,000 links in a chain', chain);
admit('and each joint geared to the one before', {
  ...chain,
  couplings: chainedCouplings({ ratio: 1 }),
});
admit('and a cam between each joint and the next', {
  ...chain,
  couplings: chainedCouplings({ curve: { driverPeriod, values: [0, 90] } }),
});
// The closing joint hangs link 0 from link 19999, so every link of the chain has a parent. The
// root has to be a link outside the ring, which no joint connects to it.
refuse('20,000 links that hang from each other', {
  ...chain,
  root: 'apart',
  links: { ...chain.links, apart: { components: [] } },
  joints: { ...chain.joints, closing: hinge(numbers.length - 1, 0) },
});

const mechanism = admit('1,000 links', chainOf(numbers.slice(0, 1000)));
const poseAll = () => {
  for (let angle = 0; angle < 10_000; angle += 1) {
    const { status } = evaluatePose({ mechanism, coordinates: { 'joint 1': angle } });
    if (status !== 'posed') throw new Error('A pose was refused.');
  }
};
measure('posed 10,000 times', poseAll);
/**
 * Measured after a first round, so that memory kept once by that round doesn't count as growth.
 */
const before = usedMegabytes();
measure('and again', poseAll);
report('memory that this kept', usedMegabytes() - before, 'MB');

/**
 * Expects consecutive places from 0: [0, 1, 2] gives three links and the joints 1 (0 to 1) and 2
 * (1 to 2).
 */
function chainOf(places: readonly number[]): MechanismDocument {
  return {
    schemaVersion: 1,
    units: { length: 'mm', angle: 'deg' },
    root: 'link 0',
    links: Object.fromEntries(places.map((n) => [`link ${n}`, { components: [`part ${n}`] }])),
    joints: Object.fromEntries(places.slice(1).map((n) => [`joint ${n}`, hinge(n - 1, n)])),
  };
}

function hinge(parent: number, child: number): MechanismJoint {
  const ends = { parent: `link ${parent}`, child: `link ${child}` };
  return { type: 'revolute', ...ends, origin: [parent, 0, 0], axis: [0, 0, 1] };
}

/**
 * Starts at 2 because there is no joint 0: joint 2 follows joint 1, which stays free to drive the
 * rest.
 */
function chainedCouplings(
  relation: { ratio: number } | { curve: { driverPeriod: number; values: number[] } },
): MechanismCoupling[] {
  return numbers
    .slice(2)
    .map((n) => ({ driver: `joint ${n - 1}`, follower: `joint ${n}`, ...relation }));
}

function admit(name: string, document: MechanismDocument): MechanismDocument {
  const admission = measure(name, () => admitMechanism(document));
  if (admission.status === 'invalid') throw new Error(admission.issues[0]?.message);
  return admission.mechanism;
}

function refuse(name: string, document: MechanismDocument): void {
  const { status } = measure(name, () => admitMechanism(document));
  if (status !== 'invalid') throw new Error('It was admitted.');
}

/**
 * Times synchronous work only; a promise would be reported as soon as it was returned.
 */
function measure<T>(name: string, work: () => T): T {
  const start = performance.now();
  const result = work();
  report(name, performance.now() - start, 'ms');
  return result;
}

function report(name: string, value: number, unit: string): void {
  console.log(`${name.padEnd(44)} ${value.toFixed(1).padStart(8)} ${unit}`);
}

/**
 * Node offers `gc` only when started with `--expose-gc`; otherwise garbage counts too. Typed
 * arrays keep their data outside the heap, hence `arrayBuffers`.
 */
function usedMegabytes(): number {
  globalThis.gc?.();
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return (heapUsed + arrayBuffers) / 2 ** 20;
}
