import { RenderAbortedError } from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import { formatOcExceptionMessage } from './failure-messages.ts';
import { formatOcRuntimeError } from './failures.ts';
import { startOcct } from './fixtures/start-occt.ts';
import type { Bindings } from './instance.ts';

const oc = await startOcct();

// The message is matched before the type: in the last row its words win, although the type is
// known too.
test.for([
  ['', '', 'KernelError: Unknown kernel error'],
  ['Some_Failure', 'no luck', 'KernelError: Some_Failure: no luck'],
  ['Some_Failure', '', 'KernelError: Some_Failure'],
  ['Standard_NullObject', '', 'KernelError: A shape is empty (Standard_NullObject)'],
  [
    'Standard_NullObject',
    'Standard_OutOfRange: 9',
    'KernelError: An index lies outside of its list (Standard_OutOfRange: 9)',
  ],
] as const)('a failure of type "%s" with the text "%s"', ([typeName, rawMessage, message]) => {
  expect(formatOcExceptionMessage(typeName, rawMessage)).toBe(message);
});

/**
 * Also returns the result of a call that doesn't throw, so a missing failure shows up in the
 * expectation that follows.
 */
function thrownBy(call: () => unknown): unknown {
  try {
    return call();
  } catch (error) {
    return error;
  }
}

const kernelIssue = { code: 'KERNEL_BINDING_FAILED', type: 'kernel', severity: 'error' };
const runtimeIssue = { code: 'RUNTIME', type: 'runtime', severity: 'error' };

test('what an operation throws becomes an issue', () => {
  const native = thrownBy(() => new oc.gp_Dir(0, 0, 0));
  expect(formatOcRuntimeError(native, oc)).toMatchObject({
    ...kernelIssue,
    message: expect.stringMatching(/^KernelError: .*zero norm/),
  });
  // A size that is no number leads native code out of its memory. The formatter knows such a
  // breakdown by the error's name, RuntimeError.
  const trap = thrownBy(() => {
    const box = new oc.BRepPrimAPI_MakeBox(NaN, 1, 1).Shape();
    oc.ReplicadMeshExtractor.mesh(box, 0.1, 0.3);
  });
  expect(formatOcRuntimeError(trap, oc)).toMatchObject({
    ...kernelIssue,
    message: 'KernelError: OpenCascade broke down: memory access out of bounds',
  });
  // These bindings can read native exceptions themselves, so 5 counts as a value that a model
  // threw, not as an address.
  expect(formatOcRuntimeError(5, oc)).toEqual({ ...runtimeIssue, message: '5', stackFrames: [] });
  const aborted = new RenderAbortedError();
  expect(formatOcRuntimeError(aborted, oc)).toEqual({
    ...runtimeIssue,
    message: aborted.message,
    stackFrames: [],
  });
});

test.each([
  ['new oc.gp_Pnt_3(1, 2, 3)', 'gp_Pnt'],
  ['new oc.gp_Trsf().SetTranslation_1()', 'SetTranslation'],
])('"%s", as scripts for other builds say it, is told its name here', (call, name) => {
  // Run from text, because the type checker would refuse the numbered names.
  const thrown = thrownBy(() => new Function('oc', call)(oc) as unknown);
  expect(formatOcRuntimeError(thrown, oc).message).toMatch(
    new RegExp(`_\\d is not a \\w+\\. Here it is "${name}": the arguments choose the overload\\.$`),
  );
});

test('a build that throws addresses is asked what lies there', () => {
  // Disposing of the failure removes it, so address 64 can be read only once.
  const failures: Record<number, object> = {
    64: {
      ExceptionType: () => 'Standard_NullObject',
      what: () => '',
      GetStackString: () => 'at fillet',
      [Symbol.dispose]() {
        delete failures[64];
      },
    },
  };
  // Without getExceptionMessage, a number is taken for an address.
  const addresses = {
    OCJS: { getStandard_FailureData: (pointer: number) => failures[pointer] },
  } as unknown as Bindings;
  expect(formatOcRuntimeError(64, addresses)).toMatchObject({
    ...kernelIssue,
    message: 'KernelError: A shape is empty (Standard_NullObject)',
    stack: 'at fillet',
  });
  // The address now leads to nothing, so decoding fails and the message falls back to the code.
  // The error brings its own stack, from which the frames come.
  const again = Object.assign(new Error('thrown natively'), { excPtr: 64 });
  expect(formatOcRuntimeError(again, addresses)).toMatchObject({
    ...kernelIssue,
    message: 'KernelError: Unknown kernel error (code 64)',
    stackFrames: expect.arrayContaining([expect.anything()]),
  });
});
