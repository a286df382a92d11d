import { expect, test } from 'vitest';
import {
  createProjectIdentityActor,
  formatProjectIdentity,
  parseProjectIdentityBytes,
  type ProjectIdentityInput,
  type ProjectIdentityResult,
} from './identity.ts';

const record = { projectId: 'p-1' };

test.for<
  [
    name: string,
    input: Partial<ProjectIdentityInput>,
    stored: unknown,
    result: ProjectIdentityResult,
  ]
>([
  ['a stored id', {}, record, { status: 'resolved', projectId: 'p-1' }],
  [
    'the preferred id',
    { preferredProjectId: 'p-1' },
    record,
    { status: 'resolved', projectId: 'p-1' },
  ],
  [
    'another id than preferred',
    { preferredProjectId: 'p-2' },
    record,
    { status: 'conflict', expectedProjectId: 'p-2', actualProjectId: 'p-1' },
  ],
  [
    'a preferred id that is none',
    { preferredProjectId: '../p' },
    record,
    { status: 'failed', message: 'The supplied project identity is invalid.' },
  ],
  [
    'a damaged record',
    {},
    { projectId: 1 },
    { status: 'failed', message: 'The persisted project identity is invalid.' },
  ],
  ['no record', {}, undefined, { status: 'missing' }],
  ['a record known to be absent', { initialIdentity: {} }, record, { status: 'missing' }],
  [
    'no record where one is wanted',
    { mode: 'ensure' },
    undefined,
    { status: 'resolved', projectId: 'minted' },
  ],
  [
    'no record, with a preferred id',
    { mode: 'ensure', preferredProjectId: 'p-3' },
    undefined,
    { status: 'resolved', projectId: 'p-3' },
  ],
])('%s', async ([, input, stored, result]) => {
  const actor = createProjectIdentityActor(
    { locationKey: 'test', mode: 'read', ...input },
    {
      readIdentity: async () => stored,
      mintIdentity: async () => 'minted',
      initializeIdentity: async (_key, written) => written,
    },
  );
  expect(await actor.settled).toEqual(result);
});

test('a failing step is an answer, and a stopped lookup writes nothing', async () => {
  const steps = {
    readIdentity: async () => undefined,
    mintIdentity: async () => 'minted',
    initializeIdentity: async () => {
      throw new Error('the disk is full');
    },
  };
  const input = { locationKey: 'test', mode: 'ensure' } as const;
  expect(await createProjectIdentityActor(input, steps).settled).toEqual({
    status: 'failed',
    message: 'the disk is full',
  });
  const stopped = createProjectIdentityActor(input, steps);
  stopped.stop();
  expect(await stopped.settled).toMatchObject({
    status: 'failed',
    message: expect.stringMatching(/abort/),
  });
});

test('a record survives being written and read, within its size', () => {
  expect(parseProjectIdentityBytes(formatProjectIdentity(record))).toEqual(record);
  expect(() => parseProjectIdentityBytes(new Uint8Array(1025))).toThrow(
    'Project identity record exceeds 1024 bytes.',
  );
});
