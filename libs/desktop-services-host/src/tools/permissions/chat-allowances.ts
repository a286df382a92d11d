import type { ApprovalAnswer } from '@zorlen/chat/contract';
import { liesWithin } from '@zorlen/filesystem/location';
import { birthOf } from './folder-identity.ts';

/** The folders and hosts that a command wants besides the project. */
export interface WantedAccess {
  readonly read: readonly string[];
  readonly write: readonly string[];
  readonly domains: readonly string[];
}

interface ChatPlace {
  readonly projectRoot: string;
  readonly chatId: string;
}

export interface ChatAllowances {
  /** Takes note of an answer that allows something to all commands of a chat. */
  note(projectRoot: string, answer: ApprovalAnswer): Promise<void>;
  /** Whether one answer has allowed all of it. */
  cover(chat: ChatPlace, wanted: WantedAccess): boolean;
}

/**
 * Remembers what commands of each chat need not ask for again, for as long as this process lives. Answers don't add up:
 * who has allowed letters to one command and a host to another has not agreed to send the letters there.
 */
export function createChatAllowances(): ChatAllowances {
  const allowed = new Map<string, WantedAccess[]>();
  /** A copied project has the same chats, and another one may have taken the place of the first. */
  const keyOf = ({ projectRoot, chatId }: ChatPlace) =>
    `${chatId} ${birthOf(projectRoot)} ${projectRoot}`;
  return {
    async note(projectRoot, { chatId, toolName, payload, resolution: { outcome, optionId } }) {
      const { allowInChatOption, toolNames } = await import('@zorlen/chat/contract'); // whoever asks has loaded it
      const isForChat = outcome === 'approved' && optionId === allowInChatOption;
      if (toolName !== toolNames.shell || !isForChat) return;
      const { access } = payload as { readonly access: WantedAccess }; // as this computer has asked for it
      allowed.getOrInsertComputed(keyOf({ projectRoot, chatId }), () => []).push(access);
    },
    cover: (chat, wanted) => (allowed.get(keyOf(chat)) ?? []).some((one) => covers(one, wanted)),
  };
}

function covers({ read, write, domains }: WantedAccess, wanted: WantedAccess): boolean {
  const isIn = (folders: readonly string[]) => (path: string) =>
    folders.some((folder) => liesWithin(path, folder));
  const isReached = (name: string) =>
    domains.some((one) => one === name || (one.startsWith('*.') && name.endsWith(one.slice(1))));
  return (
    wanted.read.every(isIn([...read, ...write])) &&
    wanted.write.every(isIn(write)) &&
    wanted.domains.every(isReached)
  );
}
