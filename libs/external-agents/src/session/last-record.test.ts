/*
 * Checks which session lastRecordOf finds in a transcript for one agent on one device, when
 * messages of other devices, of another agent or without a device stand in it too.
 */
import type { ProviderMessage } from '@zorlen/agent-host/contract';
import { expect, test } from 'vitest';
import { lastRecordOf } from './last-record.ts';

const turn = (acpSessionId: string, deviceId?: string, agentId = 'codex') =>
  ({
    id: acpSessionId,
    role: 'user',
    content: 'Thicker.',
    metadata: {
      qivInternal: {
        kind: 'external-agent',
        agentId,
        acpSessionId,
        cwd: '/plate',
        ...(deviceId !== undefined && { deviceId }),
      },
    },
  }) as ProviderMessage;

// The row with an empty id matters most: the later record still counts and hides 'a', so the
// result is '' and not undefined.
test.each([
  ['its own, behind those of others', [turn('a', 'here'), turn('b', 'there')], 'a'],
  ['none where only others have one', [turn('b', 'there')], undefined],
  ['none that names no device', [turn('a'), turn('b', 'there')], undefined],
  ['none once its last one is used up', [turn('a', 'here'), turn('', 'here')], ''],
  ['none of another agent', [turn('a', 'here', 'grok')], undefined],
])('a device goes on in %s', (_, transcript, session) => {
  expect(lastRecordOf(transcript, 'codex', 'here')?.acpSessionId).toBe(session);
});
