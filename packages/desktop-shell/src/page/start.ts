import { WAY_ON } from '../pages/old-link.ts';
import type { Boot, BoxContent, PathQuestion } from '../pages/protocol.ts';
import { runHandler } from '../wire/run-handler.ts';
import { dialWebSocket } from '../wire/web-socket-link.ts';
import { Bridge } from './bridge.ts';
import { answerMain } from './answer-main.ts';
import { carryStorage } from './carry-storage.ts';
import { holdWindow } from './hold-window.ts';
import { showMessageBox } from './message-box.ts';
import { openLinksOutside } from './outside-links.ts';
import { showPathChooser } from './path-chooser.ts';
import type { ListFolder } from './path-chooser.ts';
import { reportPlace } from './report-place.ts';
import { endOrReload } from './lost-page.ts';
import { continueSplash } from './splash.ts';

// The first script of every document. The parser stands still until it has run, so that the page's
// own scripts find the bridge and what the preload script exposed.

const KEY_IN_HASH = /^(.*)#~k=([0-9a-f]+)$/; // the route may have a fragment too
const KEY = 'qiv.key'; // in sessionStorage, which belongs to this window and outlives a reload

if (window === window.top) startPage();

function startPage(): void {
  continueSplash();
  // The document before may have taken the key of the address while this one was on its way.
  const boot = swapKey(takeKeyFromAddress()) ?? swapKey(sessionStorage.getItem(KEY));
  if (!boot) {
    document.write(`<p>${WAY_ON}</p>`);
    window.stop();
    return;
  }
  sessionStorage.setItem(KEY, boot.key);

  const bridge = connectBridge(boot);
  document.addEventListener('DOMContentLoaded', () => {
    bridge.ready();
    reportPlace(bridge);
  });
  const { storage } = boot;
  if (storage) {
    runHandler(() => carryStorage(storage, (values) => bridge.send('~keep-storage', values)));
  }
  openLinksOutside(bridge);
  followNewLinks();
  answerQuestions(bridge);
  if (boot.preload) {
    bridge.expose('qivShell', bridge);
    document.write(`<script src="${boot.preload}"></script>`);
  }
}

function takeKeyFromAddress(): string | undefined {
  const { pathname, search, hash } = location;
  const [, own, key] = KEY_IN_HASH.exec(hash) ?? [];
  if (key) history.replaceState(null, '', pathname + search + own);
  return key;
}

/** A link that is pasted into the tab of an earlier one changes no more than the part that loads nothing. */
function followNewLinks(): void {
  addEventListener('hashchange', () => {
    if (KEY_IN_HASH.test(location.hash)) location.reload();
  });
}

function swapKey(key: string | null | undefined): Boot | undefined {
  if (!key) return undefined;
  const request = new XMLHttpRequest();
  request.open('POST', '/~shell/boot', false); // at once: see above
  request.setRequestHeader('x-qiv-key', key);
  try {
    request.send();
  } catch {
    return undefined; // Qiv has ended, and the browser still had the page
  }
  return request.status === 200 ? (JSON.parse(request.responseText) as Boot) : undefined;
}

function connectBridge(boot: Boot): Bridge {
  const bridge = new Bridge({
    arguments: boot.arguments,
    debug: boot.debug,
    isInOwnBrowser: boot.storage !== undefined,
    dial: (address, end, receiver) => dialWebSocket(address, [end], receiver),
    holdWindow,
    lost: (isReplaced, lastWork) => void endOrReload(boot, isReplaced, lastWork),
  });
  void dialWebSocket(`ws://${location.host}/~shell/bridge`, [boot.key, boot.document], bridge).then(
    (link) => bridge.toMain.connected(link),
  );
  return bridge;
}

function answerQuestions(bridge: Bridge): void {
  const listFolder = (path: string) => bridge.invoke('~list-folder', path);
  answerMain(bridge, '~message-box', (box, signal) => showMessageBox(box as BoxContent, signal));
  answerMain(bridge, '~choose-path', (question) =>
    showPathChooser(question as PathQuestion, listFolder as ListFolder),
  );
  bridge.on('~load', (route) => location.replace(route as string));
  answerMain(bridge, '~copy-text', (text) => navigator.clipboard.writeText(text as string));
}
