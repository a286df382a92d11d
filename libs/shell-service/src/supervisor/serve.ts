import { terminateOwnedProcesses } from '@zorlen/contained-processes';
import { messageOf } from '@zorlen/core';
import { SandboxPreparation } from './prepare.ts';
import type { KnownBefore } from '../leftovers/known-before.ts';
import type { SupervisorAnswer, SupervisorRequest } from './protocol.ts';

const terminationMilliseconds = 30_000;

/** Serves one launch to the process that forked this one, and ends with it. */
export function serveShellSupervisor(): void {
  const preparation = new SandboxPreparation();
  let owned: number | undefined;
  let known: KnownBefore | undefined;
  let ending: Promise<void> | undefined;

  const end = async (isOrphan: boolean) => {
    if (isOrphan && owned !== undefined) await endProgram(owned, known);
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
        known = request.job.known;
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

/** Ends a program, however long that takes, and takes the repositories out of use that it leaves. */
async function endProgram(root: number, known: KnownBefore | undefined): Promise<void> {
  const request = { root, group: root, deadlineMilliseconds: terminationMilliseconds };
  for (let survivors = [root]; survivors.length > 0;) {
    survivors = await terminateOwnedProcesses(request).catch(() => []);
    if (known) await disableLeftovers(known).catch(() => undefined);
  }
}

async function disableLeftovers(known: KnownBefore): Promise<void> {
  // Most supervisors never need this, and each command waits for its own to load.
  const { disableNew } = await import('../leftovers/known-before.ts');
  await disableNew(known);
}
