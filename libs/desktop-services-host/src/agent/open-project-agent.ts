/*
 * Builds the agent host of one project around a single AgentLauncher. The chat store, the engines
 * and the optional services go into the launcher, and the returned host answers pages and follows
 * runs through it. An observer is added only where the services supply reports.
 */
import type { TurnEngines } from '@zorlen/agent-host';
import type { AgentHost, AgentProject, HostServices } from '../parts.ts';
import type { OpenTurnTools } from '../project-host/project-turns.ts';
import { openImageConverter } from './image-converter.ts';

/** Opens the chats of a project, and answers them with these engines. */
export async function openProjectAgent(
  { workspaceRoot, projectId, fileSystem, admitting, turns }: AgentProject,
  engines: TurnEngines,
  services?: Pick<HostServices, 'runtimeClientFor' | 'agentReports'>,
  toolEndpoint: AgentHost['toolEndpoint'] = { close: async () => undefined },
  openTools: OpenTurnTools = () => undefined,
): Promise<AgentHost> {
  // The first picture of a model waits for this process to load, and needs no agent.
  const { AgentLauncher, chatAnswers, createNodeChatStore } = await import('@zorlen/agent-host');
  const files = fileSystem.open(workspaceRoot);
  const store = createNodeChatStore({
    workspaceRoot,
    // Changes are watched through the project's own file system, the one that readFile below uses
    // too.
    watch: (request, handler) => files.watch(request, handler),
  });
  // The converter is passed as a function, so the kernel host is asked for only when the launcher
  // calls it. Without services the option is undefined.
  const launcher = new AgentLauncher({
    store,
    engines,
    admitting,
    placement: turns?.placement(openTools),
    openImageConverter: services && (() => openImageConverter(services, workspaceRoot)),
  });
  // Each step of this chain may be missing; then observer is undefined and its key is left out of
  // the result.
  const reports = await services?.agentReports?.();
  const observer = reports?.observe({
    projectId,
    launcher,
    readFile: (path) => files.readFile(path),
  });
  return {
    launcher,
    ...(observer && { observer }),
    toolEndpoint,
    followRuns: (...runs) => launcher.followRuns(...runs),
    answerPages: (execute) => chatAnswers(launcher, execute),
  };
}
