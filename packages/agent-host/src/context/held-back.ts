// What a provider holds back for what it is about. Its filter reads the whole chat anew with each message, so that one
// refused wish would end the chat for good.

import { failureOfAnswer } from '../contract/failure-diagnostic.ts';
import type { History } from '../contract/history.ts';
import { isPersonsMessage } from '../contract/whose-words.ts';

const aboutContent =
  /holds this answer back|polic(?:y|ies)|safety|moderation|flagged|content_?filter/i;

/** What DeepSeek, Alibaba and Moonshot say. They refuse pictures with the same words. */
const aboutRisk = /content exists risk|inappropriate content|considered high risk/i;

/** Whether a refusal is for what the request is about, and for no file as such. */
export function isAboutContent(message: string): boolean {
  return aboutContent.test(message);
}

/** Whether a refusal may be for what somebody has said before. */
export function mayBeHeldBack(message: string): boolean {
  return isAboutContent(message) || aboutRisk.test(message);
}

/** The messages that were new in a request that was held back, as far as the person has said something else since. */
export function heldBackIn(history: History): readonly string[] {
  const heldBack: string[] = [];
  let latest: string[] = []; // since the last answer
  let isHeldBack = false;
  for (const message of history) {
    if (message.role === 'assistant') {
      const { stopReason } = message.metadata ?? {};
      // Stopped before a word, it doesn't tell that the request was taken.
      if (stopReason === 'error' || (stopReason === 'aborted' && message.content.length === 0)) {
        isHeldBack ||= mayBeHeldBack(failureOfAnswer(message)?.message ?? '');
        continue;
      }
      latest = [];
      isHeldBack = false;
    } else if (isHeldBack && isPersonsMessage(message)) {
      heldBack.push(...latest);
      latest = [];
      isHeldBack = false;
    }
    if (message.role === 'user' || message.role === 'tool-output') latest.push(message.id);
  }
  return heldBack;
}
