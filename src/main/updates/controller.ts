/*
 * Carries one release from being found to being installed, both for copies whose backend downloads
 * it and for copies that a package manager replaces. A check asks the backend, `acquire` makes the
 * offer ready, and `install` prepares it, has the work saved, commits and finishes. The variables
 * of the closure are the shared state: `isReady` is true only while `offered` is set,
 * `isInstalling` and `isRestarting` make new checks and installs return at once, and
 * `installsWhenReady` carries a request over to the end of a check. `failed` forgets the release,
 * so the next check starts afresh.
 */
import { messageOf } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { UpdateNews } from '@zorlen/page-channels';
import { UpdateClockError } from './identity/descriptor.ts';
import { isNewerVersion } from './identity/release.ts';
import { StatusPublisher } from './publisher.ts';
import { createCheckSchedule } from './schedule.ts';
import type { ExpectedUpdate, Updater, UpdateOffer } from './status.ts';

/** One way in which copies are installed, and so updated. */
export interface UpdateBackend {
  /** The system's package manager installs releases: there is nothing to download, only to restart into. */
  readonly systemManaged: boolean;
  /** Why this copy gets no updates. */
  readonly disabledReason?: string;
  /** A short code, when this copy's installation is damaged. */
  readonly blockedReason?: string;
  check(): Promise<UpdateOffer | undefined>;
  /** Tells which part is there, from 0 to 1. */
  download(onProgress: (fraction: number) => void): Promise<void>;
  /**
   * A rejection makes the controller forget the release. After success, `release` is called on the
   * result whatever happens in between.
   */
  prepare(): Promise<PreparedInstallation>;
  /** Ends this copy so that the installed release starts. */
  finish(): Promise<void>;
}

export interface PreparedInstallation {
  /** Lets the installation take effect. */
  commit(): Promise<void>;
  /** Gives back what the preparation holds, committed or not. */
  release(): Promise<void>;
}

export interface UpdateControllerOptions {
  readonly backend: UpdateBackend;
  readonly currentVersion: string;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly downloadPage?: string | undefined;
  onNews?(news: UpdateNews): void;
  /** Saves the person's work and calls `commit` before the application restarts; false when it stays open. */
  prepareToInstall(commit: () => Promise<void>): Promise<boolean>;
  /** The one release that is taken, and kept once it is ready. */
  readonly expectedUpdate?: ExpectedUpdate | undefined;
  /** Installs the expected release by itself. */
  readonly installForProbe?: boolean;
  /** Remembers the version, before a release is installed that nobody chose to install at that moment. */
  noteAutoInstall?(version: string): void;
  /** The version of which the last start remembered that, and that doesn't run now. */
  readonly blockedAutoInstallTarget?: string | undefined;
}

const sentences = {
  clock:
    'Qiv couldn’t verify the update because this computer’s date and time look wrong. Check your computer’s date and time, then check again, or download Qiv.',
  damaged:
    'This copy of Qiv can’t update itself because its installation is damaged. Download Qiv and install it again; your projects stay where they are.',
  apt: 'Updates are managed by APT. Automatic installation depends on your administrator’s enrollment, holds and policy.',
  aptReady: 'APT installed a newer Qiv. Restart to start using it; Qiv saves your work first.',
  ready:
    'Saves your work, then restarts to install. Quitting normally leaves the update for later.',
  stayed: 'Qiv stayed open. Finish saving or reviewing active machines, then try again.',
};

