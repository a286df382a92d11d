/*
 * Answers the agent protocol for a project without an agent, so that a page can still use
 * parameters, install packages and, if there are any, revisions. Calls and subscriptions are
 * routed by name to the given services, and other names fail with a coded error.
 */
import { agentWireVersion } from '@zorlen/agent-host/contract';
import type { InstallRequest } from '@zorlen/chat/contract';
import { CodedError } from '@zorlen/core';
import { createChannelServer, type ChannelPort, type ChannelServer } from '@zorlen/rpc';
import { agentProtocol, agentSessionKey, type ParameterCall } from '../agent-channel.ts';
import type { AgentChannel } from '../parts.ts';

/** Serves the channel of a project host that has no agent. */
export function serveParameters(
  port: ChannelPort,
  {
    build,
    session,
    revisions,
    installPackages,
  }: Pick<AgentChannel, 'build' | 'session' | 'revisions' | 'installPackages'>,
): ChannelServer {
  return createChannelServer({
    port,
    sessionKey: agentSessionKey,
    hello: { wire: agentWireVersion, build },
    protocolSchemas: agentProtocol,
    impl: {
      call(_, name, args, signal) {
        if (name === 'installPackages') return installPackages(args as InstallRequest, signal);
        // Without `revisions` this name falls through to the check below and is refused like an
        // unknown one. The `revisions` subscription in `listen` works the same way.
        if (name === 'revision' && revisions) {
          return revisions.request((args as { readonly request: unknown }).request);
        }
        if (name !== 'request') throw notServed(name);
        return session.request(args as ParameterCall);
      },
      listen(_, name, _args, signal) {
        if (name === 'revisions' && revisions) return revisions.events(signal);
        if (name !== 'events') throw notServed(name);
        return session.events();
      },
    },
  });
}

function notServed(name: string): CodedError {
  return new CodedError('AGENT_UNAVAILABLE', `This project has no agent to serve "${name}".`);
}
