/*
 * Starts the updater and ties it to the window. News from the updater goes to the pages that have
 * loaded and then to the recovery window, while pages that ask get the same news through their
 * requests. Both ways pass through one function that adds the advice about an outdated version, so
 * what is pushed and what is asked for agree. Saving and quitting before an installation are left
 * to the connected window.
 */
import type { UpdateNews } from '@zorlen/page-channels';
import { programFolder, version } from '../../version.ts';
import { updaterFailureSignal } from '../diagnostics/desktop-signals.ts';
import { answerUpdates, tellUpdateNews } from '../requests/updates.ts';
import { packagedChannel } from '../updates/identity/packaged-channel.ts';
import { admitRouteQualificationProbe } from '../updates/qualification/admit-probe.ts';
import { startUpdater } from '../updates/start-updater.ts';
import type { Updater } from '../updates/status.ts';
import { defaultUserData } from '../settings.ts';
import type { ConnectedWindow } from './connect-main-window.ts';
import type { Foundation } from './start.ts';

export interface ConnectedUpdater extends Updater {
  /** Tells in the window that another version lies on the disk than the one that runs. */
  tellOutdated(advice: string): void;
}

/** Updates save the person's work through the window, and are shown in it. */
export function connectUpdater(
  { settings, args, shell, log, report, health }: Foundation,
  { mainWindow, refreshRecovery, prepareToInstall, quit }: ConnectedWindow,
): ConnectedUpdater {
  const { updateOrigin, releasesPage, downloadPage, modelKey } = settings;
  const probe = admitRouteQualificationProbe({
    args,
    userData: settings.userData,
    defaultUserData: defaultUserData(),
    programFolder,
    version,
    environment: process.env,
  });
  const channel = packagedChannel(programFolder) ?? 'production';
  // Kept here because the updater's own news doesn't carry it. Until advice is given, or when it
  // is empty, news passes through unchanged.
  let outdated: string | undefined;
  const withAdvice = (news: UpdateNews) => (outdated ? { ...news, outdated } : news);
  const updater = startUpdater({
    expectedUpdate: probe?.expectedUpdate,
    programFolder,
    version,
    environment: process.env,
    updateOrigin,
    releasesPage,
    downloadPage,
    log: {
      log(level, event, detail) {
        log.log(level, event, detail);
        // Each entry is logged first; just those that yield a signal are reported as well.
        const signal = updaterFailureSignal(event, detail, { channel, version });
        if (signal) report(signal);
      },
    },
    onNews(news) {
      tellUpdateNews(mainWindow.pagesThatCanSave(), withAdvice(news));
      refreshRecovery();
    },
    prepareToInstall,
    quit,
    // The stage moves to this value when the main window's page has loaded.
    isHealthy: () => health.stage() === 'home-ready',
    noteAutoInstall: health.noteAutoInstall,
    blockedAutoInstallTarget: health.blockedAutoInstallTarget,
    restartEnvironment: modelKey ? { QIV_MODEL_KEY: modelKey } : {},
  });
  // The later property replaces the updater's own news, so the advice is added at the moment of
  // asking.
  answerUpdates(shell, { ...updater, news: () => withAdvice(updater.news()) });
  return {
    ...updater,
    tellOutdated(advice) {
      outdated = advice;
      tellUpdateNews(mainWindow.pagesThatCanSave(), withAdvice(updater.news()));
    },
  };
}
