/*
 * Converts Grok's questions into the form the chat asks, and the person's answers back into Grok's
 * reply. The ids given to the questions on the way in are used to find their text again on the way
 * out.
 */
import { resolveAnswers } from '@zorlen/chat';
import type { Answers, Ask, Question } from '@zorlen/chat/questions';
import { isPlainRecord } from '@zorlen/core';
import type { AgentQuestion } from '../dialect.ts';

export function grokQuestionOf(params: unknown, id: string): AgentQuestion {
  const ask = grokAskOf(params, id);
  return {
    ask,
    cancelled: { outcome: 'cancelled' },
    responseOf: (answers) => grokQuestionResponseOf(ask!, answers),
  };
}

/** Grok's own question, as the chat asks it. */
function grokAskOf(params: unknown, id: string): Ask | undefined {
  // A single question may come without a list; then the parameters themselves are read as the
  // question.
  const list = isPlainRecord(params) ? (params.questions ?? [params]) : undefined;
  const questions = (Array.isArray(list) ? list : []).flatMap(
    (one: unknown, index): Question | [] => {
      if (!isPlainRecord(one) || typeof one.question !== 'string' || !one.question) return [];
      const options = (Array.isArray(one.options) ? one.options : []).flatMap((option: unknown) => {
        // An option may be a record with a label or the bare text; empty labels are dropped.
        const label = isPlainRecord(option) ? option.label : option;
        return typeof label === 'string' && label ? { label } : [];
      });
      // Numbered by the place in Grok's list, so if the first entry is unusable, the second is
      // still `q2`.
      return { id: `q${index + 1}`, question: one.question, options };
    },
  );
  return questions.length > 0 ? { id, questions } : undefined;
}

function grokQuestionResponseOf(ask: Ask, answers: Answers | undefined) {
  const resolved = answers?.declined ? [] : resolveAnswers(ask, answers);
  // Declining and giving no answer end the same way, as cancelled.
  if (resolved.length === 0) return { outcome: 'cancelled' } as const;
  const told = resolved.flatMap(({ id, answer, value }) => {
    const question = ask.questions.find((one) => one.id === id)?.question;
    // Grok gets answers under the question's text, always as a list: a single answer `Yes` becomes
    // `["Yes"]`.
    return question === undefined
      ? []
      : [[question, Array.isArray(value) ? value : [answer]] as const];
  });
  return { outcome: 'accepted', answers: Object.fromEntries(told) } as const;
}
