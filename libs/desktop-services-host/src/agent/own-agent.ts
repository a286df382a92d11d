/*
 * Builds the engine and the tools of Qiv's own agent, both from one set of options, on first use.
 * ownAgent returns a thin front at once; its methods wait for loadAgent, which imports the
 * packages, finds out which tools the project can offer and creates the engine. Configuration is
 * read through functions at the time of use, so signing in or changing the gateway needs no new
 * agent. transportOf decides from it whether and how model calls are paid, while accountOf
 * supplies the account for web research.
 */
import type { fundedCalls, ModelGatewayTransport } from '@zorlen/agent-host';
import type { TurnEngine } from '@zorlen/agent-host/contract';
import type { HostCredential, ShellClient, ToolNeed, ToolRegistry } from '@zorlen/chat';
import { isJsonObject } from '@zorlen/core';
import type { RevocableView } from '@zorlen/revisions';
import { deviceSalt } from '@zorlen/revisions/config-folder';
import { machineToolsOf } from '../machines/agent-tools.ts';
import type { DesktopMachines } from '../machines/machines-part.ts';
import type { AgentConfiguration, AgentProject, HostServices } from '../parts.ts';
import type { TurnTools } from '../project-host/project-turns.ts';
import { deployments } from '../reports.ts';
import type { HostShell } from '../shell/open-shell.ts';
import { presentNeeds } from '../tools/present-needs.ts';
import { openImageConverter } from './image-converter.ts';

export interface OwnAgentOptions {
  readonly project: AgentProject;
  readonly services: Pick<
    HostServices,
    | 'agentConfiguration'
    | 'decisionsOf'
    | 'prepareNativeKernel'
    | 'requestGeometryPort'
    | 'runtimeClientFor'
  >;
  /** The version of the application. */
  readonly release: string;
  /** Runs the agent's commands. Without it, the agent is offered no shell. */
  readonly shell?: Pick<HostShell, 'clientFor'> | undefined;
  /** The person's machines. Without them, the agent is offered no tools for any. */
  readonly machines?: DesktopMachines | undefined;
}

export interface OwnAgent extends TurnEngine {
  /** What the agent works with, for others who work in the project. */
  readonly tools: () => Promise<ToolRegistry>;
  /** Gives the same tools for one turn, which reach files only as long as the view isn't revoked. */
  readonly toolsThrough: (view: Pick<RevocableView, 'over' | 'during'>) => ToolRegistry & TurnTools;
}

/** Qiv's own agent for the chats of a project. It is loaded when it is first asked for something. */
export function ownAgent(options: OwnAgentOptions): OwnAgent {
  // Holds the promise, so calls made during loading wait for the same agent and don't create
  // another.
  let loading: ReturnType<typeof loadAgent> | undefined;
  const load = () => (loading ??= loadAgent(options));
  const engine = async () => (await load()).engine;
  return {
    // The engine type leaves this method optional, but the engine made by createAgentEngine is
    // taken to have it, hence the exclamation mark.
    prepare: async () => (await engine()).prepare!(),
    admit: async (configuration) => (await engine()).admit!(configuration),
    start: async (turn) => (await engine()).start(turn),
    settleCalls: async (...calls) => (await engine()).settleCalls!(...calls),
    answerApproval: async (answered) => (await engine()).answerApproval?.(answered),
    tools: async () => (await load()).tools,
    // Returns at once without loading anything. The registry for this view is made at the first
    // invoke and kept for the later ones.
    toolsThrough(view) {
      let tools: ReturnType<OwnAgent['toolsThrough']> | undefined;
      return {
        async invoke(invocation) {
          const loaded = await load();
          // Nothing is awaited between the test and the assignment, so two calls that waited for
          // load together still share one registry.
          tools ??= loaded.toolsThrough(view);
          return tools.invoke(invocation);
        },
        // If no tool was invoked, there is no registry and nothing to dispose of.
        dispose: () => tools?.dispose(),
      };
    },
  };
}

