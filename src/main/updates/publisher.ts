import type { UpdateNews, UpdatePhase, UpdateStatus } from '../../preload/update-channels.ts';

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

  constructor(options: PublisherOptions) {
    this.#options = options;
    this.#status = { revision: 0, phase: 'checking', ...this.#downloadPage() };
  }

  get phase(): UpdatePhase {
    return this.#status.phase;
  }

  news(): UpdateNews {
    const installsWhenReady = this.#options.isInstallAwaited();
    return { ...this.#status, message: this.#message, installsWhenReady };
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
    this.#options.onNews?.(this.news());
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
