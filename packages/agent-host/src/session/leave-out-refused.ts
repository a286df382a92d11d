import { isEqual } from '@zorlen/core';
import type { LeftOut, ModelRefusals } from '../context/refused-attachments.ts';
import { failureAmong } from '../contract/failure-diagnostic.ts';
import type { History } from '../contract/history.ts';
import { wordsOfOverflow } from '../gateway/errors.ts';
import type { ModelCallMiddleware } from './model-call-middleware.ts';

/** Sends a request that was refused for its pictures or documents again at once, without them. */
export function leaveOutRefused({
  refusals,
  history,
  lessen,
  tell,
}: {
  readonly refusals: ModelRefusals;
  /** The history as the chat keeps it. */
  readonly history: () => Promise<History>;
  /** The messages to send, without what is refused. */
  readonly lessen: () => Promise<ModelMessages>;
  /** Hears what the model answers without. */
  readonly tell: (leftOut: LeftOut) => void;
}): ModelCallMiddleware {
  let told: LeftOut | undefined;
  return async (request, next) => {
    const forget: (() => void)[] = [];
    let stream = await next(request);
    while (true) {
      const answer = await stream.result();
      const isRefusal = answer.stopReason === 'error' && answer.content.length === 0;
      // What is too long is mended by a shorter chat.
      const isTooLong = wordsOfOverflow(answer) !== undefined;
      const failure = isRefusal && !isTooLong ? failureAmong(answer.diagnostics) : undefined;
      const lesson = failure && refusals.learn(failure, await history());
      if (!lesson) {
        // It wasn't for the attachments, when the model doesn't answer without them either.
        if (isRefusal) for (const one of forget) one();
        const leftOut = isRefusal ? undefined : refusals.leftOutOf(await history());
        if (leftOut && !isEqual(leftOut, told)) tell(leftOut);
        told = leftOut ?? told;
        return stream;
      }
      forget.push(lesson);
      stream = await next({ ...request, context: { messages: await lessen() } });
    }
  };
}

type ModelMessages = Parameters<Parameters<ModelCallMiddleware>[1]>[0]['context']['messages'];
