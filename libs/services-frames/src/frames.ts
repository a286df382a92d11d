// Every frame that passes between the main process and the services host, on the host's parent port.
// A frame with a `requestId` is answered by one with the same id.

/** What pages and other processes can reach in the services host, each over a port of its own. */
export type ServicesConcern =
  | 'agentHost'
  | 'runtimeFileSystem'
  | 'machines'
  | 'nodeFs'
  | 'terminal';

type Asked<Type extends string, Fields = unknown> = {
  readonly type: Type;
  readonly requestId: string;
} & Readonly<Fields>;

type PermissionOperation =
  | 'chat-mode'
  | 'set-chat-mode'
  | 'seed-chat'
  | 'remove-chat'
  | 'default-mode'
  | 'set-default-mode';

/** The first three kinds are stored, and sent again to each services host that starts later. */
export type MainToServicesFrame =
  | { readonly type: 'trusted-roots'; readonly roots: readonly string[] }
  | { readonly type: 'import-grants'; readonly grants: readonly unknown[] }
  | {
      readonly type: 'agent-host-configuration';
      readonly gateway: string;
      readonly credential?: string;
    }
  /** The host's end of the connection travels beside it. */
  | {
      readonly type: 'concern';
      readonly concern: ServicesConcern;
      readonly context?: Readonly<Record<string, string>>;
    }
  | Asked<'machines-streaming'>
  | Asked<'terminal-sessions', { attemptId?: string }>
  | Asked<
      'agent-host-release',
      { workspaceRoot: string; projectId: string; attachmentGeneration?: number }
    >
  | Asked<'machine-binding-complete', { ceremonyId: string; address?: string; accessCode?: string }>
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
  | Asked<
      'permissions',
      { operation: PermissionOperation; projectRoot: string; chatId?: string; mode?: string }
    >;

export type NativeKernelPreparation =
  | { status: 'ready'; kernel: string }
  | { status: 'failed'; code: string; message: string };

export type ServicesToMainFrame =
  | Asked<'runtime-port', { workspaceRoot: string }>
  /** The host no longer waits for the answer; a lease made for the request is let go. */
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
  | { readonly type: 'quiesced'; readonly status: string; readonly [detail: string]: unknown }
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
