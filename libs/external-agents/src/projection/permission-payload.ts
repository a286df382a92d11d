import type { RequestPermissionRequest } from '@agentclientprotocol/sdk';
import { isJsonValue, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';

export interface PermissionReadback {
  /** The Codex adapter tells what it has stored of a permission. */
  readonly negotiated?: boolean;
  /** Grok's own file of permissions can be read. */
  readonly localPrepared?: boolean;
}

export const permissionPersistence = 'qiv/permissionPersistence';

/** What a person sees of an agent's request for permission, without anything secret in it. */
export function providerPermissionPayload(
  request: RequestPermissionRequest,
  adapter: Pick<AcpAdapter, 'id' | 'package' | 'version'>,
  { negotiated = false, localPrepared = false }: PermissionReadback = {},
): JsonObject {
  const { toolCall, options } = request;
  const isCodexMcp =
    adapter.id === 'codex' &&
    adapter.package === '@agentclientprotocol/codex-acp' &&
    adapter.version === '1.7.0' &&
    request._meta?.['is_mcp_tool_approval'] === true;
  const isGrok = adapter.id === 'grok' && localPrepared;
  const told = toolCall._meta?.[permissionPersistence];
  const isUnsupported =
    isPlainRecord(told) &&
    told.version === 1 &&
    told.support === 'unsupported' &&
    told.reason === 'unconfigured-mcp-server';
  const readback =
    isCodexMcp && negotiated
      ? isUnsupported
        ? { readback: 'unsupported', unsupportedReason: 'unconfigured-mcp-server' }
        : { readback: 'config-layers' }
      : isGrok
        ? { readback: 'permission-file' }
        : {};
  const scopeOf = ({ kind, optionId }: (typeof options)[number]): string => {
    if (kind === 'allow_once' || kind === 'reject_once') return 'once';
    if (kind !== 'allow_always') return 'unspecified';
    if (isCodexMcp && optionId === 'allow_session') return 'session';
    const isPersistent =
      (isCodexMcp && optionId === 'allow_always') || (isGrok && optionId === 'always-allow');
    return isPersistent ? 'persistent' : 'unspecified';
  };
  const nameOf = ({ kind, optionId, name }: (typeof options)[number]): string =>
    isGrok && toolCall.kind === 'execute' && optionId === 'always-allow' && kind === 'allow_always'
      ? 'Allow this command in future'
      : name;
  const copied = ['toolCallId', 'title', 'kind', 'status', 'rawInput', 'content', 'locations'];
  const payload = {
    toolCall: Object.fromEntries(
      copied.flatMap((name) => {
        const value = toolCall[name as keyof typeof toolCall];
        return value === undefined || value === null ? [] : [[name, value]];
      }),
    ),
    options: options.map((option) => ({
      optionId: option.optionId,
      name: nameOf(option),
      kind: option.kind,
    })),
    providerPermission: {
      owner: 'provider',
      persistence: 'unverified',
      ...readback,
      options: options.map((option) => ({
        optionId: option.optionId,
        requestedScope: scopeOf(option),
      })),
    },
  };
  if (!isJsonValue(payload)) throw new TypeError('A request for permission must be plain JSON.');
  return redactPermissionMetadata(payload) as JsonObject;
}

const credentialKeys: ReadonlySet<string> = new Set([
  'accesskey',
  'accesstoken',
  'apikey',
  'apitoken',
  'authorization',
  'authtoken',
  'bearertoken',
  'clientsecret',
  'cookie',
  'credential',
  'credentials',
  'idtoken',
  'passphrase',
  'password',
  'privatekey',
  'proxyauthorization',
  'refreshtoken',
  'secret',
  'secretkey',
  'setcookie',
  'token',
  'xapikey',
]);

const redacted = '[redacted]';

export function redactPermissionMetadata(value: JsonValue): JsonValue {
  if (Array.isArray(value)) return value.map(redactPermissionMetadata);
  if (!isPlainRecord(value)) return value;
  const isSecretPair = typeof value.name === 'string' && isCredentialKey(value.name);
  const entries = Object.entries(value as JsonObject).flatMap(([key, member]) => {
    if (key === '_meta') return [];
    const isSecret = isCredentialKey(key) || (isSecretPair && key === 'value');
    return [[key, isSecret ? redacted : redactPermissionMetadata(member)] as const];
  });
  return Object.fromEntries(entries);
}

function isCredentialKey(key: string): boolean {
  return credentialKeys.has(key.replaceAll(/[_-]/g, '').toLowerCase());
}
