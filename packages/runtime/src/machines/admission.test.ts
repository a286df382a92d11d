/*
 * Checks which verdict a caller gets for controls of a desk mill fixture. Table rows vary a
 * healthy snapshot, the caller or the clock, and each becomes a test of checkMachineAction. A last
 * test covers checkMachineActionAtSend, which takes the machine's report and an expected run in
 * place of a directory entry.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { checkMachineAction, checkMachineActionAtSend, type ActionCheck } from './admission.ts';
import type { MachineDirectoryEntry } from './directory.ts';
import { deskMill } from './fixtures/desk-mill.ts';
import { machineCapabilitiesOf } from './manifest.ts';
import type { ComponentObservation, MachineRun, MachineSnapshot } from './observations.ts';

const { manifest } = deskMill();
/**
 * A fixed time, handed to the checks, so that validity doesn't depend on when the tests run.
 */
const now = Date.UTC(2026, 0, 1);
const at = (offset: number) => new Date(now + offset).toISOString();

/**
 * Received one second before now and valid until one second after it, so a row can outdate it by
 * moving the clock.
 */
const observed = (
  componentId: string,
  group: ComponentObservation['group'],
  value: ComponentObservation['value'],
): ComponentObservation => ({
  componentId,
  group,
  receivedAt: at(-1000),
  validUntil: at(1000),
  value,
});
const position = (trust: 'homed' | 'lost') =>
  observed('motion', 'position', {
    kind: 'motion',
    position: { work: {} },
    trust,
    workOffset: { id: 'G54' },
    limits: [],
  });
const lid = (state: 'safe' | 'unsafe') => observed('lid', 'inputs', { kind: 'interlock', state });
/**
 * Serves as a running program in the table; the last test changes its state to "completed".
 */
const run: MachineRun = {
  runId: 'r1',
  origin: 'external',
  delivery: 'stored',
  state: 'running',
  progress: { basis: 'executed', counters: [] },
};
/**
 * The baseline on which a person at the machine may home: connected, ready, homed, with the lid
 * safe and no run.
 */
const ready: MachineSnapshot = {
  connection: 'connected',
  observedAt: at(0),
  state: { status: 'ready' },
  components: [position('homed'), lid('safe')],
  activities: [],
  checks: [],
  availability: [],
  alerts: [],
};
/**
 * Overrides replace whole fields of the snapshot. A row that gives components with just a lid
 * therefore has no position either. What concerns the entry itself, such as its freshness, goes
 * into rest.
 */
const entryOf = (snapshot: Partial<MachineSnapshot>, rest = {}): MachineDirectoryEntry => ({
  machineId: 'mill',
  providerId: 'test',
  name: 'Mill',
  descriptor: {
    id: '1',
    name: 'Mill',
    vendor: 'Test',
    model: 'dm1',
    firmware: '1',
    capabilities: machineCapabilitiesOf(manifest),
  },
  snapshot: { ...ready, ...snapshot },
  ...rest,
});

const home = { componentId: 'motion', action: 'motion.home' };
const dust = { componentId: 'controller', action: 'desk-mill.dust' };
/**
 * The harmless control: the agent may use it without approval, whereas the dust control needs
 * approval and homing needs a person.
 */
const lamp = { componentId: 'lamp', action: 'switch.set' };
const person = { caller: 'person', attended: true } as const;
const agent = { caller: 'agent', attended: false } as const;

// Columns are the test's name, the expected outcome, changes to the snapshot, the control with its
// caller, and changes to the entry. An interlock that nobody has reported counts like an open one:
// both lid rows expect the same code. The last row shows that a reason given by the machine itself
// comes through with its own code.
for (const [name, outcome, snapshot, check, rest] of [
  ['a person at the machine', 'available', {}, { ...home, ...person }],
  [
    'a person elsewhere',
    'MACHINE_ACTION_PERSON_REQUIRED',
    {},
    { ...home, ...person, attended: false },
  ],
  [
    'the agent, where somebody has to stand there',
    'MACHINE_ACTION_PERSON_REQUIRED',
    {},
    { ...home, ...agent },
  ],
  ['the agent, where something moves', 'approval-required', {}, { ...dust, ...agent }],
  ['the agent, where nothing can happen', 'available', {}, { ...lamp, ...agent }],
  [
    'a control that isn’t there',
    'MACHINE_ACTION_UNDECLARED',
    {},
    { ...home, action: 'motion.fly', ...person },
  ],
  [
    'a machine that is away',
    'MACHINE_UNAVAILABLE',
    {},
    { ...home, ...person },
    { freshness: 'stale' },
  ],
  [
    'an open lid',
    'MACHINE_ACTION_INTERLOCK',
    { components: [lid('unsafe')] },
    { ...home, ...person },
  ],
  ['a lid nobody knows of', 'MACHINE_ACTION_INTERLOCK', { components: [] }, { ...home, ...person }],
  [
    'another state',
    'MACHINE_ACTION_PRECONDITION_FAILED',
    { state: { status: 'held' } },
    { ...home, ...person },
  ],
  ['a program that runs', 'MACHINE_ACTION_RUN_ACTIVE', { run }, { ...home, ...person }],
  [
    'a position that was lost',
    'MACHINE_ACTION_PRECONDITION_FAILED',
    { components: [position('lost')] },
    { ...dust, ...person },
  ],
  [
    'a value that is too old',
    'MACHINE_ACTION_PRECONDITION_FAILED',
    {},
    { ...dust, ...person, now: now + 1001 },
  ],
  [
    'a reason of the machine’s own',
    'MACHINE_ACTION_BUSY',
    {
      availability: [
        {
          componentId: 'motion',
          id: 'motion.home',
          state: 'unavailable',
          code: 'MACHINE_ACTION_BUSY',
          message: 'Wait.',
        },
      ],
    },
    { ...home, ...person },
  ],
] as const satisfies readonly (readonly [
  string,
  string,
  Partial<MachineSnapshot>,
  Partial<ActionCheck> & Omit<ActionCheck, 'entry' | 'now'>,
  object?,
])[]) {
  test(`a control is ${outcome} for ${name}`, () => {
    // The row's check is spread last so that it can replace the clock. Observations are valid
    // until now + 1000, so now + 1001 is one millisecond too late.
    const verdict = checkMachineAction({ entry: entryOf(snapshot, rest), now, ...check });
    // Refusals are compared by their code, the other verdicts by their status.
    assert.equal(verdict.status === 'unavailable' ? verdict.code : verdict.status, outcome);
  });
}

test('a driver refuses what was meant for another run', () => {
  // Gives the refusal's code, or undefined when the control may be sent. The report always has run
  // "r1", so "r0" stands for a run that the sender wrongly believes to be there.
  const codeFor = (expectedRunId: string | null, state: MachineRun['state']) =>
    checkMachineActionAtSend({
      name: 'Mill',
      capabilities: machineCapabilitiesOf(manifest),
      report: { ...ready, run: { ...run, state } },
      observations: manifest.observations,
      ...lamp,
      kind: 'action',
      expectedRunId,
      now,
    })?.code;
  assert.equal(codeFor('r1', 'running'), undefined);
  // The sender meant "r0" but "r1" is running, so even the harmless lamp is refused.
  assert.equal(codeFor('r0', 'running'), 'MACHINE_ACTION_PRECONDITION_FAILED');
  assert.equal(codeFor('r0', 'completed'), undefined); // there is none any more to mistake it for
});
