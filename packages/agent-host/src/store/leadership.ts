import type { ChatCommand, CommandAnswer } from '../contract/commands.ts';
import { EventLogError } from '../log/event-log-error.ts';

/** Decides which host runs the commands of a chat. */
export interface LeadershipPort {
  /** `runHere` gets the ordinal of the leadership when this host has just taken it. */
  execute(
    chatId: string,
    command: ChatCommand,
    runHere: (epoch?: number) => Promise<CommandAnswer>,
  ): Promise<CommandAnswer>;
  role(chatId: string): { readonly role: 'leader' | 'reader' };
  /** Makes this host settle what a chat left open. Fails when it can't lead the chat. */
  reconcile(chatId: string, options: { readonly wait: boolean }): Promise<void>;
  /** The chat has a durable row more. */
  appended(chatId: string, endCursor: number): void;
  /** Another writer has the chat now. */
  fenced(chatId: string): void;
  close(): Promise<void>;
}

export type ChatView =
  /** `epoch` is the ordinal under which this host would lead. */
  | { readonly kind: 'read'; readonly epoch: number }
  | { readonly kind: 'refused'; readonly code: 'WRITER_LOCKED' };

export interface LeadershipOptions {
  /** Opens the chat's writer to look at the chat. */
  readonly openView: (chatId: string) => Promise<ChatView>;
  /** Has the host open the chat under the ordinal, which settles what it left open. */
  readonly claim: (chatId: string, epoch?: number) => Promise<void>;
}

export type CreateLeadership = (options: LeadershipOptions) => LeadershipPort;

/** Whoever gets a chat's writer lock leads it, until another writer is met or the project closes. */
export const createNodeLeadership: CreateLeadership = ({ openView, claim }) => {
  const led = new Set<string>();

  /** The ordinal when the lead was taken just now. */
  const lead = async (chatId: string): Promise<{ readonly epoch?: number } | undefined> => {
    if (led.has(chatId)) return {};
    const view = await openView(chatId);
    if (view.kind === 'refused') return undefined;
    if (led.has(chatId)) return {}; // another command took it meanwhile
    led.add(chatId);
    return { epoch: view.epoch };
  };

  return {
    async execute(chatId, command, runHere) {
      const taken = await lead(chatId);
      return taken ? runHere(taken.epoch) : lockedElsewhere(command);
    },
    role: (chatId) => ({ role: led.has(chatId) ? 'leader' : 'reader' }),
    async reconcile(chatId, { wait }) {
      const taken = await lead(chatId);
      if (!taken) throw new EventLogError('WRITER_LOCKED', workedOnElsewhere);
      const settled = claim(chatId, taken.epoch);
      if (wait) await settled;
      else settled.catch(() => undefined); // whoever opens the chat next meets the same failure
    },
    appended: () => undefined, // there are no other hosts to tell
    fenced: (chatId) => void led.delete(chatId),
    async close() {
      led.clear();
    },
  };
};

const workedOnElsewhere = 'Another program works on this chat.';

function lockedElsewhere({ commandId }: ChatCommand): CommandAnswer {
  return {
    commandId,
    generation: 0,
    status: 'refused',
    effect: 'not-applied',
    code: 'WRITER_LOCKED',
    message: `${workedOnElsewhere} Close the project there, then send the command again.`,
  };
}
