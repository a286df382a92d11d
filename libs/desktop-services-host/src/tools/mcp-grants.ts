// What outside agents may call.

import { annotationsOf, cadToolNames, cadToolOf, type HostTool } from '@zorlen/cad-tool-server';
import { agentToolNamed, getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import type { PresentNeeds } from './present-needs.ts';

/** The tools that are offered beside those for models, as far as they can work. */
export function hostTools(present: PresentNeeds): HostTool[] {
  return getProviderFacingToolInputSchemas().flatMap(({ toolName: name, description, schema }) => {
    const tool = agentToolNamed(name)!;
    const canWork = !tool.needs || present[tool.needs];
    if (!tool.isForOutsideAgents || !canWork || isCadTool(name)) return [];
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
