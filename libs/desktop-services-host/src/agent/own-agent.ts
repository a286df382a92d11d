import type { ModelGatewayTransport } from '@zorlen/agent-host';
import type { TurnEngine } from '@zorlen/agent-host/contract';
import type { ShellClient } from '@zorlen/chat';
import type { AgentConfiguration, AgentProject, HostServices } from '../parts.ts';
import type { HostShell } from '../shell/open-shell.ts';

export interface OwnAgentOptions {
  readonly project: AgentProject;
  readonly services: Pick<
    HostServices,
    'agentConfiguration' | 'prepareNativeKernel' | 'runtimeClientFor'
  >;
  /** Of the application. */
  readonly release: string;
  /** Runs the agent's commands. Without it, the agent is offered no shell. */
  readonly shell?: Pick<HostShell, 'clientFor'> | undefined;
}

/** Qiv's own agent for the chats of a project. It is loaded when it is first asked for something. */
export function ownAgent(options: OwnAgentOptions): TurnEngine {
  let loading: Promise<TurnEngine> | undefined;
  const engine = () => (loading ??= loadAgent(options));
  return {
    admit: async (configuration) => (await engine()).admit!(configuration),
    start: async (turn) => (await engine()).start(turn),
    answerApproval: async (answer) => (await engine()).answerApproval?.(answer),
  };
}

async function loadAgent({
  project,
  services,
  release,
  shell: hostShell,
}: OwnAgentOptions): Promise<TurnEngine> {
  const [
    { createAgentEngine },
    { getProviderFacingToolInputSchemas, readShippedSkills, shellInputSchema, toolNames },
    { createHostToolRegistry },
  ] = await Promise.all([
    import('@zorlen/agent-host'),
    import('@zorlen/chat'),
    import('../tools/host-tool-registry.ts'),
  ]);
  const { prepareNativeKernel: prepareKernel, agentConfiguration, runtimeClientFor } = services;
  const commands = hostShell?.clientFor(project);
  const shell = commands && {
    ...commands,
    inputSchema: shellInputSchema as unknown as ShellClient['inputSchema'],
  };
  const absent = new Set<string>([
    toolNames.history, // nobody keeps a history here yet
    ...(shell ? [] : [toolNames.shell]),
  ]);
  const tools = createHostToolRegistry({
    ...project,
    prepareKernel,
    runtimeClientFor,
    shippedSkills: await readShippedSkills(),
    ...(shell && { shell: () => shell }),
  });
  return createAgentEngine({
    transport: () => transportOf(agentConfiguration()),
    release,
    definitions: getProviderFacingToolInputSchemas({ modelSupport: (name) => !absent.has(name) }),
    tools,
    skillsFor: tools.skillsFor,
  }) as TurnEngine;
}

/** Calls that an account pays for must be recorded, which no agent does yet. */
function transportOf(
  configuration: AgentConfiguration | undefined,
): ModelGatewayTransport | undefined {
  if (!configuration?.gateway || configuration.funding !== 'unfunded') return undefined;
  return { baseUrl: configuration.gateway, auth: configuration.credential };
}
