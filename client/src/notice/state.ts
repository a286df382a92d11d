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
  notice.value = { message, actions };
}

/** Says that something is done. It goes by itself, as there is nothing left to do about it. */
export function showConfirmation(message: string): void {
  const shown: Notice = { message, actions: [] };
  notice.value = shown;
  setTimeout(() => {
    if (notice.value === shown) closeNotice();
  }, CONFIRMATION_MILLISECONDS);
}

export function closeNotice(): void {
  notice.value = undefined;
}
