import type { InitializeResponse, RequestPermissionRequest } from '@agentclientprotocol/sdk';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import type { Dialect, PermissionTerms, UsageLimit } from './dialect.ts';
import { usageLimitIn } from './usage-limit.ts';

const permissionPersistence = 'qiv/permissionPersistence';

export const openCodexDialect = (adapter: AcpAdapter): Dialect => new CodexDialect(adapter);

class CodexDialect implements Dialect {
  readonly greeting = { [permissionPersistence]: { version: 1 } };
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

  async permission({ toolCall, _meta }: RequestPermissionRequest): Promise<PermissionTerms> {
    const { package: name, version } = this.#adapter;
    const isToolOfServer =
      name === '@agentclientprotocol/codex-acp' &&
      version === '1.7.0' && // other versions may name their options otherwise
      _meta?.['is_mcp_tool_approval'] === true;
    if (!isToolOfServer) return {};
    return {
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
