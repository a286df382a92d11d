/*
 * Chooses the function that opens a dialect by the adapter's id, and calls it with that adapter.
 */
import type { AcpAdapter } from '../agents/adapters.ts';
import { openClaudeDialect } from './claude.ts';
import { openCodexDialect } from './codex.ts';
import type { Dialect } from './dialect.ts';
import { openGrokDialect } from './grok/dialect.ts';

const dialects: ReadonlyMap<string, (adapter: AcpAdapter) => Dialect> = new Map([
  ['codex', openCodexDialect],
  ['grok', openGrokDialect],
  ['claude', openClaudeDialect],
]);

/** Returns how the agent speaks, for one session with it. */
export function openDialect(adapter: AcpAdapter): Dialect {
  // An id without an entry gives an empty dialect, not an error.
  return dialects.get(adapter.id)?.(adapter) ?? {};
}
