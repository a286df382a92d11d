/*
 * Gives a page a port to a terminal in one of its projects, or a refusal with a code, a message
 * and a way to recover. The handler first needs a usable request id, since without one no reply
 * could be matched; such a request is only logged. After that, connect checks the root's form,
 * then whether it is trusted, and only then asks the broker. It returns its refusals as values,
 * and post delivers either result.
 */
import { isAbsolute } from 'node:path';
import { isPlainRecord, messageOf } from '@zorlen/core';
import type { Shell, ShellPort, ShellWindow } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { terminalOpenChannel, terminalPortTag } from '@zorlen/page-channels';
import type { TerminalAnswer } from '@zorlen/page-channels';
import { terminalRefusals, type TerminalRefusal } from '@zorlen/types';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import { ServicesQuiescingError } from '../brokers/services/services.ts';
import type { ServicesBroker } from '../brokers/services/services.ts';

export interface TerminalRelayOptions {
  readonly shell: Pick<Shell, 'on'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly registry: Pick<ProjectRootRegistry, 'isTrusted'>;
  readonly services: Pick<ServicesBroker, 'connect'>;
}

/**
 * Both limits are inclusive and count string length: an id of 100 passes, and one of 101 doesn't.
 */
const requestIdCharacters = 100;
const rootCharacters = 4096;

const quitting: TerminalRefusal = {
  code: 'sandbox-unavailable',
  message: 'Qiv is quitting and starts no new Terminal.',
  recovery: 'Reopen Qiv, then start the Terminal.',
};
const unreachable: TerminalRefusal = {
  code: 'sandbox-unavailable',
  message: 'Qiv could not reach its shell service.',
  recovery: 'Restart Qiv, then start the Terminal.',
};

/** Gives pages ports to the terminals of their projects, or tells them why not. */
export function registerTerminalRelay(options: TerminalRelayOptions): void {
  const { shell, log } = options;
  shell.on(terminalOpenChannel, (page, payload) => {
    const { requestId, projectRoot, signInTo } = isPlainRecord(payload) ? payload : {};
    if (
      typeof requestId !== 'string' ||
      requestId === '' ||
      requestId.length > requestIdCharacters
    ) {
      return log.log('warn', 'terminal.invalid-request');
    }
    const answer = connect(options, page, projectRoot, signInTo);
    // A refusal is recognised by its `code` alone, so a port must not have a property of that
    // name.
    if ('code' in answer) post(page, { requestId, refusal: answer });
    else post(page, { requestId }, answer);
  });
}

function connect(
  { log, registry, services }: TerminalRelayOptions,
  page: ShellWindow,
  projectRoot: unknown,
  signInTo: unknown,
): ShellPort | TerminalRefusal {
  // The form comes first, so that the registry and the log see only absolute paths of limited
  // length.
  if (!isRoot(projectRoot)) return terminalRefusals.invalidFrame;
  if (!registry.isTrusted(projectRoot)) {
    log.log('warn', 'terminal.untrusted-root', { projectRoot });
    return terminalRefusals.notAdmitted;
  }
  try {
    // The window's id is taken from the page that asked, not from its payload. A `signInTo` that
    // isn't a string is left out rather than refused.
    return services.connect('terminal', {
      projectRoot,
      windowId: String(page.id),
      ...(typeof signInTo === 'string' && { signInTo }),
    });
  } catch (error) {
    // Quitting isn't logged as a failure. For other errors, the page gets a fixed text and the log
    // the message.
    if (error instanceof ServicesQuiescingError) return quitting;
    log.log('error', 'terminal.connect-failed', { message: messageOf(error) });
    return unreachable;
  }
}

/**
 * The type is tested first, as the later tests need a string. What counts as absolute depends on
 * the platform.
 */
function isRoot(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= rootCharacters &&
    !value.includes('\0') &&
    isAbsolute(value)
  );
}

function post(page: ShellWindow, answer: TerminalAnswer, port?: ShellPort): void {
  try {
    page.post(terminalPortTag, answer, port ? [port] : []);
  } catch {
    port?.close(); // so that the terminal ends with the page
  }
}
