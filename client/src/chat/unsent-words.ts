import { isPlainRecord } from '@zorlen/core';

export interface Unsent {
  readonly chatId: string;
  readonly text: string;
  /** The branch on which the agent is to work, for a chat that is still to begin. */
  readonly branch?: string | undefined;
  /** Whether there are files with these words, or in place of them. */
  readonly hasFiles?: boolean;
}

const MAX_CHARACTERS = 100_000; // the browser keeps some millions in all, and others need them

/** The last words of a project that weren't sent. They outlast the window. */
export class UnsentWords {
  readonly #key: string;

  constructor(projectRoot: string) {
    this.#key = `qiv.unsent:${projectRoot}`;
  }

  read(): Unsent | undefined {
    try {
      const stored: unknown = JSON.parse(localStorage.getItem(this.#key) ?? '');
      if (!isPlainRecord(stored)) return undefined;
      const { chatId, text, branch } = stored;
      if (typeof chatId !== 'string' || typeof text !== 'string') return undefined;
      return { chatId, text, ...(typeof branch === 'string' && { branch }) };
    } catch {
      return undefined;
    }
  }

  /** A chat without words leaves those of another one alone. */
  keep(unsent: Unsent): void {
    const { length } = unsent.text;
    if ((length === 0 && !unsent.hasFiles) || length > MAX_CHARACTERS)
      return this.forget(unsent.chatId);
    try {
      localStorage.setItem(this.#key, JSON.stringify(unsent));
    } catch {
      // The browser has no room left. The words last as long as the window.
    }
  }

  forget(chatId: string): void {
    if (this.read()?.chatId === chatId) localStorage.removeItem(this.#key);
  }
}
