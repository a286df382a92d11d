import type { CatchUpRequest } from '../contract/channel.ts';
import type { ChatCommand, CommandAnswer } from '../contract/commands.ts';
import type { ChatReadRequest } from '../contract/reads.ts';
import type { AgentLauncher } from './launcher.ts';

/**
 * How pages are answered that ask about chats: an entry for each of `chatCalls` and `chatListens`. Commands go to
 * `execute`, where a project host notes them before its launcher gets them.
 */
export function chatAnswers(
  launcher: Pick<AgentLauncher, 'read' | 'catchUp' | 'liveEvents' | 'prepareAgent'>,
  execute: (command: ChatCommand) => Promise<CommandAnswer>,
) {
  const command =
    (type: string) =>
    ({ commandId, payload }: Omit<ChatCommand, 'type'>) =>
      execute({ type, commandId, payload });
  return {
    answers: {
      attach: command('attach'),
      start: command('start'),
      resume: command('resume'),
      cancel: command('cancel'),
      steer: command('steer'),
      interrupt: command('interrupt'),
      'resolve-interrupt': command('resolve-interrupt'),
      read: (request: ChatReadRequest, signal: AbortSignal) => launcher.read(request, signal),
      prepareAgent: () => launcher.prepareAgent(),
    },
    feeds: {
      catchUp: (request: CatchUpRequest, signal: AbortSignal) => launcher.catchUp(request, signal),
      liveEvents: ({ chatId }: { readonly chatId: string }, signal: AbortSignal) =>
        launcher.liveEvents(chatId, signal),
    },
  };
}