/** Updates copies that replace themselves, and those that the system's package manager replaces. */
export function startPlatformUpdateController(options: UpdateControllerOptions): Updater {
  const { backend, currentVersion, log, expectedUpdate } = options;
  const isPinned = expectedUpdate !== undefined;
  let offered: UpdateOffer | undefined;
  let isReady = false;
  let isInstalling = false;
  let isRestarting = false;
  let installsWhenReady = false;
  let pending: Promise<void> | undefined;
  const status = new StatusPublisher({
    ...options,
    // Asked through a function because the flag changes long after the publisher is made.
    isInstallAwaited: () => installsWhenReady,
  });
  // The arrow puts off reading `check`, a constant that is only initialized further down.
  const schedule = createCheckSchedule(() => void check());

  const acquire = async (offer: UpdateOffer): Promise<void> => {
    offered = offer;
    status.offer(offer);
    if (!backend.systemManaged) {
      // A newer release may be replacing one that is ready. If this stayed true, `install` would
      // go straight to `installNow` during the download; now it waits for the running check
      // instead.
      isReady = false;
      status.publish('downloading', `Downloading Qiv ${offer.version}…`);
      await backend.download((fraction) => status.progress(fraction));
    }
    isReady = true;
    schedule.succeeded();
    if (backend.systemManaged) {
      status.publish('ready', sentences.aptReady, { detail: sentences.aptReady });
    } else {
      status.publish('ready', sentences.ready);
    }
  };

  /** A newer release takes the place of the one that is ready. */
  const supersede = async (): Promise<void> => {
    let found: UpdateOffer | undefined;
    try {
      found = await backend.check();
    } catch (error) {
      // A failed look for something newer costs nothing: the ready release stays offered and can
      // still be installed.
      log.log('info', 'updater.supersede-check-failed', { message: messageOf(error) });
      return;
    }
    // An install may have started, or failed and cleared the offer, while the backend was asked,
    // so the state is read again after the await.
    if (isInstalling || isRestarting || !isReady || !offered || !found) return;
    // With 1.2.0 ready, finding 1.2.0 again changes nothing, while 1.3.0 is acquired in its place.
    // If that download fails, the error reaches `failed` and 1.2.0 is given up too.
    if (!isNewerVersion(found.version, offered.version)) return;
    log.log('info', 'updater.superseded', { from: offered.version, version: found.version });
    await acquire(found);
  };

  const lookForRelease = async (): Promise<void> => {
    const { blockedReason, disabledReason, systemManaged } = backend;
    // Damage is reported ahead of any other reason, and in both cases the backend isn't asked at
    // all.
    if (blockedReason) {
      status.publish('disabled', sentences.damaged, { blockedReason });
      return;
    }
    if (disabledReason) {
      status.publish('disabled', disabledReason);
      return;
    }
    status.publish('checking', 'Checking for updates…');
    const offer = await backend.check();
    if (!offer) {
      offered = undefined;
      // A request to install ends with the check that found nothing; otherwise a release found
      // much later would restart the application unexpectedly.
      installsWhenReady = false;
      schedule.succeeded();
      status.offer();
      if (systemManaged) status.publish('system-managed', sentences.apt);
      else status.publish('current', `Qiv ${currentVersion} is up to date.`);
      return;
    }
    if (
      expectedUpdate &&
      (offer.version !== expectedUpdate.version || offer.tag !== expectedUpdate.tag)
    ) {
      // Thrown before `acquire`, so a release other than the expected one is never downloaded.
      // `checkOnce` passes the error to `failed`.
      throw new Error('Qualification update differs from the expected release');
    }
    await acquire(offer);
  };

  const checkOnce = async (): Promise<void> => {
    // A pinned release that is ready stays as it is: no newer one is looked for, and the automatic
    // install below isn't started a second time.
    if (isInstalling || isRestarting || (isReady && isPinned)) return;
    try {
      await (isReady ? supersede() : lookForRelease());
    } catch (error) {
      failed(error);
      return;
    }
    // The flag is read only now, so a request made in the middle of a download counts, and so does
    // its cancellation.
    if (isReady && (installsWhenReady || (options.installForProbe && isPinned))) installByItself();
  };

  const installByItself = (): void => {
    const { version } = offered!;
    if (version !== options.blockedAutoInstallTarget) {
      // Not awaited, so the check settles without waiting for the person's work to be saved. The
      // version is noted just before the commit, not when the install begins.
      void installNow(() => options.noteAutoInstall?.(version));
      return;
    }
    // Another try could restart the application for ever.
    installsWhenReady = false;
    // The release stays ready, so a person can still call `install`, which skips this test and
    // notes no version.
    status.publish(
      'restart-blocked',
      `Installing Qiv ${version} didn’t work the last time. Restart to try again; Qiv saves your work first.`,
    );
  };

  const check = (): Promise<void> => {
    // Callers that come during a check share its promise, so two checks never run side by side.
    // Clearing it in `finally` lets the next call start a new one.
    pending ??= checkOnce().finally(() => {
      pending = undefined;
    });
    return pending;
  };

  const failed = (error: unknown): void => {
    // Readiness, request and offer are dropped together. A leftover request would install the next
    // release unasked, and a ready flag without an offer would break `installByItself`.
    isReady = false;
    installsWhenReady = false;
    offered = undefined;
    status.offer();
    const message = messageOf(error);
    if (error instanceof UpdateClockError) {
      status.publish('error', sentences.clock, { blockedReason: 'clock' });
    } else {
      status.publishFailure(message);
    }
    log.log('warn', 'updater.error', { message });
    schedule.failed();
  };

  const install = async (): Promise<void> => {
    if (isInstalling || isRestarting) return;
    if (!isReady) {
      const canDownload =
        !backend.systemManaged && !backend.disabledReason && !backend.blockedReason;
      // Only copies that download for themselves remember the request. For the others this call
      // just checks and publishes the outcome, such as the reason why updates are disabled.
      if (canDownload && !installsWhenReady) {
        installsWhenReady = true;
        status.publishAgain();
      }
      await check(); // which then installs
      return;
    }
    await installNow();
  };

  const installNow = async (beforeCommit = () => {}): Promise<void> => {
    // Set before the first await, so a second call to `install` returns at once instead of
    // preparing twice.
    isInstalling = true;
    installsWhenReady = false;
    try {
      await installReady(beforeCommit);
    } finally {
      isInstalling = false;
    }
  };

  // Failures have two outcomes. If preparing fails, the release is forgotten; if saving or
  // finishing throws, only `restart-blocked` is published and the release stays ready for another
  // try.
  const installReady = async (beforeCommit: () => void): Promise<void> => {
    let prepared: PreparedInstallation;
    try {
      prepared = await backend.prepare();
    } catch (error) {
      failed(error);
      return;
    }
    try {
      await saveAndCommit(prepared, beforeCommit);
    } catch (error) {
      const message = `Restart paused: ${messageOf(error)}`;
      status.publish('restart-blocked', message);
      log.log('error', 'updater.restart-failed', { message });
    } finally {
      // Runs after a commit as well as after a refusal. Its own failure is only logged, so it
      // can't hide the outcome already published.
      await prepared.release().catch((error: unknown) => {
        log.log('warn', 'updater.release-failed', { message: messageOf(error) });
      });
    }
  };

  const saveAndCommit = async (
    prepared: PreparedInstallation,
    beforeCommit: () => void,
  ): Promise<void> => {
    status.publish('saving', 'Saving your work before restarting…');
    // Wrapped in an object so that even a thrown `undefined` is recognized as a failure.
    let commitFailure: { readonly error: unknown } | undefined;
    const isInstalled = await options.prepareToInstall(async () => {
      try {
        // Comes before the commit so that the version is already noted if the installation goes
        // wrong. If noting it throws, nothing is committed.
        beforeCommit();
        await prepared.commit();
      } catch (error) {
        commitFailure = { error };
        // Thrown again so that `prepareToInstall` learns of the failure. The recorded copy tells a
        // failed commit from a person who chose to stay when the result is false.
        throw error;
      }
    });
    if (isInstalled) {
      status.publish('restarting', 'Reopening your workspace…');
      await backend.finish();
      // `isInstalling` is cleared as soon as this returns; from then on this flag holds off checks
      // and installs. If `finish` rejects it stays false, and another try is possible.
      isRestarting = true;
    } else if (commitFailure) {
      failed(commitFailure.error);
    } else {
      status.publish('restart-blocked', sentences.stayed);
    }
  };

  return {
    news: () => status.news(),
    phase: () => status.phase,
    check,
    install,
    // Withdraws only the wish to install. A running download goes on and ends as a ready release.
    cancelInstall() {
      if (!installsWhenReady) return;
      installsWhenReady = false;
      status.publishAgain();
    },
    // Stops the schedule; a check or download already under way isn't interrupted.
    close: () => schedule.stop(),
  };
}
