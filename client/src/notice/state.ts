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

/** Tells the person something that has no place of its own. It stays until it is closed. */
export function showNotice(message: string, ...actions: readonly NoticeAction[]): void {
  showForNow(message, ...actions);
}

/** Tells something that may end by itself: the returned function takes it back. */
export function showForNow(message: string, ...actions: readonly NoticeAction[]): () => void {
  const shown: Notice = { message, actions };
  notice.value = shown;
  return () => {
    if (notice.value === shown) closeNotice();
  };
}

/** Says that something is done. It goes by itself, as there is nothing left to do about it. */
export function showConfirmation(message: string): void {
  setTimeout(showForNow(message), CONFIRMATION_MILLISECONDS);
}

export function closeNotice(): void {
  notice.value = undefined;
}
