import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { ServicesBroker } from '../brokers/services/services.ts';
import { loginShellEnvironment } from './login-shell.ts';

/** Completes the environment of this process and of the services host, where the person's tools are started. */
export async function shareLoginEnvironment(
  services: Pick<ServicesBroker, 'post'>,
  log: Pick<DiagnosticsLog, 'log'>,
): Promise<void> {
  const target = { ...process.env };
  log.log('info', 'main.login-environment', await loginShellEnvironment({ target }));
  const changes = Object.entries(target).filter(([name, value]) => value !== process.env[name]);
  const variables = Object.fromEntries(changes) as Record<string, string>;
  Object.assign(process.env, variables);
  services.post({ type: 'login-environment', variables });
}
