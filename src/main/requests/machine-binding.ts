/*
 * Answers a page that wants to finish connecting a machine: the payload is checked against a
 * schema, handed to the services broker with a time limit, and the broker's answer goes back. A
 * failure in the broker comes back as an ordinary answer with status `failed`, while a payload
 * that doesn't fit the schema rejects the request.
 */
import { codeOf, messageOf } from '@zorlen/core';
import type { Shell } from '@zorlen/desktop-shell';
import { machineBindingChannel } from '@zorlen/page-channels';
import { machineBindingSchema } from '@zorlen/services-frames';
import type { ServicesBroker } from '../brokers/services/services.ts';

export interface MachineBindingOptions {
  readonly shell: Pick<Shell, 'handle'>;
  readonly services: Pick<ServicesBroker, 'completeMachineBinding'>;
}

const machineBindingMilliseconds = 120_000; // a person may have to confirm at the machine

/** Lets pages take a person's last step in connecting a machine. */
export function answerMachineBindings({ shell, services }: MachineBindingOptions): void {
  shell.handle(machineBindingChannel, async (_page, payload) => {
    const { data: binding } = machineBindingSchema.safeParse(payload);
    if (!binding) throw new Error('Desktop shell refused invalid machine binding completion.');
    try {
      return await services.completeMachineBinding(binding, machineBindingMilliseconds);
    } catch (error) {
      const code = codeOf(error);
      // The `code` key is left out altogether when the error has none, so the page never gets it
      // as undefined.
      return { status: 'failed', ...(code !== undefined && { code }), message: messageOf(error) };
    }
  });
}
