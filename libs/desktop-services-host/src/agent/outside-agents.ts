/*
 * Puts an engine in front of the port to external agents and opens that port on the first admit or
 * start. Opening loads the packages, then joins the project's files, decisions, skills, tools and
 * image converter into the options of one port. Every later call goes to the same port. Closing
 * waits for an opening that has begun, but never begins one.
 */
import { isNotFoundError, sha256Hex } from '@zorlen/core';
import type { TurnEngine } from '@zorlen/agent-host/contract';
import type { AcpAdapter, ExternalAgentPort } from '@zorlen/external-agents';
import { defaultConfigDirectory, deviceSalt } from '@zorlen/revisions/config-folder';
import type { AgentProject, HostServices } from '../parts.ts';
import type { HostMcpEndpoint } from '../tools/mcp-endpoint.ts';
import { openImageConverter } from './image-converter.ts';

export interface OutsideAgentsOptions {
  readonly project: Pick<AgentProject, 'workspaceRoot' | 'fileSystem'>;
  readonly services: Pick<
    HostServices,
    'outsideAgents' | 'programsReady' | 'runtimeClientFor' | 'decisionsOf'
  >;
  readonly tools: HostMcpEndpoint;
  /** Where the application keeps what belongs to no project. */
  readonly dataFolder?: string | undefined;
}

/** Has coding agents of other makers answer in the chats of a project. */
export function outsideAgents(
  options: OutsideAgentsOptions,
): TurnEngine & Pick<ExternalAgentPort, 'close' | 'closeChat'> {
  // The promise is kept rather than its result, so calls that arrive while the port still opens
  // share it instead of opening a second one.
  let loading: Promise<ExternalAgentPort> | undefined;
  const load = () => (loading ??= openPort(options));
  return {
    admit: async (configuration) => (await load()).admit!(configuration),
    start: async (turn) => (await load()).start(turn),
    // This awaits loading and not load(): if no agent was ever asked, there is no port and nothing
    // to close.
    closeChat: async (chatId) => (await loading)?.closeChat(chatId),
    close: async () => (await loading)?.close(),
  };
}

async function openPort({
  project,
  services,
  tools,
  dataFolder = defaultConfigDirectory(),
}: OutsideAgentsOptions): Promise<ExternalAgentPort> {
  // The packages are imported here and not at the top, so a project that never asks such an agent
  // doesn't load them through this module. The three imports run side by side.
  const [
    { createAcpExternalAgentPort },
    { applyClientTextMutation, discoverSkills, readShippedSkills },
    { createProviderRpcFileSystem },
  ] = await Promise.all([
    import('@zorlen/external-agents'),
    import('@zorlen/chat'),
    import('@zorlen/filesystem'),
  ]);
  const { workspaceRoot, fileSystem } = project;
  const files = fileSystem.open(workspaceRoot);
  // The deviceId keeps the first 32 of the hash's 64 hexadecimal digits, which are 128 bits.
  return createAcpExternalAgentPort({
    // The list is asked for at each call, so a change in the services shows without opening the
    // port again. Where there is no list, it counts as empty.
    agents: () => (services.outsideAgents() ?? []) as readonly AcpAdapter[],
    workspaceRoot,
    // Everybody who writes the project reads it, so it tells nothing else.
    deviceId: sha256Hex(Buffer.from(`${deviceSalt()}\noutside agents`)).slice(0, 32),
    filesOf: (root) => fileSystem.open(root),
    questions: {
      async read(path) {
        try {
          return await files.readFile(path);
        } catch (error) {
          // A missing file is an ordinary answer here and becomes null. Other errors go on to the
          // caller, so a file that can't be read isn't taken for one that doesn't exist.
          if (isNotFoundError(error)) return null;
          throw error;
        }
      },
      write: (write) => files.writeFileChecked(write),
    },
    decisions: services.decisionsOf(workspaceRoot),
    configDirectory: dataFolder,
    systemSkillBundles: async () => (await readShippedSkills()).bundles,
    // The root is a parameter because it may differ from workspaceRoot. Shipped skills go into the
    // search together with the folder, and those that are switched off are dropped from what it
    // finds.
    async skillsIn(root) {
      const { skills } = await readShippedSkills();
      const provider = fileSystem.open(root);
      const folder = createProviderRpcFileSystem(provider, { applyEdit: applyClientTextMutation });
      return (await discoverSkills(folder, skills)).filter(({ enabled }) => enabled);
    },
    mcp: tools,
    programsReady: services.programsReady,
    openImageConverter: () => openImageConverter(services, workspaceRoot),
  });
}
