import type { ToolRegistry } from '@zorlen/chat/contract';
import type { AgentProject, HostServices } from '../parts.ts';
import { withAbsoluteArtifacts } from './absolute-artifacts.ts';
import { HostMcpEndpoint } from './mcp-endpoint.ts';

export interface ToolEndpointOptions {
  readonly project: Pick<AgentProject, 'workspaceRoot'>;
  readonly services: Pick<HostServices, 'toolEndpoints'>;
  readonly tools: () => Promise<ToolRegistry>;
}

/** Serves the tools of a project to outside agents on this computer. */
export function openToolEndpoint({
  project,
  services,
  tools,
}: ToolEndpointOptions): HostMcpEndpoint {
  return new HostMcpEndpoint({
    endpoints: services.toolEndpoints,
    tools,
    async fileResult(chatId, content) {
      const { storeMedia } = await import('./store-media.ts');
      const { workspaceRoot } = project;
      return storeMedia(workspaceRoot, chatId, withAbsoluteArtifacts(workspaceRoot, content));
    },
  });
}
