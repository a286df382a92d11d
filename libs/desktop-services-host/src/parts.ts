// What other subsystems add to the services host. Whoever starts the host gives them, and what is not given is
// refused.

import type { ChatCommand, CommandAnswer } from '@zorlen/agent-host/contract';
import type { InternalAuthority, NodeFsProviderClient } from '@zorlen/filesystem';
import type { RevisionHistoryView, TurnSessions } from '@zorlen/revisions';
import type { MainMessagePort } from '@zorlen/rpc';
import type { RuntimeClient } from '@zorlen/runtime/client';
import type {
  MachineBinding,
  PermissionRequest,
  ServicesControlFrame,
  ServicesToMainFrame,
} from '@zorlen/services-frames';
import type { CheckedWrite, ProjectDecisions } from '@zorlen/types';
import type { HostTelemetry } from '@zorlen/usage-reports';
import type { AgentReports, RunObserver } from '@zorlen/usage-reports/agent-reports';
import type { HostLog } from './log.ts';
import type { MainRequests } from './main-requests.ts';
import type { PackageInstaller } from './packages/package-installer.ts';
import type { ChatAnswers } from './project-host/channel.ts';
import type { ParameterActors } from './project-host/parameter-actors.ts';
import type { ProjectTurns } from './project-host/project-turns.ts';
import type { ToolEndpoints } from './tool-endpoints.ts';

export interface ServicesHostParts {
  readonly machines?: MachinesPart;
  readonly terminals?: TerminalsPart;
  readonly permissions?: PermissionsPart;
  /** Opens the agent of a project. Without it, projects have no chats. */
  readonly openAgentHost?: ((project: AgentProject) => Promise<AgentHost>) | undefined;
  /** Begins to keep the history of a project. Without it, projects have none. */
  readonly openRevisions?: ((project: RevisionsProject) => RevisionsHost) | undefined;
}

export interface RevisionsProject extends Pick<AgentProject, 'workspaceRoot' | 'projectId'> {
  readonly fileSystem: Pick<InternalAuthority, 'admit' | 'observePerson' | 'open' | 'pending'>;
  /** Lets pages build the models of a folder among the project's run checkouts, until the answer is called. */
  readonly admitFolder: (root: string) => () => void;
}

/** The history of one project. Pages are served while it still opens. */
export interface RevisionsHost {
  request(request: unknown): Promise<unknown>;
  events(signal: AbortSignal): AsyncIterable<unknown>;
  /** Tells which values the person has changed. Beside an agent, they would pass for the agent's. */
  noteValues(write: CheckedWrite): Promise<void>;
  /** The history as agents see it. */
  readonly history: RevisionHistoryView;
  readonly turns: Pick<TurnSessions, 'placement' | 'executions'>;
  /** Saves what is left. */
  close(): Promise<void>;
}

/** What the parts have from the host. */
export interface HostServices extends Pick<
  MainRequests,
  'requestGeometryPort' | 'prepareNativeKernel' | 'caughtUp'
> {
  readonly log: HostLog;
  readonly post: (frame: ServicesToMainFrame) => void;
  /** Takes what the maker may learn. Nothing where there is no address for it. */
  readonly reports?: Pick<HostTelemetry, 'record' | 'context'> | undefined;
  /** Takes what agents did, where the maker may learn that. */
  readonly agentReports?: () => Promise<AgentReports | undefined>;
  readonly toolEndpoints: ToolEndpoints;
  /** Settles once programs are found as in the person's terminal, after some seconds at most. Wait before starting one. */
  readonly programsReady: Promise<void>;
  readonly isTrustedRoot: (root: string) => boolean;
  readonly trustedRoots: () => string[];
  readonly agentConfiguration: () => AgentConfiguration | undefined;
  /** The coding agents of other makers on this computer. Nothing until somebody has looked for them. */
  readonly outsideAgents: () => readonly object[] | undefined;
  /** The files of a folder that the host serves. */
  readonly providerForAgentRoot: (root: string) => NodeFsProviderClient;
  /** What the person has decided about a project on this computer. Takes the project's folder, not a branch's. */
  readonly decisionsOf: (root: string) => ProjectDecisions;
  /** The kernel host that builds a folder's models for the parts. */
  readonly runtimeClientFor: (root: string) => Promise<RuntimeClient>;
  /** Whether a quit is under review. Meanwhile nothing is opened that the person would have to be asked about. */
  readonly isReviewingQuit: () => boolean;
}

