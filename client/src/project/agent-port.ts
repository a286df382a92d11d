import { randomUuid } from '@zorlen/core';
import type { Scope } from '../scope.ts';
import { keepProjectId } from './project-id.ts';
import type { Project } from './project.ts';

/** Gives a port to the host of the project's agent and saved parameters, which stays open until the scope ends. */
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
