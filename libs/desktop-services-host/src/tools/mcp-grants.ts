import { cadToolNames, cadToolOf, type HostTool } from '@zorlen/cad-tool-server';
import {
  getProviderFacingToolInputSchemas,
  machineToolNames,
  toolNames,
  type ProviderFacingTool,
} from '@zorlen/chat/contract';

// What outside agents may call. They read and write files, run commands and search the web by tools of their own.

const readingTools: ReadonlySet<string> = new Set([
  toolNames.getParameters,
  toolNames.history,
  'list_machines',
  'get_machine',
  'get_print_profiles',
  'check_job',
  'capture_machine_still',
]);

const destructiveTools: ReadonlySet<string> = new Set(['machine_action', 'request_job']);

const ownAnnotations: Readonly<Record<string, HostTool['tool']['annotations']>> = {
  [toolNames.askQuestions]: { readOnlyHint: true, openWorldHint: false },
  [toolNames.prepareKernel]: { readOnlyHint: false, destructiveHint: false, idempotentHint: true },
};

const hostToolNames: ReadonlySet<string> = new Set([
  toolNames.getParameters,
  toolNames.applyParameterOperation,
  toolNames.arrangeWorkbench,
  toolNames.askQuestions,
  toolNames.history,
  toolNames.installPackages,
  toolNames.prepareKernel,
  ...machineToolNames,
]);

/** The tools that are offered beside those for models. */
export function hostTools(): HostTool[] {
  const offered = getProviderFacingToolInputSchemas().filter(({ toolName }) =>
    hostToolNames.has(toolName),
  );
  return offered.map(hostToolOf);
}

export function grantedTools(tools: readonly HostTool[]): string[] {
  return [...cadToolNames, ...tools.map(({ tool }) => tool.name)];
}

/** The tool of each procedure that the tools for models are calls of. */
export const toolsOfRpcs: ReadonlyMap<string, string> = new Map(
  cadToolNames.map((name) => [cadToolOf(name).rpcName, name]),
);

function hostToolOf({ toolName: name, description, schema }: ProviderFacingTool): HostTool {
  const reads = readingTools.has(name);
  const annotations = ownAnnotations[name] ?? {
    readOnlyHint: reads,
    destructiveHint: destructiveTools.has(name),
    idempotentHint: reads || (name as string) === 'stop_machine',
    openWorldHint: !reads,
  };
  return { tool: { name, description, annotations }, inputSchema: schema };
}
