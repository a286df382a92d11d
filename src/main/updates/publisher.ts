import type { UpdateNews, UpdatePhase, UpdateStatus } from '@zorlen/page-channels';

export interface PublisherOptions {
  onNews?(news: UpdateNews): void;
  readonly downloadPage?: string | undefined;
  isInstallAwaited(): boolean;
}

type Offered = Pick<UpdateStatus, 'releasePage' | 'version'>;

/** Keeps the latest status, which every change replaces by a whole new one. */
export class StatusPublisher {
  readonly #options: PublisherOptions;
  #offered: Offered = {};
  #status: UpdateStatus;
  #message = 'Checking the updater…';
  #progress: number | undefined;

  constructor(options: PublisherOptions) {
    this.#options = options;
    this.#status = { revision: 0, phase: 'checking', ...this.#downloadPage() };
  }

  get phase(): UpdatePhase {
    return this.#status.phase;
  }

  news(): UpdateNews {
    const installsWhenReady = this.#options.isInstallAwaited();
    const progress = this.#progress === undefined ? {} : { progress: this.#progress };
    return { ...this.#status, message: this.#message, installsWhenReady, ...progress };
  }

  /** The release that the next status tells of, if any. */
  offer({ version, releasePage }: Offered = {}): void {
    this.#offered = { ...(version && { version }), ...(releasePage && { releasePage }) };
  }

  publish(
    phase: UpdatePhase,
    message: string,
    extras: Pick<UpdateStatus, 'blockedReason' | 'detail'> = {},
  ): void {
    const revision = this.#status.revision + 1;
    this.#status = { revision, phase, ...this.#offered, ...this.#downloadPage(), ...extras };
    this.#message = message;
    this.#progress = undefined;
    this.#options.onNews?.(this.news());
  }

  publishFailure(reason: string): void {
    const advice = 'Check again to retry.';
    this.publish('error', `Update failed: ${reason.replace(/\.$/, '')}. ${advice}`);
  }

  /** Tells which part of the release is there, from 0 to 1. */
  progress(fraction: number): void {
    const hundredths = Math.floor(fraction * 100);
    if (hundredths === this.#progress) return;
    this.#progress = hundredths;
    this.publishAgain();
  }

  /** Tells the same once more, since what isn't part of it has changed. */
  publishAgain(): void {
    this.#status = { ...this.#status, revision: this.#status.revision + 1 };
    this.#options.onNews?.(this.news());
  }

  #downloadPage(): Pick<UpdateStatus, 'downloadPage'> {
    const { downloadPage } = this.#options;
    return downloadPage ? { downloadPage } : {};
  }
}
