import { isEqual } from '@zorlen/core';
import type { LeftOut, ModelRefusals } from '../context/refused-attachments.ts';
import { failureAmong, type RunFailure } from '../contract/failure-diagnostic.ts';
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
  /** The refusals that another fault followed, before it was known whether the model answers without the files. */
  let untried: RunFailure[] = [];
  return async (request, next) => {
    const learned: RunFailure[] = [];
    const forget: (() => void)[] = [];
    const learn = async (failure: RunFailure): Promise<boolean> => {
      const lesson = refusals.learn(failure, await history());
      if (!lesson) return false;
      learned.push(failure);
      forget.push(lesson);
      return true;
    };
    const askWithout = async () => next({ ...request, context: { messages: await lessen() } });
    for (const failure of untried) await learn(failure);
    let stream = await (learned.length > 0 ? askWithout() : next(request));
    while (true) {
      const answer = await stream.result();
      const isRefusal = answer.stopReason === 'error' && answer.content.length === 0;
      // What is too long is mended by a shorter chat.
      const isTooLong = wordsOfOverflow(answer) !== undefined;
      const failure = isRefusal && !isTooLong ? failureAmong(answer.diagnostics) : undefined;
      if (!failure || !(await learn(failure))) {
        // It wasn't for the attachments, when the model doesn't answer without them either.
        if (isRefusal) for (const one of forget) one();
        untried = isRefusal ? learned : [];
        const leftOut = isRefusal ? undefined : refusals.leftOutOf(await history());
        if (leftOut && !isEqual(leftOut, told)) tell(leftOut);
        told = leftOut ?? told;
        return stream;
      }
      stream = await askWithout();
    }
  };
}

type ModelMessages = Parameters<Parameters<ModelCallMiddleware>[1]>[0]['context']['messages'];