/**
 * The order matters: the shell and the needs come first, since they decide which tools are
 * offered, then the registry, and last the engine that uses both.
 */
async function loadAgent({
  project,
  services,
  release,
  shell: hostShell,
  machines,
}: OwnAgentOptions): Promise<{
  readonly engine: TurnEngine;
  readonly tools: ToolRegistry;
  readonly toolsThrough: OwnAgent['toolsThrough'];
}> {
  const [
    { createAgentEngine, fundedCalls, jpegOf },
    {
      agentToolNamed,
      agentTools,
      createHostWebResearchClient,
      getProviderFacingToolInputSchemas,
      readShippedSkills,
      shellHostDescription,
      shellInputSchema,
      toolNames,
    },
    { createHostToolRegistry },
  ] = await Promise.all([
    import('@zorlen/agent-host'),
    import('@zorlen/chat'),
    import('../tools/host-tool-registry.ts'),
  ]);
  const { prepareNativeKernel: prepareKernel, agentConfiguration } = services;
  const { runtimeClientFor, requestGeometryPort } = services;
  // The checkouts of the project's turns go first; those of the project itself stand in where
  // turns or its checkouts are undefined.
  const { checkouts = project.checkouts } = project.turns ?? {};
  const commands = hostShell?.clientFor({ ...project, checkouts });
  const shell = commands && {
    ...commands,
    inputSchema: shellInputSchema as unknown as ShellClient['inputSchema'],
  };
  // Shell and web stand after the spread, so they win over values of the same name from
  // presentNeeds. Web is always present here, because whether someone is signed in can change
  // later and is asked in isUsable.
  const present: Readonly<Record<ToolNeed, boolean>> = {
    ...presentNeeds(project, machines),
    shell: shell !== undefined,
    web: true,
  };
  // A tool that states no need is always offered. One that needs the shell drops out when commands
  // is undefined.
  const offered = agentTools.filter(({ needs }) => !needs || present[needs]);
  const offeredNames = new Set(offered.map(({ name }) => name));
  // A function and not a value: the account is looked up at each use, so a later sign-in or
  // sign-out counts.
  const account = () => accountOf(agentConfiguration());
  const toolOptions = {
    ...project,
    prepareKernel,
    runtimeClientFor,
    requestGeometryPort,
    shippedSkills: await readShippedSkills(),
    web: createHostWebResearchClient(account),
    ...(shell && { shell: () => shell }),
    ...(machines && { openMachineTools: machineToolsOf(machines) }),
  };
  const tools = createHostToolRegistry(toolOptions);
  // Only definitions whose names passed the filter above are kept, so the model isn't told of a
  // tool that the project can't serve.
  const definitions = getProviderFacingToolInputSchemas({
    testingEnabled: true,
    modelSupport: (name) => offeredNames.has(name),
  });
  const { platform } = process;
  // Windows gives powershell and every other platform posix, so darwin and linux are described
  // alike. The sentence is added to the shell tool's description alone.
  const kind = platform === 'win32' ? 'powershell' : 'posix';
  const shellSentence = shellHostDescription({ kind, shellVersion: '', platform });
  const engine = createAgentEngine({
    // The configuration is read again whenever the engine asks for a transport. Undefined means
    // that no model can be asked.
    transport: () => transportOf(agentConfiguration(), fundedCalls),
    release,
    definitions: definitions.map((tool) =>
      tool.toolName === toolNames.shell
        ? { ...tool, description: `${tool.description} ${shellSentence}` }
        : tool,
    ),
    // Tools that don't need the web are always usable. Those that do, such as web_search, count
    // only while an account is signed in.
    isUsable: (name) => agentToolNamed(name)?.needs !== 'web' || account() !== undefined,
    tools: { ...tools, ...(commands && { answerApproval: commands.answerApproval }) },
    workspaceRoot: project.workspaceRoot,
    skillsFor: tools.skillsFor,
    decisions: services.decisionsOf(project.workspaceRoot),
    secret: `${deviceSalt()} chats`,
    // The converter is opened when a picture has to be converted, so loading the agent doesn't
    // start a kernel host for it.
    toJpeg: async (webp) => {
      const { transcode } = await openImageConverter(services, project.workspaceRoot);
      return jpegOf(webp, transcode);
    },
  }) as TurnEngine;
  // Makes a second registry from the same options, in which the file system alone is replaced. Its
  // tools reach every root through the view, so they lose their files once the view is revoked.
  const toolsThrough: OwnAgent['toolsThrough'] = (view) => {
    const open: AgentProject['fileSystem']['open'] = (root) =>
      view.over(project.fileSystem.open(root));
    const through = createHostToolRegistry({ ...toolOptions, fileSystem: { open } });
    return {
      ...through,
      // Stands after the spread so that it replaces the registry's own invoke.
      invoke(invocation) {
        const invoke = () => through.invoke(invocation);
        // Saved values and packages are written by others on the tools' behalf.
        const { effect, path = '' } = agentToolNamed(invocation.toolName) ?? {};
        // Tools with another effect, or with names that agentToolNamed doesn't know, run directly;
        // their access to files still goes through the view.
        if (effect !== 'design') return invoke();
        // Here path is the name of the input field that holds the model's file, not the file
        // itself. With path "targetFile", the value of input.targetFile is taken.
        const model = isJsonObject(invocation.input) ? invocation.input[path] : undefined;
        // The view is told of the whole run of the tool, together with the file it concerns. If
        // the input names none as a string, it gets undefined.
        return view.during(invoke, typeof model === 'string' ? model : undefined);
      },
    };
  };
  return { engine, tools, toolsThrough };
}

