import { agentWireVersion } from '@zorlen/agent-host/contract';
import { CodedError } from '@zorlen/core';
import { createChannelServer, type ChannelPort, type ChannelServer } from '@zorlen/rpc';
import { agentProtocol, agentSessionKey, type ParameterCall } from '../agent-channel.ts';
import type { ParameterSession } from './parameter-session.ts';

/** Serves the channel of a project host that has no agent. */
export function serveParameters(
  port: ChannelPort,
  { build, session }: { readonly build: string; readonly session: ParameterSession },
): ChannelServer {
  return createChannelServer({
    port,
    sessionKey: agentSessionKey,
    hello: { wire: agentWireVersion, build },
    protocolSchemas: agentProtocol,
    impl: {
      call(_, name, args) {
        if (name !== 'request') throw notServed(name);
        session.request(args as ParameterCall);
      },
      listen(_, name) {
        if (name !== 'events') throw notServed(name);
        return session.events();
      },
    },
  });
}

function notServed(name: string): CodedError {
  return new CodedError('AGENT_UNAVAILABLE', `This project has no agent to serve "${name}".`);
}