export type AgentConfiguration = Extract<
  ServicesControlFrame,
  { readonly type: 'agent-host-configuration' }
>;

/** The machines of the person at this computer. */
export interface MachinesPart {
  /** Serves the port, or tells on it why it can't. */
  serve(port: MainMessagePort): Promise<void>;
  /** The machines that a program is being sent to. */
  streaming(): Promise<readonly { readonly machineId: string; readonly name: string }[]>;
  /** Gives the outcome for the page that asked. A refusal has a code. */
  completeBinding(binding: MachineBinding): Promise<unknown>;
  /** Starts nothing new until it is resumed, and settles once what was starting has started. */
  quiesce(): Promise<void>;
  resume(): void;
  close(): Promise<void>;
}

export interface TerminalsPart {
  serve(port: MainMessagePort, context: Readonly<Record<string, string>>): void;
  /** Counts the terminals in which a program runs. */
  countBusy(): Promise<number>;
  /** Has whoever waits until a root is trusted look again. */
  trustedRootsChanged(): void;
  closeAll(): Promise<void>;
}

export interface PermissionsPart {
  /** Returns the mode that holds now. The message of a failure is shown to the person. */
  answer(request: PermissionRequest): Promise<{ readonly mode?: string }>;
}

/** What an agent has from the host of its project. */
export interface AgentProject {
  readonly workspaceRoot: string;
  readonly projectId: string;
  readonly fileSystem: Pick<InternalAuthority, 'admit' | 'open' | 'pending'>;
  readonly checkouts: Map<string, RunCheckout>;
  /** The saved parameters of the project's models, also in the folders of its runs. */
  readonly parameters: Pick<ParameterActors, 'open'>;
  readonly packages: Pick<PackageInstaller, 'install'>;
  /** The project's history, if it has one. */
  readonly history?: RevisionHistoryView | undefined;
  /** Places the agents' turns. Without it, they work in the project folder itself. */
  readonly turns?: ProjectTurns | undefined;
  /** Returns false while the project drains or closes. */
  readonly admitting: () => boolean;
  readonly useFileSystem: UseFileSystem;
}

/** Where a run works. */
export interface RunCheckout {
  /** A "candidate" has a folder of its own. */
  readonly mode: string;
  readonly cwd: string;
  readonly branch?: string;
}

/** Runs an operation on the files of a checkout, which are served at least until it ends. */
export type UseFileSystem = <Result>(
  checkout: { readonly kind: 'live' | 'linked'; readonly root: string },
  operation: (files: NodeFsProviderClient) => Promise<Result>,
) => Promise<Result>;

/** The agent of one project, and what belongs to it. */
export interface AgentHost {
  readonly launcher: {
    execute(command: ChatCommand): Promise<CommandAnswer>;
    /** The titles of the chats whose agents work. That of a new chat may be empty. */
    workingChats(): Promise<readonly string[]>;
    close(): Promise<void>;
  };
  /** The registration of the project's tools; closing it again does nothing. */
  readonly toolEndpoint: { close(): Promise<void> };
  readonly observer?: RunObserver;
  /** Settles once these runs are over, or when the signal aborts. */
  followRuns(chatId: string, runIds: readonly string[], signal: AbortSignal): Promise<void>;
  /** Answers what pages ask about chats. Their commands go to `execute`, which hands them to the launcher. */
  answerPages(execute: AgentHost['launcher']['execute']): ChatAnswers;
}
