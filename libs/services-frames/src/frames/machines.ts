import type { Asked, QuestionRow } from '../asked.ts';
import type { MachineBinding } from '../page-requests.ts';

export type MachineFramesToHost =
  /** During a quit review the request id is that of the attempt. */
  | Asked<'machines-streaming'>
  | Asked<'machine-binding-complete', MachineBinding>
  | { readonly type: 'machines-resume'; readonly attemptId: string };

export type MachineFramesToMain =
  | Asked<
      'machines-streaming-answered',
      { machines: readonly { machineId: string; name: string }[] }
    >
  | Asked<'machine-binding-completed', { outcome: unknown }>
  | Asked<'machine-binding-complete-failed', { message: string; code: string }>;

export const machineQuestions = {
  'machines-streaming': {
    // Unanswered, the person is told that nobody knows. An empty list would be a guess.
    answered: 'machines-streaming-answered',
    countedAs: 'machines-streaming',
    late: 'The desktop machine host did not say whether a program is streaming.',
  },
  'machine-binding-complete': {
    answered: 'machine-binding-completed',
    failed: 'machine-binding-complete-failed',
    failureCode: 'MACHINE_BINDING_FAILED',
    countedAs: 'machine-binding',
    late: 'The desktop machine binding timed out.',
    work: 'binding a machine',
  },
} as const satisfies Record<string, QuestionRow>;
