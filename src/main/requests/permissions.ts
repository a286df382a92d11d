import type { Shell } from '@zorlen/desktop-shell';
import { permissionsChannel } from '@zorlen/page-channels';
import { permissionRequestSchema } from '@zorlen/services-frames';
import type { ServicesBroker } from '../brokers/services/services.ts';

const PERMISSION_MILLISECONDS = 10_000; // it reads or writes one small file

/** Lets pages see and change what an agent may do without asking. The services host checks the project. */
export function answerPermissionRequests(
  shell: Pick<Shell, 'handle'>,
  services: Pick<ServicesBroker, 'askPermissions'>,
): void {
  shell.handle(permissionsChannel, (_page, payload) => {
    const { data: request } = permissionRequestSchema.safeParse(payload);
    if (!request) throw new Error('The permission request was refused.');
    return services.askPermissions(request, PERMISSION_MILLISECONDS);
  });
}
