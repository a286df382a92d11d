// What outside agents may call.

import { annotationsOf, cadToolNames, cadToolOf, type HostTool } from '@zorlen/cad-tool-server';
import { agentToolNamed, getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';

/** The tools that are offered beside those for models. */
export function hostTools(): HostTool[] {
  return getProviderFacingToolInputSchemas().flatMap(({ toolName: name, description, schema }) => {
    const tool = agentToolNamed(name)!;
    if (!tool.isForOutsideAgents || isCadTool(name)) return [];
    const annotations = annotationsOf(tool);
    return { tool: { name, description, annotations }, inputSchema: schema };
  });
}

const isCadTool = (name: string) => (cadToolNames as readonly string[]).includes(name);

export function grantedTools(tools: readonly HostTool[]): string[] {
  return [...cadToolNames, ...tools.map(({ tool }) => tool.name)];
}

/** The tool of each procedure that the tools for models are calls of. */
export const toolsOfRpcs: ReadonlyMap<string, string> = new Map(
  cadToolNames.map((name) => [cadToolOf(name).rpcName, name]),
);
