import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { CallUpdate, Dialect, ServedCall, UsageLimit } from './dialect.ts';
import { servedName } from './served-name.ts';
import { usageLimitIn } from './usage-limit.ts';

export const openClaudeDialect = (): Dialect => claudeDialect;

const claudeDialect: Dialect = {
  metadataKey: 'claudeCode',

  servedCall({ rawInput, _meta }: CallUpdate, serverName: string): ServedCall | undefined {
    const told = _meta?.['claudeCode'];
    const name = isPlainRecord(told) ? told.toolName : undefined;
    if (name === undefined) return undefined;
    const toolName = servedName(`mcp__${serverName}__`, name);
    return { toolName, arguments: rawInput, isEarly: true };
  },

  limitIn: (metadata: PlainRecord): UsageLimit | undefined =>
    usageLimitIn(metadata['_claude/rateLimit']),
};
