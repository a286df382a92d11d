/*
 * Connects a services host to the process that started it: settings come from the environment,
 * frames arrive through the parent port, and the host's own frames leave by it. The order at the
 * end matters: the handler is attached before the port starts, and `started` is sent last, when
 * the host can already receive.
 */
import type { ParentPortMessage } from '@zorlen/rpc';
import { openDiagnosticsLog } from '@zorlen/diagnostics-log';
import type {
  MainToServicesFrame,
  ServicesHostEnvironment,
  ServicesToMainFrame,
} from '@zorlen/services-frames';
import { createServicesHost, type ServicesHostOptions } from './services-host.ts';

/** The port to whoever started this process, whose messages bring further ports. */
export interface ServicesParentPort {
  postMessage(frame: unknown, ports: readonly never[]): void;
  on(event: 'message', handler: (message: ParentPortMessage) => void): unknown;
  start(): void;
}

export interface StartOptions extends Pick<ServicesHostOptions, 'build' | 'parts'> {
  readonly parentPort: ServicesParentPort;
}

/** Makes this process the services host of whoever holds the other end of the port. */
export function startServicesHost({ parentPort, ...options }: StartOptions): void {
  const { QIV_API_ORIGIN, QIV_AUTHORITY_DIR, QIV_DESKTOP_LOG_DIR, QIV_NATIVE_STORE } =
    process.env as ServicesHostEnvironment;
  // Without a log directory there is no log, and the host's events are dropped silently.
  const diagnostics = QIV_DESKTOP_LOG_DIR
    ? openDiagnosticsLog({ directory: QIV_DESKTOP_LOG_DIR, producer: 'services' })
    : undefined;
  const host = createServicesHost({
    ...options,
    post: (frame) => parentPort.postMessage(frame, []),
    authorityDirectory: QIV_AUTHORITY_DIR,
    nativeStore: QIV_NATIVE_STORE,
    apiOrigin: QIV_API_ORIGIN,
    expectsLoginEnvironment: true,
    // Prefixes each event, so `a.b` is written as `services.a.b`, at level `info` unless told
    // otherwise.
    log: (event, detail, level = 'info') => diagnostics?.log(level, `services.${event}`, detail),
  });
  process.once('exit', () => void host.dispose());
  // Starting the port releases messages that were queued, and without a handler they would be
  // lost.
  parentPort.on('message', ({ data, ports }) => host.receive(data as MainToServicesFrame, ports));
  parentPort.start();
  parentPort.postMessage({ type: 'started' } satisfies ServicesToMainFrame, []);
  console.log(`[services] started ${process.version}`);
}
