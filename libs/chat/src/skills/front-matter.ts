// A "SKILL.md" opens with a block between two lines "---" that names the skill. What follows is for the agent.

import { contentDigestOf, getOwn, setOwn } from '@zorlen/core';
import { parse } from 'yaml';
import type { SkillMetadata } from '../contract/skills.ts';

export const skillFileName = 'SKILL.md';

export type FrontMatter = Readonly<Record<string, string | boolean>>;

/** Reads the block as YAML, or line by line where somebody wrote none. Without a block there are no members. */
export function parseFrontmatterRecord(content: string): FrontMatter {
  const block = blockOf(content) ?? '';
  const lines = linesOf(block);
  try {
    // All values are texts: a version 1.10 is no number.
    const members: unknown = parse(block, {
      schema: 'failsafe',
      mapAsMap: true,
      uniqueKeys: false,
      logLevel: 'error',
    });
    return members instanceof Map ? flatten(members, lines) : lines;
  } catch {
    return lines;
  }
}

/** Members within others count where the block itself has none of their name. */
function flatten(members: ReadonlyMap<unknown, unknown>, lines: FrontMatter): FrontMatter {
  const record: Record<string, string | boolean> = {};
  for (const [key, value] of members) {
    if (value instanceof Map) {
      for (const [inner, text] of Object.entries(flatten(value, lines))) {
        if (!members.has(inner)) setOwn(record, inner, text);
      }
    }
    const text = typeof value === 'string' ? asBoolean(value) : getOwn(lines, String(key));
    if (text !== undefined) setOwn(record, String(key), text);
  }
  return record;
}

/** Reads flat lines of a key, a colon and a value. */
function linesOf(block: string): FrontMatter {
  const record: Record<string, string | boolean> = {};
  for (const line of block.split(/\r?\n/)) {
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
    // Models are told of each skill in one line.
    return typeof value === 'string'
      ? value.replaceAll(/\s+/g, ' ').trim() || undefined
      : undefined;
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
  return asBoolean(text.replace(/^["']/, '').replace(/["']$/, ''));
}

function asBoolean(text: string): string | boolean {
  if (text === 'true') return true;
  return text === 'false' ? false : text;
}
