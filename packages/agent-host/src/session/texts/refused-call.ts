import { reminderText } from './reminder.ts';

/** Tells the model what a server had against a call, as its tools tell it elsewhere. */
export function refusedCallText(refusal: string): string {
  return reminderText(
    `A tool call in your last answer was refused before the tool saw it, and nothing of that answer was done: ${refusal}`,
  );
}
