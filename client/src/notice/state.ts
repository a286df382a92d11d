import { signal } from '@preact/signals';

export interface Notice {
  readonly message: string;
  readonly actions: readonly NoticeAction[];
}

export interface NoticeAction {
  readonly title: string;
  run(): void;
}

const CONFIRMATION_MILLISECONDS = 8000; // to read a sentence that one didn't expect

export const notice = signal<Notice | undefined>(undefined);

/** Ends of long work that nobody has closed yet. Another notice only covers them. */
let lasting: readonly Notice[] = [];

/** Tells the person something that has no place of its own. It stays until it is closed, or something else is told. */
export function showNotice(message: string, ...actions: readonly NoticeAction[]): void {
  showForNow(message, ...actions);
}

/** Tells something that may end by itself: the returned function takes it back. */
export function showForNow(message: string, ...actions: readonly NoticeAction[]): () => void {
  const shown: Notice = { message, actions };
  notice.value = shown;
  return () => withdrawNotice(shown);
}

/**
 * Tells how something ended that the person has waited for, perhaps while they looked at something else. Until it is closed,
 * it comes back after whatever is told meanwhile. The returned function takes it back.
 */
export function showEnd(message: string, ...actions: readonly NoticeAction[]): () => void {
  const shown: Notice = { message, actions };
  const others = lasting.filter((other) => other.message !== message); // or it would have to be closed twice
  lasting = [...others, shown];
  notice.value = shown;
  return () => withdrawNotice(shown);
}

/** Says that something is done. It goes by itself, as there is nothing left to do about it. */
export function showConfirmation(message: string): void {
  setTimeout(showForNow(message), CONFIRMATION_MILLISECONDS);
}

export function closeNotice(): void {
  const shown = notice.peek();
  if (shown) withdrawNotice(shown);
}

/** Takes a notice back, also one that another covers. */
function withdrawNotice(told: Notice): void {
  lasting = lasting.filter((other) => other !== told);
  if (notice.peek() === told) notice.value = lasting.at(-1);
}
