// Every frame that passes between the main process and the services host, on the host's parent port. Each concern has
// its frames in a file of its own.

import type {
  AgentFramesToHost,
  AgentFramesToMain,
  AgentHostConfiguration,
  OutsideAgents,
} from './frames/agents.ts';
import type { KernelFramesToHost, KernelFramesToMain } from './frames/kernels.ts';
import type { MachineFramesToHost, MachineFramesToMain } from './frames/machines.ts';
import type {
  LoginEnvironment,
  ProgramFramesToHost,
  ProgramFramesToMain,
} from './frames/programs.ts';
import type { CheckoutFrame, ProjectControlFrame, SavedFiles } from './frames/projects.ts';

/** What pages and other processes can reach in the services host, each over a port of its own. */
export type ServicesConcern =
  | 'agentHost'
  | 'runtimeFileSystem'
  | 'modelBundler'
  | 'bambuStudio'
  | 'nativeWorkers'
  | 'machines'
  | 'nodeFs'
  | 'terminal';

/** The last frame of each of these types is stored, and sent first to each services host that starts later. */
export type ServicesControlFrame =
  | ProjectControlFrame
  | LoginEnvironment
  | AgentHostConfiguration
  | OutsideAgents;

export type MainToServicesFrame =
  | ServicesControlFrame
  /** The host's end of the connection travels beside it. */
  | {
      readonly type: 'concern';
      readonly concern: ServicesConcern;
      readonly context?: Readonly<Record<string, string>>;
    }
  | { readonly type: 'quiesce'; readonly attemptId?: string }
  | SavedFiles
  | AgentFramesToHost
  | KernelFramesToHost
  | MachineFramesToHost
  | ProgramFramesToHost;

export type ServicesToMainFrame =
  /** The host answers from now on. Until then it loads, which takes long on a busy computer. */
  | { readonly type: 'started' }
  | ({ readonly type: 'quiesced' } & ServicesQuiesceOutcome)
  | AgentFramesToMain
  | CheckoutFrame
  | KernelFramesToMain
  | MachineFramesToMain
  | ProgramFramesToMain;

/** Either way the host has done what it could, and opens no project any more: it can be ended. */
export type ServicesQuiesceOutcome =
  | { readonly status: 'quiesced' }
  /** Something could not be finished or saved. */
  | { readonly status: 'failed'; readonly messages: readonly string[] };
