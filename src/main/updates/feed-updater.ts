/*
 * Checks a JSON feed for a newer release and announces it, without downloading or installing
 * anything. The schedule or a caller starts `check`, which reads the feed, lets `availableUpdate`
 * judge it and publishes the result. `offered` keeps the last release found, so that later checks
 * and offline spells don't take it out of sight.
 */
import { messageOf } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { UpdateNews } from '@zorlen/page-channels';
import { availableUpdate } from './identity/feed.ts';
import type { UpdateTarget } from './identity/feed.ts';
import { StatusPublisher } from './publisher.ts';
import { createCheckSchedule } from './schedule.ts';
import type { ExpectedUpdate, Updater, UpdateOffer } from './status.ts';

export interface FeedUpdaterOptions {
  readonly currentVersion: string;
  readonly target: UpdateTarget;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly downloadPage?: string | undefined;
  onNews?(news: UpdateNews): void;
  /** Reads a small JSON document. */
  read(url: string): Promise<unknown>;
  isOnline(): boolean;
  readonly expectedUpdate?: ExpectedUpdate | undefined;
}

/** Tells of new releases to copies that were unpacked by hand: the person downloads them in the same way. */
export function startDesktopUpdater(options: FeedUpdaterOptions): Updater {
  const { currentVersion, target, log, expectedUpdate } = options;
  const { channel, platform, arch, origin } = target;
  // For production on linux and x64 this ends in `/latest/production/linux-x64.json`.
  const feedUrl = `${origin}/latest/${channel}/${platform}-${arch}.json`;
  let offered: UpdateOffer | undefined;
  let pending: Promise<void> | undefined;
  const status = new StatusPublisher({ ...options, isInstallAwaited: () => false });
  const schedule = createCheckSchedule(() => void check());

  // Keeps the local offer and the publisher's offer the same; setting one alone would let them
  // drift apart.
  const hold = (offer: UpdateOffer | undefined) => {
    offered = offer;
    status.offer(offer);
  };
  const tellOffer = ({ version }: UpdateOffer) => {
    status.publish('available', `Qiv ${version} is available. Download it to update this copy.`);
  };

  const checkOnce = async (): Promise<void> => {
    // What is on offer stays in sight.
    if (!offered) status.publish('checking', 'Checking for updates…');
    const offer = availableUpdate(await options.read(feedUrl), currentVersion, target);
    // Without an expected release this is true for every offer, which is why the condition below
    // also asks for `expectedUpdate`. An empty offer is no mismatch: it means that nothing newer
    // is out yet.
    const isOther =
      offer?.version !== expectedUpdate?.version || offer?.tag !== expectedUpdate?.tag;
    if (offer && expectedUpdate && isOther) {
      throw new Error('Qualification update differs from the expected release');
    }
    // Logs a release once, not at each check that finds it again. This has to come before `hold`,
    // which overwrites the version compared here.
    if (offer && offer.version !== offered?.version) {
      const { version } = offer;
      log.log('info', 'updater.available', { version, current: currentVersion, channel, feedUrl });
    }
    hold(offer);
    schedule.succeeded();
    if (offer) tellOffer(offer);
    else status.publish('current', `Qiv ${currentVersion} is up to date (${channel}).`);
  };

  const failed = (error: unknown): void => {
    const message = messageOf(error);
    // Being offline says nothing about the release, so a known offer is shown again rather than
    // dropped, and the schedule isn't told of a failure.
    if (!options.isOnline()) {
      log.log('info', 'updater.postponed', { reason: 'offline', message });
      if (offered) tellOffer(offered);
      else {
        const advice = 'It checks again when you’re back online.';
        status.publish('offline', `Qiv can’t check for updates while offline. ${advice}`);
      }
      return;
    }
    // Once the offer is gone, the next check shows `checking` again and logs the release anew if
    // it finds it.
    hold(undefined);
    status.publishFailure(message);
    log.log('warn', 'updater.error', { message });
    schedule.failed();
  };

  const check = (): Promise<void> => {
    // `failed` handles the rejection before `finally` clears the shared promise, so callers get a
    // settled check rather than the feed's error.
    pending ??= checkOnce()
      .catch(failed)
      .finally(() => {
        pending = undefined;
      });
    return pending;
  };

  return {
    news: () => status.news(),
    phase: () => status.phase,
    check,
    install: check, // nothing here can
    cancelInstall() {},
    close: () => schedule.stop(),
  };
}