/** The account that is signed in, which answers web research. Model calls may go elsewhere. */
function accountOf({ cloud }: Partial<AgentConfiguration> = {}): HostCredential | undefined {
  // Without a token nobody counts as signed in, which also makes the web tools unusable.
  if (!cloud?.token) return undefined;
  return { apiBaseUrl: cloud.origin, authorization: `Bearer ${cloud.token}` };
}

/** Where the configuration doesn't tell who pays for model calls, none are made. */
function transportOf(
  configuration: AgentConfiguration | undefined,
  fundedCallsOf: typeof fundedCalls,
): ModelGatewayTransport | undefined {
  const { gateway, callsAtRoot, credential, funding } = configuration ?? {};
  // Without a gateway there is no address to call, whatever the other fields say.
  if (!gateway) return undefined;
  const transport = { baseUrl: gateway, callsAtRoot, auth: credential };
  // The credential may be missing in this case, and then auth is undefined.
  if (funding === 'unfunded') return transport;
  // Funded calls need an account to charge, so a missing credential refuses them. A funding that
  // is neither of the two known values ends here too.
  if (funding !== 'funded' || !credential) return undefined;
  const { value: token, account } = credential;
  const billing = { baseUrl: gateway, auth: async () => token };
  // This is the plain transport with the billing added, so both reach the same gateway with the
  // same credential.
  const funded = { ...transport, funding: fundedCallsOf(billing, account) };
  // Calls are funded by default, and deployment lets a single run be switched to the plain
  // transport.
  return {
    ...funded,
    deployment: {
      async ask() {
        // The gateway itself is asked how it is funded. Any state other than known gives "unknown"
        // rather than a guess.
        const resolution = await deployments.resolve(gateway);
        return resolution.state === 'known' ? resolution.answer.funding : 'unknown';
      },
      // The mode "funded" gives the transport with billing. Any other mode gives the plain one,
      // whose calls carry no funding.
      forRun: (mode) => (mode === 'funded' ? funded : transport),
    },
  };
}
