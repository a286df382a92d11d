/*
 * Builds one JSON object from a request and the dialect's terms: chosen fields of the tool call,
 * the options, and how far each option is meant to reach. The finished object is checked to be
 * plain JSON and then walked recursively, which masks values under credential names and drops
 * _meta. Redaction goes by the names of members and doesn't look into strings.
 */
import type { PermissionOption, RequestPermissionRequest } from '@agentclientprotocol/sdk';
import { isJsonValue, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { PermissionTerms } from '../dialects/dialect.ts';

/** What a person sees of an agent's request for permission, without anything secret in it. */
export function providerPermissionPayload(
  { toolCall, options }: RequestPermissionRequest,
  terms: PermissionTerms = {},
): JsonObject {
  const scopeOf = (option: PermissionOption): string => {
    const { kind } = option;
    if (kind === 'allow_once' || kind === 'reject_once') return 'once';
    // Only allow_always asks the terms for a scope. A reject_always, or a grant of which the terms
    // say nothing, ends as unspecified.
    return (kind === 'allow_always' && terms.scopeOf?.(option)) || 'unspecified';
  };
  // Fields are picked by name, so one that isn't listed here never reaches the payload.
  const copied = ['toolCallId', 'title', 'kind', 'status', 'rawInput', 'content', 'locations'];
  const { explanation } = terms;
  const payload = {
    ...(explanation !== undefined && { explanation }),
    toolCall: Object.fromEntries(
      copied.flatMap((name) => {
        const value = toolCall[name as keyof typeof toolCall];
        return value === undefined || value === null ? [] : [[name, value]];
      }),
    ),
    options: options.map((option) => ({
      optionId: option.optionId,
      name: terms.nameOf?.(option) ?? option.name,
      kind: option.kind,
    })),
    providerPermission: {
      owner: 'provider',
      persistence: 'unverified',
      ...terms.readback,
      options: options.map((option) => ({
        optionId: option.optionId,
        requestedScope: scopeOf(option),
      })),
    },
  };
  // This has to come before redaction, which descends only into arrays and plain records and would
  // return any other object unchanged.
  if (!isJsonValue(payload)) throw new TypeError('A request for permission must be plain JSON.');
  return redactPermissionMetadata(payload) as JsonObject;
}

/**
 * Spelled as isCredentialKey compares them, in lower case without hyphens or underscores; an entry
 * written otherwise would never match.
 */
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
  // In a header such as { name: 'Api-Key', value: … } the key "value" gives nothing away, so the
  // name beside it decides.
  const isSecretPair = typeof value.name === 'string' && isCredentialKey(value.name);
  const entries = Object.entries(value as JsonObject).flatMap(([key, member]) => {
    if (key === '_meta') return [];
    const isSecret = isCredentialKey(key) || (isSecretPair && key === 'value');
    return [[key, isSecret ? redacted : redactPermissionMetadata(member)] as const];
  });
  return Object.fromEntries(entries);
}

function isCredentialKey(key: string): boolean {
  // Both "X-Api-Key" and "x_api_key" become "xapikey". The whole name must match: "tokenCount"
  // becomes "tokencount" and stays visible.
  return credentialKeys.has(key.replaceAll(/[_-]/g, '').toLowerCase());
}
