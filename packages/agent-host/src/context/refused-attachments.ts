// A locked PDF or a broken picture refuses every request that holds it. Sent again with each further message, it would
// end the chat for good.

import { failureOfAnswer } from '../contract/failure-diagnostic.ts';
import type { History } from '../contract/history.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import { isPersonsMessage } from '../contract/whose-words.ts';
import { durableAttachmentsOf } from './attachment-budget.ts';

/** Providers name the file, its kind or the place of its block. */
const namesFile = /image|picture|pdf|document|file|media|attachment/i;
const refusalsOfContent: ReadonlySet<number | undefined> = new Set([400, 413, 415, 422]);

/**
 * The messages whose attachments came with a request that was refused for one of them. They count once the person has
 * said something else: until then, the same request may be tried again.
 */
export function refusedAttachments(history: History): ReadonlySet<string> {
  const refused = new Set<string>();
  let unseen: string[] = [];
  for (const message of history.slice(0, history.findLastIndex(isPersonsMessage))) {
    if (message.role === 'assistant') {
      if (isRefusedForFile(message)) for (const id of unseen) refused.add(id);
      else if (message.metadata?.stopReason !== 'error') unseen = [];
    } else if (durableAttachmentsOf(message).length > 0) {
      unseen.push(message.id);
    }
  }
  return refused;
}

function isRefusedForFile(answer: ProviderMessage): boolean {
  const failure = failureOfAnswer(answer);
  return (
    failure !== undefined &&
    refusalsOfContent.has(failure.status) &&
    namesFile.test(failure.message)
  );
}
