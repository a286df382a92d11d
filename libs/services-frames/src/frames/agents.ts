import type { Asked, QuestionRow } from '../asked.ts';
import type { PermissionRequest } from '../page-requests.ts';

/** The frame comes also when nobody is signed in, then without a credential. */
export interface AgentHostConfiguration {
  readonly type: 'agent-host-configuration';
  /** Where the agents' model calls go. "" when there is nowhere. */
  readonly gateway: string;
  /** Calls go right below the gateway's address, though it has no path. */
  readonly callsAtRoot?: true;
  /** A token of the maker's account, or a key of the person's own. */
  readonly credential?: {
    readonly type: 'token' | 'key';
    readonly value: string;
    /** The person whose token it is, where that is known. Chats name them beside the calls that the token paid for. */
    readonly account?: string;
  };
  /** The maker's cloud, also where model calls go elsewhere. */
  readonly cloud?: {
    readonly origin: string;
    /** Absent while nobody is signed in. */
    readonly token?: string;
    /** The person whose token it is. It stays the same when they sign in again. */
    readonly account?: string;
  };
  /** "funded" calls are charged to the account. */
  readonly funding?: 'funded' | 'unfunded';
}

/** The coding agents of other makers that can be started on this computer. */
export interface OutsideAgents {
  readonly type: 'outside-agents';
  /** The agents, as `@zorlen/external-agents` describes them. */
  readonly agents: readonly object[];
}

export type AgentFramesToHost =
  | Asked<
      'agent-host-release',
      { workspaceRoot: string; projectId: string; attachmentGeneration?: number }
    >
  | Asked<'working-chats'>
  | Asked<'permissions', PermissionRequest>;

export type AgentFramesToMain =
  | Asked<'agent-host-released'>
  | Asked<'agent-host-release-failed', { message: string }>
  /** The chats whose agents work. New ones may have no title yet. */
  | Asked<'working-chats-answered', { titles: readonly string[] }>
  | Asked<'permissions-answered', { mode?: string }>
  | Asked<'permissions-failed', { message: string }>
  | {
      readonly type: 'revision-engine-failed';
      readonly code: string;
      readonly message: string;
      readonly detail?: string;
    };

export const agentQuestions = {
  'agent-host-release': {
    answered: 'agent-host-released',
    failed: 'agent-host-release-failed',
    countedAs: 'agent-host-release',
    late: 'The desktop agent host release timed out.',
    work: 'releasing a project',
  },
  'working-chats': {
    answered: 'working-chats-answered',
    countedAs: 'working-chats',
    late: 'The desktop agent host did not say whether an agent is working.',
  },
  permissions: {
    answered: 'permissions-answered',
    failed: 'permissions-failed',
    countedAs: 'permissions',
    late: 'The desktop services host did not answer the permission request.',
    work: 'answering a permission request',
  },
} as const satisfies Record<string, QuestionRow>;
