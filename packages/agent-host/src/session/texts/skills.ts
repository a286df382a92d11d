// Tells the model which skills there are, and after a summary what those say that it had read.

import type { SkillMetadata } from '@zorlen/chat/contract';
import type { UserMessage } from '../../contract/messages.ts';
import type { RecentSkill } from '../recent-skills.ts';
import type { ContextMessages } from '../turn-context.ts';
import { reminderText } from './reminder.ts';

/**
 * How long the texts of skills may be together. They stand in the row of each turn, and are sent with each call after a
 * summary.
 */
const MAX_RECENT_CHARACTERS = 30_000;

export function skillMessages({
  turnId,
  offered,
  recent,
}: {
  readonly turnId: string;
  readonly offered: readonly SkillMetadata[];
  readonly recent: readonly RecentSkill[];
}): ContextMessages {
  const message = (name: string, text: string): UserMessage => ({
    id: `qiv:${name}:${turnId}`,
    role: 'user',
    content: reminderText(text),
    metadata: { qivInternal: { kind: 'turn-context' } },
  });
  const list = offered.length > 0 ? [message('skills', listOf(offered))] : [];
  let characters = 0;
  const texts = recent.filter(({ content }) => {
    characters += content?.length ?? 0;
    return content !== undefined && characters <= MAX_RECENT_CHARACTERS;
  });
  const read = texts.length > 0 ? [message('recent-skills', textsOf(texts))] : [];
  return { initialMessages: list, postCompactionMessages: [...list, ...read] };
}

function listOf(skills: readonly SkillMetadata[]): string {
  const lines = skills.map(({ name, description, whenToUse }) => {
    return `- ${[`${name}: ${description}`, whenToUse].filter(Boolean).join(' ')}`;
  });
  return [
    'Skills tell how a kind of work is done here. Read the one that fits with use_skill before you begin, unless you have read it in this chat:',
    ...lines,
  ].join('\n');
}

function textsOf(skills: readonly RecentSkill[]): string {
  const texts = skills.map(({ skillName, content }) => `# Skill ${skillName}\n\n${content}`);
  return ['You have read these skills in this chat. They still hold:', ...texts].join('\n\n');
}
