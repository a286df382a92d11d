// Every frame that passes between the main process and the services host, on the host's parent port.
// A frame with a `requestId` is answered by one with the same id.

import type { MachineBinding, PermissionRequest } from './page-requests.ts';

/** What pages and other processes can reach in the services host, each over a port of its own. */
export type ServicesConcern =
  | 'agentHost'
  | 'runtimeFileSystem'
  | 'modelBundler'
  | 'machines'
  | 'nodeFs'
  | 'terminal';

type Asked<Type extends string, Fields = unknown> = {
  readonly type: Type;
  readonly requestId: string;
} & Readonly<Fields>;

/** The last frame of each of these types is stored, and sent first to each services host that starts later. */
export type ServicesControlFrame =
  | { readonly type: 'trusted-roots'; readonly roots: readonly string[] }
  | { readonly type: 'import-grants'; readonly grants: readonly PublishedImportGrant[] }
  /** What the person's login shell adds to the environment. The host starts no programs before it comes. */
  | { readonly type: 'login-environment'; readonly variables: Readonly<Record<string, string>> }
  /** Comes also when nobody is signed in, then without a credential. */
  | {
      readonly type: 'agent-host-configuration';
      readonly gateway: string;
      readonly credential?: string;
    };

export type MainToServicesFrame =
  | ServicesControlFrame
  /** The host's end of the connection travels beside it. */
  | {
      readonly type: 'concern';
      readonly concern: ServicesConcern;
      readonly context?: Readonly<Record<string, string>>;
    }
  /** During a quit review the request id is that of the attempt. */
  | Asked<'machines-streaming'>
  | Asked<'terminal-sessions', { attemptId?: string }>
  | Asked<
      'agent-host-release',
      { workspaceRoot: string; projectId: string; attachmentGeneration?: number }
    >
  | Asked<'machine-binding-complete', MachineBinding>
  | { readonly type: 'machines-resume'; readonly attemptId: string }
  | { readonly type: 'quiesce'; readonly attemptId?: string }
  /** A port travels beside it. */
  | Asked<'runtime-port-answer'>
  /** Settles whichever request of the host has this id. */
  | Asked<'request-refused', { message: string }>
  /** A port travels beside it. */
  | Asked<'geometry-port-answer'>
  | Asked<'native-kernel-prepare-progress', { progress: unknown }>
  | Asked<'native-kernel-prepared', NativeKernelPreparation>
  | Asked<'permissions', PermissionRequest>;

/** A file or folder that a person chose to import from, and the page that may do so. */
export interface PublishedImportGrant {
  readonly grant: string;
  readonly path: string;
  readonly kind: 'directory' | 'file';
  /** In decimal digits: they are larger than a number holds exactly. */
  readonly identity: { readonly dev: string; readonly ino: string };
  readonly owner: string;
}

export type NativeKernelPreparation =
  | { readonly status: 'ready'; readonly kernel: string; readonly message?: string }
  | {
      readonly status: 'failed';
      readonly kernel: string;
      readonly code: string;
      readonly message: string;
    }
  | {
      readonly status: 'blocked';
      readonly kernel: string;
      readonly reason: string;
      readonly message?: string;
    };

export type ServicesToMainFrame =
  | Asked<'runtime-port', { workspaceRoot: string }>
  /** The host doesn't wait for the answer any more, or is done with the port; its lease is let go. */
  | Asked<'runtime-port-release'>
  | Asked<'geometry-port', { workspaceRoot: string }>
  | Asked<'native-kernel-prepare', { kernel: string }>
  | {
      readonly type: 'checkout-registered';
      readonly workspaceRoot: string;
      readonly projectRoot: string;
    }
  | {
      readonly type: 'checkout-released';
      readonly workspaceRoot: string;
      readonly projectRoot: string;
    }
  | ({ readonly type: 'quiesced' } & ServicesQuiesceOutcome)
  | Asked<'agent-host-released'>
  | Asked<'agent-host-release-failed', { message: string }>
  | Asked<
      'machines-streaming-answered',
      { machines: readonly { machineId: string; name: string }[] }
    >
  | Asked<'terminal-sessions-answered', { sessions: number }>
  | Asked<'machine-binding-completed', { outcome: unknown }>
  | Asked<'machine-binding-complete-failed', { message: string; code: string }>
  | Asked<'permissions-answered', { mode?: string }>
  | Asked<'permissions-failed', { message: string }>
  | {
      readonly type: 'revision-engine-failed';
      readonly code: string;
      readonly message: string;
      readonly detail?: string;
    };

/** Either way the host has done what it could, and opens no project any more: it can be ended. */
export type ServicesQuiesceOutcome =
  | { readonly status: 'quiesced' }
  /** Something could not be finished or saved. */
  | { readonly status: 'failed'; readonly messages: readonly string[] };
