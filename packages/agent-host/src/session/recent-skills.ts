import { toolNames, type SkillMetadata } from '@zorlen/chat/contract';
import { isPlainRecord, type JsonValue } from '@zorlen/core';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';

/** A skill as the model has read it. */
export interface RecentSkill {
  readonly skillName: string;
  readonly resourceUri: string;
  readonly skillPath?: string;
  readonly source?: string;
  readonly fingerprint?: string;
  readonly content?: string;
}

const MAX_RECENT_SKILLS = 8; // they are all sent again after a summary

/** The skills that the agent has read in a chat, the latest first. */
export function foldRecentSkills(rows: readonly (ChatLogRow | OpaqueRow)[]): RecentSkill[] {
  const skills = new Map<string, RecentSkill>();
  for (const row of rows as readonly ChatLogRow[]) {
    if (row.type !== 'message.appended' || row.message.role !== 'tool-output') continue;
    const { toolName, isError, content } = row.message;
    const skill = toolName === toolNames.useSkill && !isError && recentSkillIn(content);
    if (!skill) continue;
    skills.delete(skill.skillName); // what was read again counts as read last
    skills.set(skill.skillName, skill);
  }
  return [...skills.values()].toReversed().slice(0, MAX_RECENT_SKILLS);
}

/** What the tool has answered that reads skills. */
export function recentSkillIn(content: JsonValue): RecentSkill | undefined {
  if (!isPlainRecord(content)) return undefined;
  const { skillName, resourceUri } = content;
  if (typeof skillName !== 'string' || typeof resourceUri !== 'string') return undefined;
  const texts = optionalTexts.filter((field) => typeof content[field] === 'string');
  const others = Object.fromEntries(texts.map((field) => [field, content[field]]));
  return { skillName, resourceUri, ...others };
}

const optionalTexts = ['skillPath', 'source', 'fingerprint', 'content'] as const;

export interface RecentSkillStore {
  load(chatId: string): Promise<readonly RecentSkill[]>;
  remove?(chatId: string, skillName: string): Promise<void>;
}

/** Returns the skills that are still as the model has read them. */
export async function resolveRecentSkills({
  store,
  chatId,
  currentSkills,
}: {
  readonly store: RecentSkillStore | undefined;
  readonly chatId: string;
  readonly currentSkills: readonly Pick<SkillMetadata, 'name' | 'fingerprint'>[];
}): Promise<readonly RecentSkill[]> {
  if (!store) return [];
  const recent = await store.load(chatId);
  if (currentSkills.length === 0) return recent;
  const fingerprints = new Map(currentSkills.map(({ name, fingerprint }) => [name, fingerprint]));
  const applies = ({ skillName, fingerprint }: RecentSkill): boolean => {
    const current = fingerprints.get(skillName);
    return current !== undefined && current === fingerprint;
  };
  const stale = recent.filter((skill) => !applies(skill));
  await Promise.all(stale.map(({ skillName }) => store.remove?.(chatId, skillName)));
  return recent.filter(applies);
}
