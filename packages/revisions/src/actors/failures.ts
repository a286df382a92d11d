import { codeOf, CodedError, messageOf } from '@zorlen/core';
import type { CheckoutEffects } from '../workflows/effects.ts';

type Effect = (input: never, signal: AbortSignal) => Promise<unknown>;

/** Gives the failures of saves reasons that a person can do something about, and tells the log what was behind them. */
export function withReasons(
  effects: CheckoutEffects,
  warn: (message: string, error: unknown) => void,
): CheckoutEffects {
  const explained = Object.entries(effects).map(([name, effect]: [string, Effect]) => [
    name,
    async (input: never, signal: AbortSignal) => {
      try {
        return await effect(input, signal);
      } catch (error) {
        if (signal.aborted) throw error;
        warn('The files could not be saved.', new Error(causesOf(error).join(' ')));
        throw inPlainWords(error);
      }
    },
  ]);
  return Object.fromEntries(explained) as CheckoutEffects;
}

/** What systems say in their own words, and in those of programs. */
const reasons: readonly (readonly [said: RegExp, reason: string])[] = [
  [/ENOSPC|No space left on device|not enough space/i, 'The disk is full.'],
  [/EDQUOT|quota exceeded/i, 'Your quota on this disk is used up.'],
  [/EROFS|Read-only file system/i, 'This disk can only be read.'],
  [
    /is a bare repository/,
    'This folder is where a project is kept for several computers. To work on it, open an empty folder, and choose this one there under “Backup”.',
  ],
  [/EACCES|EPERM|Permission denied/i, 'Qiv may not write to the project’s folder ".git".'],
];

export function inPlainWords(error: unknown): CodedError {
  return new CodedError(codeOf(error) ?? '', reasonOf(error), { cause: error });
}

/** The reason in plain words, or the message where there are none. */
export function reasonOf(error: unknown): string {
  const said = causesOf(error).join('\n');
  return reasons.find(([pattern]) => pattern.test(said))?.[1] ?? messageOf(error);
}

function causesOf(error: unknown): string[] {
  const texts: string[] = [];
  for (let cause = error; cause !== undefined && texts.length < MAX_CAUSES;) {
    texts.push(messageOf(cause));
    cause = cause instanceof Error ? cause.cause : undefined;
  }
  return texts;
}

const MAX_CAUSES = 5;
