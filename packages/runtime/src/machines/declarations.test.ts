/*
 * Tests what a driver may declare and how its provider is told to others, with the desk mill as
 * the sound example. Each faulty definition is the desk mill's with one part of its manifest
 * replaced, so a failure points to that part. The later tests cover the plain wire value of a
 * provider and how a standard action combines a driver's wishes with the rules of its family.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { z } from 'zod';
import { deskMill, deskMillDefinition } from './fixtures/desk-mill.ts';
import {
  defineMachine,
  defineMachineAction,
  providerWireValue,
  standardMachineAction,
  type MachineAcceptedContainer,
  type MachineDefinition,
  type StandardActionInput,
} from './index.ts';

const { manifest } = deskMillDefinition;
// Narrows the type as well as checking it: jobs.accepts exists only on the supported form.
assert(manifest.jobs.type === 'supported');
const { jobs } = manifest;
const [container] = jobs.accepts as readonly [MachineAcceptedContainer];
const [home] = manifest.actions;

/**
 * Replaces whole members of the manifest in a shallow copy, so the shared fixture stays as it is
 * for the other cases.
 */
const withManifest = (change: object): MachineDefinition => ({
  ...deskMillDefinition,
  manifest: { ...manifest, ...change },
});
const accepting = (...accepts: object[]) => withManifest({ jobs: { ...jobs, accepts } });
const contract = (version: number) => ({ ...container, contract: { id: 'gcode', version } });

// Each row is a name, a definition and a part of the expected message. The 33 containers have
// versions 1 to 33, so they differ from each other and only their number is wrong.
for (const [name, definition, problem] of [
  ['no container', accepting(), 'a job-capable machine accepts at least one container.'],
  [
    '33 containers',
    accepting(...Array.from({ length: 33 }, (_, index) => contract(index + 1))),
    'a job-capable machine accepts at least one container.',
  ],
  ['a container twice', accepting(container, container), 'duplicate accepted contract gcode@1.'],
  ['half a version', accepting(contract(1.5)), 'accepted container is invalid.'],
  [
    'a member twice',
    accepting({ ...container, requiredMembers: ['a', 'a'] }),
    'accepted container is invalid.',
  ],
  [
    'a member outside the archive',
    accepting({ ...container, requiredMembers: ['../a'] }),
    'accepted container is invalid.',
  ],
  ['an ending in capitals', accepting({ ...container, extensions: ['.NC'] }), 'extensions'],
  [
    'an action twice',
    withManifest({ actions: [home, home] }),
    'motion.home is declared twice on motion.',
  ],
  [
    'an action of no component',
    withManifest({ actions: [{ ...home, componentId: 'arm' }] }),
    'motion.home targets unknown component arm.',
  ],
  ['an axis that isn’t there', withManifest({ axes: [] }), 'motion moves an undeclared axis.'],
  [
    'jobs that start into a full work area',
    withManifest({ jobs: { ...jobs, attestations: [] } }),
    'work-area-clear',
  ],
] as const) {
  test(`a driver with ${name} doesn’t load`, () => {
    // The type of the error is checked too, so a crash with another kind of error doesn't pass as
    // a refusal.
    assert.throws(
      () => defineMachine(definition),
      (error: Error) => error instanceof TypeError && error.message.includes(problem),
    );
  });
}

test('a provider is told as plain data, and nothing else passes for one', () => {
  const provider = deskMill();
  assert.deepEqual(providerWireValue(provider), JSON.parse(JSON.stringify(provider)));
  // The copy has just the known keys, so only the look at the property itself can tell that name
  // is a getter.
  const withGetter = Object.defineProperty({ ...provider }, 'name', {
    get: () => 'x',
    enumerable: true,
  });
  // In turn: not a record, a key too many, a getter, and required keys missing.
  for (const value of [[], { ...provider, more: 1 }, withGetter, { id: 'x' }]) {
    assert.throws(
      () => providerWireValue(value),
      /^TypeError: INVALID_MACHINE_PROVIDER_DESCRIPTOR$/,
    );
  }
});

test('a driver can make a control stricter than its family, never laxer', () => {
  const declare = (input: Partial<StandardActionInput>) =>
    standardMachineAction({
      componentId: 'a',
      componentKind: 'light',
      id: 'switch.set',
      label: 'Switch',
      when: ['ready'],
      ...input,
    });
  assert.equal(declare({}).safety.authority, 'agent');
  assert.equal(declare({ safety: { authority: 'person' } }).safety.authority, 'person');
  // No safety is declared here: the component kind 'switch' alone turns the authority from 'agent'
  // to 'person'.
  assert.equal(declare({ componentKind: 'switch' }).safety.authority, 'person');
  // Asks for less attendance than the family demands, and for one effect that the family has and
  // one that it lacks.
  const home = declare({
    id: 'motion.home',
    safety: { attended: false },
    effects: ['motion', 'spindle'],
  });
  // The false is overruled. The family's effects stay in front, 'motion' isn't repeated, and
  // 'spindle' is added at the end.
  assert.deepEqual(
    [home.safety.attended, home.effects],
    [true, ['motion', 'coordinates', 'spindle']],
  );

  // Returns a function, so that assert.throws can make the call itself and catch what it throws.
  const own = (id: string) => () => defineMachineAction({ ...declare({}), id }, z.strictObject({}));
  assert.throws(own('dance'), /dance is neither a standard family nor namespaced/);
  assert.equal(own('vendor.dance')().id, 'vendor.dance');
});
