import type { InitializeResponse, RequestPermissionRequest } from '@agentclientprotocol/sdk';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import type { Dialect, FailureAction, PermissionTerms, Stop, UsageLimit } from './dialect.ts';
import { usageLimitIn } from './usage-limit.ts';

const permissionPersistence = 'qiv/permissionPersistence';

export const openCodexDialect = (adapter: AcpAdapter): Dialect => new CodexDialect(adapter);

class CodexDialect implements Dialect {
  readonly greeting = { [permissionPersistence]: { version: 1 } };
  /** The adapter tells why Codex asks, and why it gave up, only to those who say that they know its own words. */
  readonly capabilities = { jetbrains: { air: { version: 1, capabilities: ['sessionFailure'] } } };
  readonly metadataKey = 'codex';
  readonly leavesCommands = true;
  /** The adapter calls every folder trusted, so that Codex can't be kept from them. */
  readonly projectSettings = { files: ['.codex'] };
  readonly #adapter: AcpAdapter;
  /** Whether the adapter tells what Codex has stored of a permission. */
  #tellsPersistence = false;

  constructor(adapter: AcpAdapter) {
    this.#adapter = adapter;
  }

  greeted({ agentCapabilities, _meta: meta }: InitializeResponse): void {
    const told = meta?.[permissionPersistence] ?? agentCapabilities?._meta?.[permissionPersistence];
    this.#tellsPersistence = isPlainRecord(told);
  }

  limitIn({ rateLimits, codex }: PlainRecord): UsageLimit | undefined {
    return usageLimitIn(rateLimits ?? codex);
  }

  stopIn(metadata: PlainRecord): Stop | undefined {
    const { sessionFailure: failure } = ownWordsIn(metadata);
    const { title, category, actions, severity } = isPlainRecord(failure) ? failure : {};
    if (typeof title !== 'string' || severity !== 'error') return undefined; // warnings tell of what it tried again
    return {
      title,
      category: categories.find((known) => known === category) ?? 'service',
      actions: knownActions.filter((action) => Array.isArray(actions) && actions.includes(action)),
    };
  }

  async permission({ toolCall, _meta }: RequestPermissionRequest): Promise<PermissionTerms> {
    const { permission } = ownWordsIn(_meta);
    const reason = isPlainRecord(permission) ? permission.description : undefined;
    const explanation = typeof reason === 'string' ? reason : undefined;
    const { package: name, version } = this.#adapter;
    const isToolOfServer =
      name === '@agentclientprotocol/codex-acp' &&
      version === '2.13.0' && // other versions may name their options otherwise
      _meta?.['is_mcp_tool_approval'] === true;
    if (!isToolOfServer) return { explanation };
    return {
      explanation,
      ...(this.#tellsPersistence && { readback: readbackOf(toolCall._meta) }),
      scopeOf: ({ optionId }) =>
        optionId === 'allow_session'
          ? 'session'
          : optionId === 'allow_always'
            ? 'persistent'
            : undefined,
    };
  }
}

const categories = ['limit', 'access', 'request'] as const;
const knownActions: readonly FailureAction[] = ['retry', 'login', 'new_session'];

/** What the adapter tells beyond the protocol. */
function ownWordsIn(metadata: unknown): PlainRecord {
  const maker = isPlainRecord(metadata) ? metadata.jetbrains : undefined;
  const words = isPlainRecord(maker) ? maker.air : undefined;
  return isPlainRecord(words) ? words : {};
}

/** Codex keeps nothing for servers that aren't in its own settings. */
function readbackOf(metadata: RequestPermissionRequest['toolCall']['_meta']) {
  const reason = 'unconfigured-mcp-server';
  const told = metadata?.[permissionPersistence];
  const isUnsupported =
    isPlainRecord(told) &&
    told.version === 1 &&
    told.support === 'unsupported' &&
    told.reason === reason;
  return isUnsupported
    ? { readback: 'unsupported', unsupportedReason: reason }
    : { readback: 'config-layers' };
}
