import type { Approve, ShellRunRequest } from '@zorlen/chat';
import { canonicalJson, codeOf, sha256Hex } from '@zorlen/core';

/** "ask" has the person approve each command that leaves the project, "bypass" runs them without asking. */
export type PermissionMode = 'ask' | 'bypass';

/** What one command asks the person to approve. */
export interface ShellApprovalPayload {
  readonly shell: 'bash' | 'powershell';
  readonly command: string;
  /** From the project folder; "" is that folder itself. */
  readonly cwd: string;
  readonly access: ShellAccessRequest;
}

export interface ShellAccessRequest {
  readonly read: readonly string[];
  readonly write: readonly string[];
  readonly domains: readonly string[];
  /** The agent's own words. */
  readonly reason: string;
}

export interface GivenApproval {
  readonly approvedBy: 'person' | 'bypass';
  /** The chat's mode at the moment of the decision. */
  readonly mode: PermissionMode;
}

export type ApprovalDecision =
  | ({ readonly status: 'approved' } & GivenApproval)
  /** The command stays in the project. */
  | { readonly status: 'not-needed' }
  | { readonly status: 'access-denied' | 'cancelled' | 'approval-unavailable' };

export interface AgreedBefore {
  /** The mode of the run's chat. */
  readonly permissionModeOf?: (runId: string) => Promise<PermissionMode | undefined>;
  /** Whether the person has allowed so much to all commands of the run's chat. */
  readonly isAllowedInChat?: (runId: string, access: Omit<ShellAccessRequest, 'reason'>) => boolean;
}

/**
 * Whether a command may run: by what the person has said of it, else by the mode of the chat, else by asking. The
 * sandbox keeps a command that wants nothing else in the project, so that one needs no answer.
 */
export async function decide(
  { runId, approve }: Pick<ShellRunRequest, 'runId' | 'approve'>,
  payload: ShellApprovalPayload,
  { permissionModeOf, isAllowedInChat }: AgreedBefore = {},
): Promise<ApprovalDecision> {
  const key = await shellApprovalKey(payload);
  const currentMode = async () => (await permissionModeOf?.(runId)) ?? 'ask';
  const decisionOf = async (outcome: string): Promise<ApprovalDecision> => {
    if (outcome === 'approved') {
      return { status: 'approved', approvedBy: 'person', mode: await currentMode() };
    }
    return { status: outcome === 'denied' ? 'access-denied' : 'cancelled' };
  };

  const earlier = await approve?.recall(key);
  if (earlier) return decisionOf(earlier.resolution.outcome);
  if ((await currentMode()) === 'bypass') {
    return { status: 'approved', approvedBy: 'bypass', mode: 'bypass' };
  }
  const { read, write, domains } = payload.access;
  if (read.length + write.length + domains.length === 0) return { status: 'not-needed' };
  if (isAllowedInChat?.(runId, payload.access)) return decisionOf('approved');
  if (!approve) return { status: 'approval-unavailable' };
  try {
    return await decisionOf((await ask(approve, key, payload)).outcome);
  } catch (error) {
    if (codeOf(error) === 'APPROVAL_UNAVAILABLE') return { status: 'approval-unavailable' };
    throw error;
  }
}

function ask(approve: Approve, key: string, payload: ShellApprovalPayload) {
  return approve({ key, prompt: shellApprovalPrompt(payload), payload: { ...payload } });
}

/**
 * A key that is equal for calls that do the same. The agent makes its call again after the answer, and may word the reason
 * differently then.
 */
async function shellApprovalKey({ access, ...action }: ShellApprovalPayload): Promise<string> {
  const { reason: _, ...asked } = access;
  const text = canonicalJson({ ...action, access: asked } as never);
  return `shell:${await sha256Hex(new TextEncoder().encode(text))}`;
}

/** Longer commands are shown whole beside the prompt. */
const promptCommandLimit = 2000; // characters

export function shellApprovalPrompt({ shell, command, cwd, access }: ShellApprovalPayload): string {
  const { read, write, domains, reason } = access;
  const list = (title: string, names: readonly string[]) =>
    names.length > 0 ? [`${title}: ${names.join(', ')}`] : [];
  const shown =
    command.length > promptCommandLimit ? `${command.slice(0, promptCommandLimit)}…` : command;
  return [
    `Run ${shell === 'powershell' ? 'PowerShell' : 'Bash'} in ${cwd || 'the project folder'}:`,
    shown,
    ...list('Read', read),
    ...list('Write', write),
    ...list('Network', domains),
    `The agent says: ${reason}`,
  ].join('\n');
}
