import { CodedError } from '@zorlen/core';
import {
  createChannelServer,
  type ChannelPort,
  type ChannelServer,
  type ProtocolSchemas,
} from '@zorlen/rpc';
import { agentWireVersion, type CatchUpRequest } from '../contract/channel.ts';
import type { ChatCommand, CommandAnswer } from '../contract/commands.ts';
import type { ChatReadRequest } from '../contract/reads.ts';
import type { AgentLauncher } from './launcher.ts';

export interface AgentChannelOptions {
  /** Names the build of the application in the hello, with the version of the wire. */
  readonly build: string;
  readonly sessionKey: string;
  readonly protocolSchemas: ProtocolSchemas;
  /** Serves "request" and "events": the saved parameters of the project. */
  readonly session: { request(args: never): unknown; events(): AsyncIterable<unknown> };
  /** Runs commands in place of the launcher. */
  readonly execute?: (command: ChatCommand) => Promise<CommandAnswer>;
  readonly revisions?: ProjectRevisions | undefined;
  /** Serves "installPackages". */
  readonly installPackages?: (request: never, signal: AbortSignal) => Promise<unknown>;
  readonly keepaliveInterval?: number;
}

/** The history of the project, as pages ask for it. */
export interface ProjectRevisions {
  request(request: unknown): Promise<unknown>;
  events(signal: AbortSignal): AsyncIterable<unknown>;
}

/** Connects one page with the agent of a project. */
export function serveAgentChannel(
  port: ChannelPort,
  launcher: AgentLauncher,
  options: AgentChannelOptions,
): ChannelServer {
  const { build, session, revisions, execute = (command) => launcher.execute(command) } = options;
  return createChannelServer({
    port,
    sessionKey: options.sessionKey,
    hello: { wire: agentWireVersion, build },
    protocolSchemas: options.protocolSchemas,
    keepaliveInterval: options.keepaliveInterval,
    impl: {
      call(_, name, args, signal) {
        if (name === 'request') return session.request(args as never);
        if (name === 'installPackages') return options.installPackages?.(args as never, signal);
        if (name === 'read') return launcher.read(args as ChatReadRequest, signal);
        if (name === 'revision') {
          if (revisions) return revisions.request((args as { readonly request: unknown }).request);
          throw new CodedError(
            'REVISIONS_UNAVAILABLE',
            'This agent host does not serve revisions.',
          );
        }
        const { commandId, payload } = args as Omit<ChatCommand, 'type'>;
        return execute({ type: name, commandId, payload });
      },
      listen(_, name, args, signal) {
        if (name === 'events') return session.events();
        if (name === 'catchUp') return launcher.catchUp(args as CatchUpRequest, signal);
        if (name === 'liveEvents') {
          return launcher.liveEvents((args as { readonly chatId: string }).chatId, signal);
        }
        return revisions?.events(signal) ?? nothing();
      },
    },
  });
}

async function* nothing(): AsyncGenerator<never, void> {
  // A page that listens for revisions hears of none.
}
