/*
 * Words the reminder that the previous turn broke off. The cause picks the opening sentence, then
 * isMereStop and the counts of calls choose between three texts: the opening alone, a note that no
 * tool ran, or a warning that things may have changed. The longer two are broken into short lines
 * before reminderText puts its tags around them.
 */
import type { InterruptCause } from '../recovery-reminder.ts';
import { reminderText } from './reminder.ts';

const LINE_LENGTH = 80;

const beginnings: Readonly<Record<InterruptCause, string>> = {
  USER_INTERRUPTED: 'The previous turn was interrupted by the user.',
  CLIENT_DISCONNECTED: 'The previous turn was cut short.',
  STREAM_ERROR: 'The previous turn ended with a stream error.',
};

export function interruptRecoveryText({
  cause,
  completed,
  interrupted,
  isMereStop,
}: {
  readonly cause: InterruptCause;
  /** How many calls were completed. */
  readonly completed: number;
  readonly interrupted: number;
  /** Whether nothing was lost by the interruption. */
  readonly isMereStop: boolean;
}): string {
  // "Your last answer was cut off" would be taken for the one before, whose tools did run.
  if (isMereStop) return reminderText(beginnings[cause]);
  if (completed + interrupted === 0) {
    return reminderText(
      wrapped(`${beginnings[cause]} Your last answer was cut off, and no tool ran for it.`),
    );
  }
  const happened =
    `${beginnings[cause]} ${completed} tool call(s) completed successfully and ${interrupted} were cancelled before they finished. ` +
    'Tools that change state (file writes, edits, deletes) may have partly run.';
  const advice =
    'Verify the current state of any file or resource that you were working on with read_file, list_directory and evaluate_model ' +
    'before you decide whether to repeat, adjust or skip the cancelled work. Do not assume that the cancelled tools left the system unchanged.';
  // Each part is wrapped by itself, since wrapped splits at spaces alone and would count a blank
  // line into the length of a word.
  return reminderText(`${wrapped(happened)}\n\n${wrapped(advice)}`);
}

/**
 * Fills lines greedily: a word joins the line if that stays within 80 characters. A word longer
 * than that stands uncut on a line of its own.
 */
function wrapped(text: string): string {
  const lines = [''];
  for (const word of text.split(' ')) {
    const line = lines.at(-1)!;
    if (line === '') lines[lines.length - 1] = word;
    else if (line.length + 1 + word.length > LINE_LENGTH) lines.push(word);
    else lines[lines.length - 1] = `${line} ${word}`;
  }
  return lines.join('\n');
}
