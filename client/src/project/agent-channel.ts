import { randomUuid } from '@zorlen/core';
import { agentProtocol } from '@zorlen/desktop-services-host/agent-channel';
import { createChannelClient, wrapMessagePort, type ChannelClient } from '@zorlen/rpc';
import { modelRead } from '../model-read.ts';
import type { Scope } from '../scope.ts';
import { keepProjectId } from './project-id.ts';
import type { Project } from './project.ts';
import { ServiceConnection } from './service-connection.ts';

export type AgentChannel = ChannelClient<typeof agentProtocol>;

/** Connects with the host of a project, which serves its saved parameters, its packages, its history and its chats. */
export function connectAgentHost(project: Project, scope: Scope): ServiceConnection<AgentChannel> {
  return new ServiceConnection({
    async connect() {
      await modelRead();
      return requestAgentPort(project, scope);
    },
    clientOf: openAgentChannel,
    scope,
  });
}

export function openAgentChannel(port: MessagePort): AgentChannel {
  return createChannelClient({ port: wrapMessagePort(port), protocolSchemas: agentProtocol });
}

/** Gives a port to the host of the project, which stays open until the scope ends. */
export async function requestAgentPort(project: Project, scope: Scope): Promise<MessagePort> {
  const workspaceRoot = project.root;
  // Written first: pages that told other ids would end each other's services.
  const projectId = await keepProjectId(project);
  const hold = { workspaceRoot, projectId, attachmentId: randomUuid() };
  await qivPage.attachAgentHost(hold);
  scope.own(() => void qivPage.detachAgentHost(hold));
  const context = { workspaceRoot, projectId, computeMode: 'durable' };
  return qivPage.connectService('agentHost', context);
}
