import type { InstallIssue } from '../contract/index.ts';

const MOST_ISSUES = 25;

/** What is told of the problems: each once, and the first of very many. */
export function toIssues(issues: readonly InstallIssue[]): InstallIssue[] {
  const different = new Map<string, InstallIssue>();
  for (const { code, message, name } of issues) {
    const key = JSON.stringify([code, name ?? message]);
    if (!different.has(key)) {
      different.set(key, { code, message, ...(name !== undefined && { name }) });
    }
  }
  return [...different.values()].slice(0, MOST_ISSUES);
}
