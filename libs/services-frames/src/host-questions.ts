import { codeOf, messageOf } from '@zorlen/core';
import type { QuestionRow } from './asked.ts';
import type { MainToServicesFrame, ServicesToMainFrame } from './frames.ts';
import { agentQuestions } from './frames/agents.ts';
import { machineQuestions } from './frames/machines.ts';
import { programQuestions } from './frames/programs.ts';

/** What the main process asks the services host. */
export const hostQuestions = { ...agentQuestions, ...machineQuestions, ...programQuestions };

export type HostQuestion = keyof typeof hostQuestions;

/** The frame that asks. */
export type HostQuestionFrame<Kind extends HostQuestion = HostQuestion> = Extract<
  MainToServicesFrame,
  { readonly type: Kind }
>;

/** The frame that answers. */
export type HostAnswerFrame<Kind extends HostQuestion = HostQuestion> = Extract<
  ServicesToMainFrame,
  { readonly type: (typeof hostQuestions)[Kind]['answered'] }
>;

type FieldsOf<Frame> = Omit<Frame, 'type' | 'requestId'>;

/** How the services host answers each question. */
export type HostAnswers = {
  readonly [Kind in HostQuestion]: (
    question: FieldsOf<HostQuestionFrame<Kind>>,
    requestId: string,
  ) => Promise<FieldsOf<HostAnswerFrame<Kind>>>;
};

export function isHostQuestion(frame: MainToServicesFrame): frame is HostQuestionFrame {
  return Object.hasOwn(hostQuestions, frame.type);
}

/** Answers a question, or tells why there is no answer. Rejects where the question has no frame for that. */
export async function answerHostQuestion(
  question: HostQuestionFrame,
  answers: HostAnswers,
  post: (frame: ServicesToMainFrame) => void,
): Promise<void> {
  const { type, requestId, ...asked } = question;
  const { answered, failed, failureCode }: QuestionRow = hostQuestions[type];
  const reply = (type: string, fields: object) =>
    post({ type, requestId, ...fields } as ServicesToMainFrame);
  try {
    reply(answered, await answers[type](asked as never, requestId));
  } catch (error) {
    if (!failed) throw error;
    const code = failureCode && (codeOf(error) ?? failureCode);
    reply(failed, { message: messageOf(error), ...(code && { code }) });
  }
}
