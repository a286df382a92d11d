// A "SKILL.md" opens with a block between two lines "---" that names the skill. What follows is for the agent.

import { contentDigestOf, getOwn, setOwn } from '@zorlen/core';
import type { SkillMetadata } from '../contract/skills.ts';

export const skillFileName = 'SKILL.md';

export type FrontMatter = Readonly<Record<string, string | boolean>>;

/** Reads flat lines of a key, a colon and a value. Without a block there are none. */
export function parseFrontmatterRecord(content: string): FrontMatter {
  const record: Record<string, string | boolean> = {};
  for (const line of blockOf(content)?.split(/\r?\n/) ?? []) {
    const colon = line.indexOf(':');
    const key = line.slice(0, Math.max(colon, 0)).trim();
    if (key) setOwn(record, key, valueOf(line.slice(colon + 1).trim()));
  }
  return record;
}

export interface SkillPlace {
  readonly source?: string;
  readonly resourceUri?: string;
  readonly path?: string;
  readonly skillPath?: string;
}

/** The application gives these names, and a file that claims one is not believed. */
const reservedSources: ReadonlySet<unknown> = new Set(['system', 'qiv-store', 'legacy']);

/** Reads what a skill says of itself. Nothing when the text doesn't say what it is for. */
export function parseSkillFrontmatter(
  content: string,
  filePath: string,
  options: SkillPlace = {},
): SkillMetadata | undefined {
  const record = parseFrontmatterRecord(content);
  const textOf = (key: string): string | undefined => {
    const value = getOwn(record, key);
    return typeof value === 'string' && value !== '' ? value : undefined;
  };
  const name = textOf('name');
  const description = textOf('description');
  if (name === undefined || description === undefined) return undefined;
  const ending = `/${skillFileName}`;
  const skillPath = options.skillPath ?? (filePath.endsWith(ending) ? filePath : undefined);
  const path = options.path ?? (skillPath && filePath.slice(0, -ending.length));
  const own = textOf('source');
  const source = own !== undefined && !reservedSources.has(own) ? own : options.source;
  const version = textOf('version');
  const whenToUse = textOf('when_to_use') ?? textOf('whenToUse');
  return {
    name,
    description,
    resourceUri: options.resourceUri ?? `file:${filePath}`,
    ...(path !== undefined && { path }),
    ...(skillPath !== undefined && { skillPath }),
    ...(source !== undefined && { source }),
    ...(version !== undefined && { version }),
    ...(whenToUse !== undefined && { whenToUse }),
    fingerprint: skillFingerprint(content),
    enabled: getOwn(record, 'enabled') !== false,
  };
}

export function skillFingerprint(content: string): string {
  return contentDigestOf(new TextEncoder().encode(content));
}

function blockOf(content: string): string | undefined {
  return /^---[ \t]*\r?\n([^]*?)(?:^|\r?\n)---[ \t]*(?:\r?\n|$)/.exec(content)?.[1];
}

function valueOf(text: string): string | boolean {
  const unquoted = text.replace(/^["']/, '').replace(/["']$/, '');
  if (unquoted === 'true') return true;
  return unquoted === 'false' ? false : unquoted;
}
