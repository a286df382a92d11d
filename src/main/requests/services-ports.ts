/*
 * Answers a page's request for a port to one of the services with either the port or an error
 * code, both on the same channel. The handler reads the request, connect picks the broker for the
 * concern, and the type of its result decides the reply: a string is a refusal, anything else is
 * the port to hand over. What the brokers throw also becomes a refusal. The request's id goes into
 * both kinds of reply, so that the page can match them.
 */
import { isPlainRecord } from '@zorlen/core';
import type { Shell, ShellPort, ShellWindow } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import {
  rendererServicesConcerns,
  servicesConnectChannel,
  servicesPortTag,
} from '@zorlen/page-channels';
import type { RendererServicesConcern, ServicesPortAnswer } from '@zorlen/page-channels';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import type { GeometryBroker } from '../brokers/geometry/geometry-broker.ts';
import { ServicesQuiescingError } from '../brokers/services/services.ts';
import type { ServicesBroker } from '../brokers/services/services.ts';
import { readTextRecord } from '../brokers/text-record.ts';

export interface ServicesPortOptions {
  readonly shell: Pick<Shell, 'on'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly registry: Pick<ProjectRootRegistry, 'isTrusted'>;
  readonly services: Pick<ServicesBroker, 'connect'>;
  readonly geometry: Pick<GeometryBroker, 'connectMeasurement'>;
}

type Context = Readonly<Record<string, string>>;

/**
 * The element type includes undefined only so that `has` accepts a missing mode. It is no member,
 * so a request without a mode is refused.
 */
const computeModes: ReadonlySet<string | undefined> = new Set(['off', 'memory', 'durable']);

/** Gives pages ports to the application's services, or tells them why not. */
export function answerServicesPorts(options: ServicesPortOptions): void {
  const { shell, log, registry, services, geometry } = options;

  shell.on(servicesConnectChannel, (page, payload) => {
    const { requestId, concern, context } = isPlainRecord(payload) ? payload : {};
    if (typeof requestId !== 'string') return; // there is nothing to answer to
    try {
      const answer = connect(page, concern, context);
      if (typeof answer === 'string') refuse(page, requestId, answer);
      else page.post(servicesPortTag, { requestId } satisfies ServicesPortAnswer, [answer]);
    } catch (error) {
      // Quitting is an expected state and logged as "info". For other errors the page gets a bare
      // code, while the details stay in the log.
      if (error instanceof ServicesQuiescingError) {
        log.log('info', 'services.connect-refused-quiescing', { concern });
        refuse(page, requestId, 'services.quiescing');
      } else {
        log.log('error', 'services.connect-failed', error);
        refuse(page, requestId, 'services.connect-failed');
      }
    }
  });

  /** Gives the port or the refusal. */
  function connect(page: ShellWindow, concern: unknown, payload: unknown): ShellPort | string {
    // Narrowing the concern lets the switch below do without a default, so a concern that is added
    // to the type needs a case there.
    if (!isRendererServicesConcern(concern)) {
      log.log('error', 'services.unknown-concern', { concern });
      return 'services.unknown-concern';
    }
    const context = readTextRecord('Desktop shell: services context', payload);
    switch (concern) {
      case 'agentHost':
        // `??` connects only when there is no refusal, so no agent host is asked for before its
        // root and mode have passed.
        return refusalOf(context) ?? services.connect(concern, context);
      case 'nodeFs':
        // The owner comes after the spread, so it wins over one that the page sends: page 4 with
        // an importOwner of "9" still gets "4".
        return services.connect(concern, { ...context, importOwner: String(page.id) });
      case 'exactMeasurement':
        return geometry.connectMeasurement();
      case 'machines':
        return services.connect(concern, context);
    }
  }

  // The root is judged first, so a request that is wrong in both respects is told of the root
  // alone.
  function refusalOf({ workspaceRoot = '', computeMode }: Context): string | undefined {
    if (!registry.isTrusted(workspaceRoot)) {
      log.log('error', 'services.untrusted-root', { concern: 'agentHost', workspaceRoot });
      return 'services.untrusted-root';
    }
    if (computeModes.has(computeMode)) return undefined;
    log.log('error', 'services.invalid-compute-mode', { computeMode });
    return 'services.invalid-compute-mode';
  }
}

function isRendererServicesConcern(concern: unknown): concern is RendererServicesConcern {
  return (rendererServicesConcerns as readonly unknown[]).includes(concern);
}

/**
 * Nothing may be thrown from here, as the handler also calls this inside its own catch, for
 * instance after posting a port has failed.
 */
function refuse(page: ShellWindow, requestId: string, error: string): void {
  try {
    page.post(servicesPortTag, { requestId, error } satisfies ServicesPortAnswer);
  } catch {
    // The page is gone, and nobody waits.
  }
}
