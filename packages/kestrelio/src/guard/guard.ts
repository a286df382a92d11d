import type { BrepId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { _KernelFault } from '../kernel/errors.ts';
import { ext } from '../kernel/module.ts';
import { _isCrash } from '../kernel/native-failures.ts';
import { _isPositive } from '../values/checks.ts';
import { _reprValue } from '../values/text.ts';
import { _decoded } from './bundle.ts';
import type { ProbeRequest } from './requests.ts';
import { _giveUpWorker, _supervisor } from './supervisor.ts';

const DEFAULT_SECONDS = 20;

/** The longest that a guarded step may take. */
export let GUARD_SECONDS = DEFAULT_SECONDS;
/** Whether Booleans are guarded too. Each then takes about twice as long. */
export let GUARD_BOOLEANS = false;

export function setGuardSeconds(seconds: number): void {
  if (!_isPositive(seconds)) {
    throw new RangeError(`setGuardSeconds: the time must be positive, got ${_reprValue(seconds)}`);
  }
  GUARD_SECONDS = seconds;
}

export function setGuardBooleans(isGuarded: boolean): void {
  GUARD_BOOLEANS = isGuarded;
}

/** What one model has set doesn't hold for the next. */
export function resetGuard(): void {
  GUARD_SECONDS = DEFAULT_SECONDS;
  GUARD_BOOLEANS = false;
}

const SIMPLER = 'make the shapes simpler, or work in smaller steps';

/**
 * Runs a kernel step that may crash or never end, and returns the new body that it makes: in the probe worker with the
 * request, or `here` where no worker can run.
 */
export function _isolated(
  operation: string,
  here: () => BrepId,
  request: () => ProbeRequest,
  hint: string,
): BrepId {
  return isolated(operation, here, request, ext.delete_brep, hint) as BrepId;
}

/** Runs a risky step that makes several bodies or other values. `drop` frees a value that comes too late. */
export function _isolatedValue<Value>(
  operation: string,
  here: () => Value,
  request: () => ProbeRequest,
  { drop }: { drop?: (value: Value) => void } = {},
): Value {
  return isolated(operation, here, request, drop) as Value;
}

function isolated<Value>(
  operation: string,
  here: () => Value,
  request: () => ProbeRequest,
  drop?: (value: Value) => void,
  hint?: string,
): unknown {
  const supervisor = _supervisor(operation);
  const answer = supervisor?.run(request(), GUARD_SECONDS);
  if (!answer) {
    if (supervisor) _giveUpWorker('it does not start');
    return _underDeadline(operation, GUARD_SECONDS, here, drop);
  }
  if (answer.type === 'fault') throw new _KernelFault(operation, answer.reason, hint || SIMPLER);
  const read = () => {
    if (answer.type === 'done') return _decoded(answer.bundle);
    throw answer.name === 'RangeError' ? new RangeError(answer.message) : new Error(answer.message);
  };
  return kernelCall(operation, read, hint);
}

let isUnderDeadline = false;

/** Runs a step in this kernel, whose own long loops give up when the time is over. */
export function _underDeadline<Value>(
  operation: string,
  seconds: number,
  step: () => Value,
  drop?: (value: Value) => void,
): Value {
  if (!(seconds > 0) || isUnderDeadline) return step();
  const timeOut = () =>
    new _KernelFault(operation, `the kernel did not finish within ${seconds} s`, SIMPLER, true);
  isUnderDeadline = true;
  ext.set_deadline(seconds);
  try {
    const value = step();
    if (!ext.deadline_passed()) return value;
    try {
      drop?.(value);
    } catch {
      // the time-out is what the person should know
    }
    throw timeOut();
  } catch (error) {
    const isOrdinary = !(error instanceof _KernelFault) && !_isCrash(error);
    throw isOrdinary && ext.deadline_passed() ? timeOut() : error;
  } finally {
    ext.set_deadline(0);
    isUnderDeadline = false;
  }
}
