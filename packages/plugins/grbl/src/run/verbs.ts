/*
 * Turns a pause, resume or cancel action into realtime commands or a halt, and changes the run's
 * own state where the action calls for it. An accepted receipt means that the command went out.
 * The check remembered with it tells from later state whether the machine really followed.
 */
import type { AdmittedAction, MachineReceipt } from '@zorlen/runtime/machines';
import type { GrblController } from '../controller/controller.ts';
import { pollInterval } from '../protocol/realtime.ts';
import type { GrblRun } from '../controller/run.ts';

/** Pauses, resumes or cancels the program that runs. */
export async function applyToRun(
  controller: GrblController,
  run: GrblRun,
  action: Pick<AdmittedAction, 'componentId' | 'action' | 'operationId' | 'requestedBy'>,
): Promise<MachineReceipt> {
  const { operationId, requestedBy } = action;
  const key = `${action.componentId}:${action.action}`;
  const remember = (receipt: MachineReceipt, isShown: () => boolean) =>
    controller.receipts.remember(operationId, receipt, controller.after(isShown));
  // Without a status yet, the empty string matches none of the states asked for.
  const stateIs = (...states: string[]) => states.includes(controller.status?.state ?? '');
  switch (key) {
    case 'controller:run.pause':
      controller.realtime('feedHold');
      // The hold goes out in any state, but only a running program is marked as paused. One that
      // is still starting keeps its state, so that resume goes on asking for a person at the
      // controller.
      if (run.state === 'running') {
        const by = requestedBy.kind === 'agent' ? 'agent' : 'person';
        run.paused = { by, reason: 'Paused from Qiv' };
      }
      return remember(controller.accepted(), () => stateIs('Hold'));
    case 'controller:run.resume': {
      if (controller.activity?.isBusy) {
        return controller.rejected('MACHINE_ACTION_BUSY', 'Finish the bit change first.');
      }
      if (run.state === 'starting') {
        return controller.rejected(
          'MACHINE_ACTION_PERSON_REQUIRED',
          'The job starts when somebody presses Play on the controller.',
        );
      }
      // While it still slows down, the controller doesn't hear this.
      await controller.waitFor(() => controller.status?.native !== 'Hold:1', 10 * pollInterval);
      run.resume();
      controller.realtime('cycleStart');
      controller.notify();
      // Only a few lines may be left, so that it is idle again by the next report.
      return remember(controller.accepted(), () => stateIs('Run', 'Idle') || !run.isLive);
    }
    // No state is checked here, so a program that waits for Play can be cancelled as well.
    case 'controller:run.cancel': {
      const hasSettled = await controller.halt();
      const receipt = hasSettled
        ? controller.accepted()
        : controller.unknown('The machine did not show that it came to rest. Look at it.');
      return remember(receipt, () => run.state === 'cancelled');
    }
    default:
      return controller.rejected('MACHINE_ACTION_UNDECLARED', `${key} is not declared.`);
  }
}
