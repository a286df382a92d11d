/*
 * Decides whether one chat may travel, then moves its ref to or from the connected remote. Both
 * directions go through `backup`, which yields a remote only if chats can be shared there.
 * Publishing records the local files first, pushes against the last known remote head, and after a
 * lost lease pulls and merges before it tries again.
 */
import type { RevisionPort, RevisionRemote } from '../contract/port.ts';
import { remoteTrackingRef } from '../git/transport-values.ts';
import { pushesBySelf } from '../workflows/remote.ts';
import { chatRefs, type Chats } from './chats.ts';
import type { Transfers } from './transfers.ts';

export interface ChatSharingOptions {
  readonly port: Pick<
    RevisionPort,
    'fetch' | 'listRemoteRefs' | 'listRemotes' | 'push' | 'readRef'
  >;
  readonly chats: Chats;
  readonly transfers: Transfers;
}

export type ChatSharing = ReturnType<typeof createChatSharing>;

/** How often a chat is pushed anew because another device wrote to it first. */
const longestTrial = 3;

/** Gives single chats to the other devices while an agent works, sooner than the project itself. */
export function createChatSharing({ port, chats, transfers }: ChatSharingOptions) {
  const backup = async (): Promise<RevisionRemote | undefined> => {
    const remote = (await port.listRemotes()).find(({ isConnected }) => isConnected);
    // Only the first connected remote counts: if it fails the check, no later one is tried.
    return remote && pushesBySelf(remote) && (await chats.areShared()) ? remote : undefined;
  };

  const pullFrom = async (remote: string, name: string): Promise<void> => {
    const signal = new AbortController().signal;
    await transfers.run(signal, async (signal) => {
      const advertised = await port.listRemoteRefs(remote, { signal });
      // A chat that the remote doesn't have yet is no error, and `pull` still answers true.
      if (!advertised.some((ref) => ref.name === name)) return;
      const { refs } = await port.fetch({ remote, refs: [name], signal });
      for (const ref of refs) await chats.take(ref);
    });
  };

  return {
    /** Fetches what other devices have said. False where chats don't travel. */
    async pull(chatId: string): Promise<boolean> {
      const remote = await backup();
      if (remote) await pullFrom(remote.name, `${chatRefs}/${chatId}`);
      return remote !== undefined;
    },

    /** Pushes the chat. False where chats don't travel. */
    async publish(chatId: string): Promise<boolean> {
      const remote = await backup();
      if (!remote) return false;
      const name = `${chatRefs}/${chatId}`;
      for (let attempt = 1; ; attempt += 1) {
        // Recorded anew on each attempt, so the head includes what the pull before it has merged.
        const head = await chats.record(chatId);
        const expected = await port.readRef(remoteTrackingRef(remote.name, name));
        // Without a head there is nothing to push, and a head equal to the tracking ref is there
        // already.
        if (head === undefined || head === expected) return true;
        const { signal } = new AbortController();
        const pushed = await transfers.run(signal, (signal) =>
          port.push({ remote: remote.name, refs: [{ name, expected }], signal }),
        );
        const [outcome] = pushed.refs;
        if (outcome?.status !== 'rejected') return true;
        // With three attempts, two lost leases are each followed by a pull, and the third throws.
        // Other rejections throw at once.
        if (outcome.reason !== 'leaseLost' || attempt === longestTrial) {
          throw new Error(outcome.reason);
        }
        await pullFrom(remote.name, name);
      }
    },
  };
}
