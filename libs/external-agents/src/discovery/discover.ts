import {
  resolveAcpAdapters,
  type AcpAdapter,
  type AcpDiscovery,
  type ResolveOptions,
} from '../agents/adapters.ts';
import { acpAgentProfiles, type AcpAgentProfile } from '../agents/profiles.ts';
import type { ExternalAgentDescriptor, RefusedAgent, StartableAgent } from '../descriptors.ts';
import { probeAcpAgentModels } from './probe-models.ts';
import { probeAcpAgents, type VersionProbeOptions } from './probe-versions.ts';

export interface DiscoverOptions extends ResolveOptions, VersionProbeOptions {
  /** Whether agents are asked for their models. Otherwise they have those that their profiles name. */
  readonly probeModels?: boolean;
  /** In milliseconds. */
  readonly modelProbeTimeout?: number;
}

/** Finds the agents that can be started here, and why the others can't. */
export async function discoverAcpAgents(options: DiscoverOptions = {}): Promise<AcpDiscovery> {
  const { probeModels = true, modelProbeTimeout, environment } = options;
  const resolved = resolveAcpAdapters(options);
  const startable = resolved.agents.filter(
    ({ cli, executablePath }) => cli === undefined || executablePath !== undefined,
  );
  // Both run side by side, so that an agent that is slow to tell its models isn't taken for a broken program.
  const [probed, withModels] = await Promise.all([
    probeAcpAgents(resolved, options),
    probeModels
      ? probeAcpAgentModels({ agents: startable, refused: [] }, { modelProbeTimeout, environment })
      : undefined,
  ]);
  const known = new Map(withModels?.agents.map((agent) => [agent.id, agent]));
  return { ...probed, agents: probed.agents.map((agent) => known.get(agent.id) ?? agent) };
}

/** Describes the agents to pages. Those that can be started come first. */
export function externalAgentDescriptors(
  { agents, refused }: AcpDiscovery,
  profiles: readonly AcpAgentProfile[] = acpAgentProfiles,
  platform: NodeJS.Platform = process.platform,
): ExternalAgentDescriptor[] {
  const shell = platform === 'win32' ? 'windows' : 'posix';
  return [
    ...agents.map(startableDescriptor),
    ...refused.map(({ id, code }): RefusedAgent => {
      const profile = profiles.find((one) => one.id === id);
      const fixes = { CLI_NOT_FOUND: 'installCommand', CLI_TOO_OLD: 'updateCommand' } as const;
      const fix = code in fixes ? fixes[code as keyof typeof fixes] : undefined;
      const fixCommand = fix && profile?.[fix]?.[shell];
      const displayName = profile?.displayName ?? id;
      return { id, displayName, models: [], refusal: code, ...(fixCommand && { fixCommand }) };
    }),
  ];
}

function startableDescriptor(adapter: AcpAdapter): StartableAgent {
  const { id, displayName, models = [], defaultModel, thoughtLevel, configOptions } = adapter;
  return {
    id,
    displayName,
    models: [...models],
    ...(defaultModel !== undefined && { defaultModel }),
    ...(thoughtLevel !== undefined && { thoughtLevel }),
    ...(configOptions && { configOptions }),
  };
}
