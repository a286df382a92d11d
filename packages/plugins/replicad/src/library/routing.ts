import type { OperationHooks, StepRequest } from './operation-hooks.ts';

export type Call = (this: unknown, ...args: unknown[]) => unknown;
export type Answer = (hooks: OperationHooks, receiver: unknown, args: unknown[]) => unknown;

// The library is one for the whole process, and so is who answers for it.
let hooks: OperationHooks | undefined;
let isInLibrary = false;

/** Lets the hooks answer what the work calls of the library. */
export async function answerOperations<Result>(
  answering: OperationHooks,
  work: () => Promise<Result>,
): Promise<Result> {
  hooks = answering;
  try {
    return await work();
  } finally {
    hooks = undefined;
  }
}

/** Makes a function of the library whose calls by model code are answered. What the library calls itself just runs. */
export function answered(name: string, call: Call, answer: Answer): Call {
  const calls = {
    [name](this: unknown, ...args: unknown[]) {
      if (!hooks || isInLibrary) return Reflect.apply(call, this, args);
      isInLibrary = true;
      try {
        return answer(hooks, this, args);
      } finally {
        isInLibrary = false;
      }
    },
  };
  return calls[name]!;
}

/** Runs a step of the operation that runs, or gives what an earlier run of the step gave. */
export function answerStep(request: StepRequest): unknown {
  return hooks ? hooks.step(request) : request.compute();
}

/** Which call of the running model made a solid. */
export function originOf(solid: object): number | undefined {
  return hooks?.originOf(solid);
}

/** A callback that the library was given: what it calls is answered too. */
export function asModelCode<Args extends unknown[], Result>(
  callback: (...args: Args) => Result,
): (...args: Args) => Result {
  return (...args) => {
    const wasInLibrary = isInLibrary;
    isInLibrary = false;
    try {
      return callback(...args);
    } finally {
      isInLibrary = wasInLibrary;
    }
  };
}
