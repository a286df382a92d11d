import { recordDigestOf } from '@zorlen/core';
import type {
  MachineActionIntent,
  MachineRefusal,
  MachineRequester,
} from '@zorlen/runtime/machines';

const APPROVAL_LIFETIME = 5 * 60 * 1000; // milliseconds; after that the machine may stand otherwise

interface Approval {
  readonly decision: 'approve' | 'deny';
  readonly inputDigest: string;
  readonly approvedBy: MachineRequester;
  /** When the approval ends, by a clock that nobody can set back. */
  readonly deadline: number;
}

export interface ApprovalRequest {
  readonly machineId: string;
  readonly operationId: string;
  readonly intent: MachineActionIntent;
}

/** What people allowed the agent to do: one control, with exactly these values, once. */
export class Approvals {
  readonly #approvals = new Map<string, Approval>();
  readonly #uptime: () => number;

  constructor(uptime: () => number = () => performance.now()) {
    this.#uptime = uptime;
  }

  /** Keeps a person's decision, and tells for how many milliseconds it counts. */
  decide(
    request: ApprovalRequest,
    { decision, approvedBy }: Pick<Approval, 'decision' | 'approvedBy'>,
  ): number {
    const uptime = this.#uptime();
    for (const [id, approval] of this.#approvals) {
      if (approval.deadline <= uptime) this.#approvals.delete(id);
    }
    const deadline = uptime + APPROVAL_LIFETIME;
    const inputDigest = digestOf(request);
    this.#approvals.set(request.operationId, { decision, inputDigest, approvedBy, deadline });
    return APPROVAL_LIFETIME;
  }

  /** Gives who approved, and what uses the approval up once the command is sent. */
  take(
    request: ApprovalRequest,
    label: string,
  ): MachineRefusal | { readonly approvedBy: MachineRequester; readonly consume: () => void } {
    const { operationId } = request;
    const approval = this.#approvals.get(operationId);
    const refuse = (message: string) =>
      ({ code: 'MACHINE_ACTION_APPROVAL_REQUIRED', message }) as const;
    if (!approval || approval.deadline <= this.#uptime()) {
      return refuse(`A person must approve “${label}” in Qiv first.`);
    }
    if (approval.inputDigest !== digestOf(request)) {
      return refuse(`The approval of “${label}” was for other values. Ask a person again.`);
    }
    if (approval.decision === 'deny') {
      this.#approvals.delete(operationId);
      return refuse(`A person declined “${label}”.`);
    }
    const consume = () => {
      this.#approvals.delete(operationId);
    };
    return { approvedBy: approval.approvedBy, consume };
  }
}

function digestOf({ machineId, intent }: ApprovalRequest): string {
  const { componentId, action, version, expectedRunId, parameters } = intent;
  return recordDigestOf({
    machineId,
    intent: { componentId, action, version, expectedRunId, parameters },
  });
}
