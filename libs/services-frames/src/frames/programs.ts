import type { Asked, QuestionRow } from '../asked.ts';

/** What the person's login shell adds to the environment. The host starts no programs before it comes. */
export interface LoginEnvironment {
  readonly type: 'login-environment';
  readonly variables: Readonly<Record<string, string>>;
}

export type ProgramFramesToHost = Asked<'terminal-sessions', { attemptId?: string }>;
export type ProgramFramesToMain = Asked<'terminal-sessions-answered', { sessions: number }>;

export const programQuestions = {
  'terminal-sessions': {
    answered: 'terminal-sessions-answered',
    countedAs: 'terminal-sessions',
    late: 'The desktop shell service did not say whether a Terminal is running.',
  },
} as const satisfies Record<string, QuestionRow>;
