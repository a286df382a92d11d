import type { StreamFn } from '@earendil-works/pi-agent-core';
import { normalizeContext } from '@earendil-works/pi-ai';

type StreamArguments = Parameters<StreamFn>;

/** One call of the model, as the agent loop makes it. */
export interface ModelCallRequest {
  readonly model: StreamArguments[0];
  readonly context: Parameters<typeof normalizeContext>[0];
  readonly options: StreamArguments[2];
}

export type ModelStream = Awaited<ReturnType<StreamFn>>;

/** Sees each call of the model. It may change it, answer it, or pass it on to `next`. */
export type ModelCallMiddleware = (
  request: ModelCallRequest,
  next: (request: ModelCallRequest) => Promise<ModelStream>,
) => Promise<ModelStream>;

/** The first of the list sees a call first, and the last one hands it to the base. */
export function composeModelCallMiddleware(
  base: StreamFn,
  middleware: readonly ModelCallMiddleware[],
): StreamFn {
  const innermost = async ({ model, context, options }: ModelCallRequest) =>
    base(model, normalizeContext(context), options);
  const chain = middleware.reduceRight<typeof innermost>(
    (next, handle) => (request) => handle(request, next),
    innermost,
  );
  return (model, context, options) => chain({ model, context, options });
}
