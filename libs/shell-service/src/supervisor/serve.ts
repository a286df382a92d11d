import { terminateOwnedProcesses } from '@zorlen/contained-processes';
import { messageOf } from '@zorlen/core';
import { SandboxPreparation } from './prepare.ts';
import type { SupervisorAnswer, SupervisorRequest } from './protocol.ts';

const terminationMilliseconds = 30_000;

/** Serves one launch to the process that forked this one, and ends with it. */
export function serveShellSupervisor(): void {
  const preparation = new SandboxPreparation();
  let owned: number | undefined;
  let ending: Promise<void> | undefined;

  const end = async (isOrphan: boolean) => {
    if (isOrphan && owned !== undefined) {
      const request = { root: owned, group: owned, deadlineMilliseconds: terminationMilliseconds };
      await terminateOwnedProcesses(request).catch(() => undefined);
    }
    await preparation.close().catch(() => undefined);
    process.exit();
  };
  const answer = (value: SupervisorAnswer) => {
    if (process.connected) process.send!(value);
  };

  process.on('message', (request: SupervisorRequest) => {
    switch (request.type) {
      case 'warm-up':
        return void preparation.warmUp(request.job).catch(() => undefined); // the job tells what is wrong
      case 'prepare':
        return void preparation
          .prepare(request.job)
          .catch(
            (error: unknown) => ({ status: 'unavailable', message: messageOf(error) }) as const,
          )
          .then(answer);
      case 'own':
        owned = request.root;
        return;
      case 'close':
        ending ??= end(false);
    }
  });
  process.once('disconnect', () => (ending ??= end(true)));
}
