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

/** Updates save the person's work through the window, and are shown in it. */
export function connectUpdater(
  { settings, args, shell, log, report, health }: Foundation,
  { mainWindow, refreshRecovery, prepareToInstall, quit }: ConnectedWindow,
): Updater {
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
        const signal = updaterFailureSignal(event, detail, { channel, version });
        if (signal) report(signal);
      },
    },
    onNews(news) {
      tellUpdateNews(mainWindow.pagesThatCanSave(), news);
      refreshRecovery();
    },
    prepareToInstall,
    quit,
    isHealthy: () => health.stage() === 'home-ready',
    noteAutoInstall: health.noteAutoInstall,
    blockedAutoInstallTarget: health.blockedAutoInstallTarget,
    restartEnvironment: modelKey ? { QIV_MODEL_KEY: modelKey } : {},
  });
  answerUpdates(shell, updater);
  return updater;
}
