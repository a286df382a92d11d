import { agentWireVersion, type chatCalls, type chatListens } from '@zorlen/agent-host/contract';
import { CodedError, getOwn, resolvePointer } from '@zorlen/core';
import type { RevisionRequest } from '@zorlen/revisions/channel';
import { createChannelServer, type ChannelPort, type ChannelServer } from '@zorlen/rpc';
import type { z } from 'zod';
import { agentProtocol, agentSessionKey } from '../agent-channel.ts';
import type { RevisionsHost } from '../parts.ts';
import type { ParameterSession } from './parameter-session.ts';
import { isBambuStudioInstalled } from './bambu-studio.ts';

type Calls = typeof agentProtocol.calls;
type Listens = typeof agentProtocol.listens;
type Sent<Entry> = Entry extends { readonly args: infer Args extends z.ZodType }
  ? z.output<Args>
  : undefined;

/** How a project host answers pages: one entry for each call of the protocol. */
type PageAnswers = {
  readonly [Name in keyof Calls]: (input: Sent<Calls[Name]>, signal: AbortSignal) => unknown;
};
/** What pages can listen to: one entry for each stream of the protocol. */
type PageFeeds = {
  readonly [Name in keyof Listens]: (
    input: Sent<Listens[Name]>,
    signal: AbortSignal,
  ) => AsyncIterable<unknown>;
};

/** What the agent of a project adds to the two tables. */
export interface ChatAnswers {
  readonly answers: Pick<PageAnswers, keyof typeof chatCalls>;
  readonly feeds: Pick<PageFeeds, keyof typeof chatListens>;
}

interface ServedProject {
  /** What the host tells pages of itself. */
  readonly build: string;
  readonly parameters: Pick<ParameterSession, 'request' | 'events'>;
  /** Settles once the values that the person has entered are written, or can't be for now. */
  readonly parametersSaved: (signal: AbortSignal) => Promise<void>;
  readonly installPackages: PageAnswers['installPackages'];
  readonly allowCode: PageAnswers['allowCode'];
  readonly revisions?: Pick<RevisionsHost, 'request' | 'events'> | undefined;
  readonly chats?: ChatAnswers | undefined;
}

/** Requests that put other files in place of the person's. What was entered before belongs to those that they leave. */
const leaving: ReadonlySet<unknown> = new Set<RevisionRequest['type']>([
  'restore',
  'undoRestore',
  'undo',
  'undoMerge',
  'switch',
]);

/** Serves all that a page asks of a project: its saved parameters, its packages, its history and its chats. */
export function serveAgentChannel(port: ChannelPort, project: ServedProject): ChannelServer {
  const { build, parameters, installPackages, allowCode, revisions, chats } = project;
  const ownAnswers: Omit<PageAnswers, keyof typeof chatCalls> = {
    request: (call) => parameters.request(call),
    installPackages,
    allowCode,
    hasBambuStudio: isBambuStudioInstalled,
    async describePrintPresets(request) {
      const { describeInstalledPresets } = await import('@zorlen/bambu-studio-plugin');
      return describeInstalledPresets(request);
    },
    async revision({ request }, signal) {
      if (!revisions) {
        const message = 'This agent host does not serve revisions.';
        throw new CodedError('REVISIONS_UNAVAILABLE', message);
      }
      if (leaving.has(resolvePointer(request, '/type'))) await project.parametersSaved(signal);
      return revisions.request(request);
    },
  };
  const ownFeeds: Omit<PageFeeds, keyof typeof chatListens> = {
    events: () => parameters.events(),
    revisions: (_, signal) => revisions?.events(signal) ?? nothing(),
  };
  const answers = { ...ownAnswers, ...chats?.answers };
  const feeds = { ...ownFeeds, ...chats?.feeds };
  return createChannelServer({
    port,
    sessionKey: agentSessionKey,
    hello: { wire: agentWireVersion, build },
    protocolSchemas: agentProtocol,
    impl: {
      call: (_, name, args, signal) => entryOf(answers, name)(args as never, signal),
      listen: (_, name, args, signal) => entryOf(feeds, name)(args as never, signal),
    },
  });
}

/** Without an agent, the entries about chats are missing. */
function entryOf<Entry>(table: Readonly<Record<string, Entry>>, name: string): Entry {
  const entry = getOwn(table, name);
  if (entry) return entry;
  throw new CodedError('AGENT_UNAVAILABLE', `No agent of this project serves "${name}".`);
}

async function* nothing(): AsyncGenerator<never, void> {
  // A project without a history has no news of it.
}
