/*
 * Puts together what one middleware gets to work with during an operation: kernel services, its
 * own logger and options, the dependencies and a state. The state lives in a closure that starts
 * from an empty record with each runtime, so nothing carries over between middleware or operations
 * through it.
 */
import { layOver, type PlainRecord } from '@zorlen/core';
import type { z } from 'zod';
import type { Dependency } from '../contracts/dependencies.ts';
import type { KernelLogger, KernelRuntime } from '../contracts/kernel-runtime.ts';
import type {
  EvaluateMiddlewareRuntime,
  MiddlewareRuntime,
  MiddlewareState,
  ResolvedMiddleware,
} from '../contracts/middleware.ts';

/** The operation that a middleware takes part in. */
export interface MiddlewareOperation {
  readonly runtime: Pick<KernelRuntime, 'signal' | 'tracer' | 'filesystem' | 'compute'>;
  readonly dependencies: readonly Dependency[];
  readonly dependencyHash: string;
  /** Present while a model is built. */
  readonly describe?: EvaluateMiddlewareRuntime['describe'];
}

export function createMiddlewareRuntime(
  { middleware, options }: ResolvedMiddleware,
  { runtime, dependencies, dependencyHash, describe }: MiddlewareOperation,
  logger: KernelLogger,
): MiddlewareRuntime {
  const { signal, tracer, filesystem, compute } = runtime;
  return {
    signal,
    tracer,
    logger,
    filesystem,
    compute,
    state: createMiddlewareState(middleware.stateSchema),
    options,
    dependencies,
    dependencyHash,
    ...(describe && { describe }),
  };
}

/** An update that the schema refuses throws and changes nothing. */
export function createMiddlewareState(schema?: z.ZodObject): MiddlewareState {
  // Top-level members become optional, since the state starts empty and may be filled by several
  // updates. Without a schema nothing is checked.
  const partial = schema?.partial();
  let value: PlainRecord = {};
  return {
    get value() {
      return value;
    },
    update(changes) {
      const merged = layOver(value, changes);
      // Checks the whole state after the change. The result of parse is dropped, so the state
      // keeps the merged values themselves.
      partial?.parse(merged);
      value = merged;
    },
  };
}
