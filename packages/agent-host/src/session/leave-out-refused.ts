import type { ModelRefusals } from '../context/refused-attachments.ts';
import { failureAmong } from '../contract/failure-diagnostic.ts';
import type { History } from '../contract/history.ts';
import type { ModelCallMiddleware } from './model-call-middleware.ts';

/** Sends a request that was refused for its pictures or documents again at once, without them. */
export function leaveOutRefused({
  refusals,
  history,
  lessen,
}: {
  readonly refusals: ModelRefusals;
  /** The history as the chat keeps it. */
  readonly history: () => Promise<History>;
  /** The messages to send, without what is refused. */
  readonly lessen: () => Promise<ModelMessages>;
}): ModelCallMiddleware {
  return async (request, next) => {
    const forget: (() => void)[] = [];
    let stream = await next(request);
    while (true) {
      const { stopReason, content, diagnostics } = await stream.result();
      const isRefusal = stopReason === 'error' && content.length === 0;
      const failure = isRefusal ? failureAmong(diagnostics) : undefined;
      const lesson = failure && refusals.learn(failure, await history());
      if (!lesson) {
        // It wasn't for the attachments, when the model doesn't answer without them either.
        if (isRefusal) for (const one of forget) one();
        return stream;
      }
      forget.push(lesson);
      stream = await next({ ...request, context: { messages: await lessen() } });
    }
  };
}

type ModelMessages = Parameters<Parameters<ModelCallMiddleware>[1]>[0]['context']['messages'];
