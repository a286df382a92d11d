import type { GrblController } from '../controller/controller.ts';
import type { GrblActivity } from '../controller/activity.ts';

/** Begins the controller's homing cycle, which takes as long as the way to the switches. */
export function startHoming(controller: GrblController, operationId: string): GrblActivity {
  const activity = controller.beginActivity({
    kind: 'homing',
    label: 'Homing',
    componentId: 'motion',
    operationId,
    steps: [['Find the limit switches', 'machine']],
  });
  controller.homeCycle();
  return activity;
}
