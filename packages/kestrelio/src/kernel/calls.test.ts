/*
 * Checks what kernelCall makes of the things a step can throw. Most cases throw a prepared error
 * through failureOf, which hands back what came out so that its fields can be compared, and a few
 * let the real kernel refuse a value. The cases share one loaded kernel and its trace, which
 * kernelCall clears before each step. The memory cases fake the failure, so nothing has to be used
 * up.
 */
import assert from 'node:assert/strict';
import { afterEach, describe, test, vi } from 'vitest';
import { kernelCall } from './calls.ts';
import { KernelError, ModelingError, _KernelFault } from './errors.ts';
import { ext, k } from './module.ts';
import { _crashOf, _isCrash } from './native-failures.ts';

// The spy on reserve sits on the shared k.runtime. Left in place, it would make every later
// kernelCall fail as out of memory.
afterEach(() => vi.restoreAllMocks());

/**
 * Gives undefined when the step succeeds, so a failure that doesn't happen breaks the assertions
 * that follow.
 */
function failureOf(step: () => unknown, hint?: string): unknown {
  try {
    kernelCall('Box', step, hint);
  } catch (error) {
    return error;
  }
  return undefined;
}

const throws = (error: unknown) => () => {
  throw error;
};

const trap = Object.assign(new Error('unreachable'), { name: 'RuntimeError' });

describe('a failed step', () => {
  test('is told with the operation, the kernel’s words, its status and the hint', () => {
    const error = failureOf(() => k.curve_evaluate(-1, 0), 'draw it first') as KernelError;
    assert.ok(error instanceof KernelError && error instanceof ModelingError);
    assert.deepEqual(
      [error.operation, error.status, error.hint],
      ['Box', 'SM_ERR_INVALID_INPUT', 'draw it first'],
    );
    // KernelError puts the hint in brackets after the detail, because this detail doesn't contain
    // it already.
    assert.ok(error.message.includes(error.detail) && error.message.includes('draw it first'));
    assert.equal(error.trace.at(-1)?.call, 'curve_evaluate');
    assert.equal((error.cause as Error).message, error.detail);
    // The failure above left curve_evaluate in the kernel's trace. A new call clears it before its
    // step runs, so the step reads an empty list.
    assert.deepEqual(
      kernelCall('Box', () => ext.kernel_trace()),
      [],
    );
  });

  test('is told without the hint where the kernel never builds such a thing, and says what to do', () => {
    const refused = new Error('SM_ERR_NOT_SUPPORTED: ellipses do not lean; draw arcs');
    const error = failureOf(throws(refused), 'lean less') as KernelError;
    // The status is read out of the message by its SM_ERR_ prefix, and KernelError drops the hint
    // for this one: "lean less" appears nowhere.
    assert.deepEqual([error.message, error.hint], [`Box: ${refused.message}`, null]);
  });

  test('is told so whatever the kernel calls it', () => {
    const named = Object.assign(new Error('too fine'), { name: 'TessellationError' });
    assert.ok(failureOf(throws(named)) instanceof KernelError);
    // Errors with these names come back as the same object, with neither the operation nor a hint
    // added.
    for (const name of ['BindingError', 'RangeError', 'Note']) {
      const mistake = Object.assign(new Error('wrong'), { name });
      assert.equal(failureOf(throws(mistake)), mistake);
    }
  });

  test('passes through when it is the caller’s mistake, or known already', () => {
    for (const error of [
      new TypeError('a'),
      new RangeError('b'),
      new KernelError('cut', 'c'),
      'd',
    ]) {
      // Identity matters here: the KernelError keeps its own operation "cut" instead of being
      // wrapped as "Box", and a thrown string stays a string.
      assert.equal(failureOf(throws(error)), error);
    }
    // The fault counts as timed out because its reason starts with "the kernel did not finish";
    // other wording would get it wrapped.
    const late = new _KernelFault('shell', 'the kernel did not finish in 60 s', 'try less');
    assert.equal(failureOf(throws(late), 'a hint'), late);
  });

  test('tells what a native exception means', () => {
    // The prefix is the kernel call's name, not "Box": the wrapper around create_box adds it, and
    // kernelCall lets a RangeError through.
    assert.throws(() => kernelCall('Box', () => k.create_box([0, 0, 0], 0, 1, 1)), {
      name: 'RangeError',
      message: 'create_box: A size or another value is zero or too small (Standard_DomainError)',
    });
  });

  test('of the worker keeps its reason as the hint', () => {
    const fault = new _KernelFault('shell', 'the kernel crashed (unreachable)', 'make it thicker');
    const error = failureOf(throws(fault)) as KernelError;
    // The hint is the fault's message after the first ": ", so "shell: " is cut off and both
    // reason and advice remain.
    assert.equal(error.hint, 'the kernel crashed (unreachable); make it thicker');
    assert.ok(_isCrash(fault) && _isCrash(error));
  });

  test('that broke the kernel is a crash', () => {
    const error = failureOf(throws(trap), 'use a smaller radius') as KernelError;
    assert.equal(error.detail, 'the kernel crashed (unreachable)');
    assert.match(error.hint!, /^the kernel crashed .*; use a smaller radius$/);
    // After a trap the kernel isn't asked for its trace.
    assert.deepEqual(error.trace, []);
    assert.ok(_isCrash(error) && _isCrash(trap) && _crashOf(trap) instanceof KernelError);
    const other = new KernelError('cut', 'no result');
    assert.ok(!_isCrash(other) && _crashOf(other) === other);
  });
});

describe('memory', () => {
  const hint =
    'the kernel ran out of memory: dispose() parts you no longer need, or let the event loop run so that the garbage collector frees them';

  test('that is used up stops a step before it starts', () => {
    vi.spyOn(k.runtime, 'reserve').mockReturnValue(false);
    const step = vi.fn<() => void>();
    const error = failureOf(step) as KernelError;
    assert.deepEqual([error.status, error.hint], ['SM_ERR_OUT_OF_MEMORY', hint]);
    // The reservation is made before the step is called, so a refusal leaves nothing half done.
    assert.equal(step.mock.calls.length, 0);
  });

  test('that ends within a step is told with what helps', () => {
    const text = 'SM_ERR_OUT_OF_MEMORY: the kernel ran out of memory (bad_alloc)';
    // The status found in the text decides before the caller's hint is looked at, so "a hint"
    // gives way to the advice about memory.
    const error = failureOf(throws(new Error(text)), 'a hint') as KernelError;
    assert.deepEqual(
      [error.detail, error.status, error.hint],
      [text, 'SM_ERR_OUT_OF_MEMORY', hint],
    );
  });
});
