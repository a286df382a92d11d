import type { ToolRegistry } from '@zorlen/chat/contract';
import type { AgentProject, HostServices } from '../parts.ts';
import { withAbsoluteArtifacts } from './absolute-artifacts.ts';
import { HostMcpEndpoint } from './mcp-endpoint.ts';
import { presentNeeds } from './present-needs.ts';

export interface ToolEndpointOptions {
  readonly project: Pick<AgentProject, 'workspaceRoot' | 'history'>;
  readonly services: Pick<HostServices, 'toolEndpoints'>;
  readonly tools: () => Promise<ToolRegistry>;
  /** The person's machines. Without them, no tools for any are offered. */
  readonly machines?: object | undefined;
}

/** Serves the tools of a project to outside agents on this computer. */
export function openToolEndpoint({
  project,
  services,
  tools,
  machines,
}: ToolEndpointOptions): HostMcpEndpoint {
  return new HostMcpEndpoint({
    endpoints: services.toolEndpoints,
    tools,
    present: presentNeeds(project, machines),
    async fileResult(chatId, content) {
      const { storeMedia } = await import('./store-media.ts');
      const { workspaceRoot } = project;
      return storeMedia(workspaceRoot, chatId, withAbsoluteArtifacts(workspaceRoot, content));
    },
  });
}
