/*
 * Sends one Codex permission request through the dialect and then the payload builder, so
 * redaction is checked together with the terms that the dialect supplies. The same request runs
 * with two package versions, because the scope told for a lasting permission differs between them.
 */
import { expect, test } from 'vitest';
import { openDialect } from '../dialects/open-dialect.ts';
import { providerPermissionPayload } from './permission-payload.ts';

test('shows requests for permission without anything secret', async () => {
  // One secret for each rule of redaction: a pair of name and value, a credential key, and a _meta
  // member.
  const rawInput = {
    headers: [{ name: 'Api-Key', value: 'secret' }],
    nested: { API_KEY: 'secret', _meta: { a: 'secret' }, city: 'Ulm' },
  };
  const request = {
    sessionId: 's',
    toolCall: { toolCallId: 't', rawInput, _meta: { b: 'secret' } },
    options: [{ optionId: 'allow_always', name: 'Always', kind: 'allow_always' as const }],
    _meta: {
      is_mcp_tool_approval: true,
      jetbrains: { air: { permission: { description: 'May I look at the weather?' } } },
    },
  };
  const payloadOf = async (version: string) => {
    const name = '@agentclientprotocol/codex-acp';
    const dialect = openDialect({ id: 'codex', displayName: 'Codex', package: name, version });
    dialect.greeted!({ protocolVersion: 1, _meta: { 'qiv/permissionPersistence': {} } });
    const turn = { cwd: '/', signal: new AbortController().signal };
    return providerPermissionPayload(request, await dialect.permission!(request, turn));
  };
  const payload = await payloadOf('2.13.0');
  // Searching the whole serialized payload also finds a secret that ended up in an unexpected
  // place.
  expect(JSON.stringify(payload)).not.toContain('secret');
  expect(payload).toMatchObject({
    explanation: 'May I look at the weather?',
    toolCall: { rawInput: { headers: [{ name: 'Api-Key', value: '[redacted]' }] } },
    providerPermission: {
      readback: 'config-layers',
      options: [{ optionId: 'allow_always', requestedScope: 'persistent' }],
    },
  });
  expect(await payloadOf('1.7.0')).toMatchObject({
    providerPermission: { options: [{ requestedScope: 'unspecified' }] },
  });
});
