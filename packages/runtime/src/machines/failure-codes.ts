/*
 * Keeps the refusal codes in one constant list from which the type, the zod schema and the guard
 * all follow, so a code added there reaches all three.
 */
import { z } from 'zod';

/** What a machine or its host refuses with. Callers tell refusals apart by these, people read the message. */
export const machineFailureCodes = [
  'MACHINE_UNAVAILABLE',
  'MACHINE_ACTION_UNSUPPORTED',
  'MACHINE_ACTION_UNDECLARED',
  'MACHINE_ACTION_UNTESTED',
  'MACHINE_ACTION_BUSY',
  'MACHINE_ACTION_RUN_ACTIVE',
  'MACHINE_ACTION_INTERLOCK',
  'MACHINE_ACTION_PROMPT_STALE',
  'MACHINE_ACTION_PARAMETERS_INVALID',
  'MACHINE_ACTION_PRECONDITION_FAILED',
  'MACHINE_ACTION_PERSON_REQUIRED',
  'MACHINE_ACTION_APPROVAL_REQUIRED',
  'MACHINE_ACTION_PROVIDER_REJECTED',
  'MACHINE_HOLD_ENDED',
  'MACHINE_OPERATION_ID_CONFLICT',
  'MACHINE_OPERATIONS_LOG_CORRUPT',
  'MACHINE_JOB_UNSUPPORTED',
  'MACHINE_JOB_ARTIFACT_INVALID',
  'MACHINE_PREPARATION_FAILED',
] as const;

export type MachineFailureCode = (typeof machineFailureCodes)[number];

export const machineFailureCodeSchema = z.enum(machineFailureCodes);

/**
 * Takes any value, such as the code of a caught error; only an exact match counts, and undefined
 * gives false.
 */
export function isMachineFailureCode(code: unknown): code is MachineFailureCode {
  // Widened because `includes` on the tuple would accept only its own codes.
  return (machineFailureCodes as readonly unknown[]).includes(code);
}
