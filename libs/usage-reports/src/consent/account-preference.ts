import { requestPrivacy } from './privacy.ts';

/** What the signed-in person has told the account service about reports. */
export class AccountPreference {
  readonly #source: Parameters<typeof requestPrivacy>[0];
  readonly #now: () => number;
  #principal: string | undefined;
  #allowed: boolean | undefined;
  #readAt = 0;
  #reading: Promise<void> | undefined;

  constructor(source: Parameters<typeof requestPrivacy>[0], now: () => number) {
    this.#source = source;
    this.#now = now;
  }

  allowedFor(principal: string): boolean | undefined {
    return principal === this.#principal ? this.#allowed : undefined;
  }

  /** Settles when the reading under way has ended. */
  get settled(): Promise<void> | undefined {
    return this.#reading;
  }

  /** Reads it for whoever is signed in now, unless it was read a short while ago. */
  load(principal: string, authorization: string): void {
    if (principal === this.#principal && this.#now() - this.#readAt < fresh) return;
    if (principal !== this.#principal) this.#allowed = undefined;
    this.#principal = principal;
    this.#readAt = this.#now();
    const reading = this.#read(principal, authorization).finally(() => {
      if (this.#reading === reading) this.#reading = undefined;
    });
    this.#reading = reading;
  }

  forget(): void {
    this.#principal = undefined;
    this.#allowed = undefined;
  }

  async #read(principal: string, authorization: string): Promise<void> {
    const allowed = await requestPrivacy(this.#source, authorization).catch(() => undefined);
    if (this.#principal === principal) this.#allowed = allowed;
  }
}

const fresh = 60_000; // milliseconds: whoever changes their mind on the web is heard soon
