import type { ToolRegistry } from '@zorlen/chat/contract';
import type { AgentProject, HostServices } from '../parts.ts';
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
    async storeMedia(chatId, content) {
      const { storeMedia } = await import('./store-media.ts');
      return storeMedia(project.workspaceRoot, chatId, content);
    },
  });
}
