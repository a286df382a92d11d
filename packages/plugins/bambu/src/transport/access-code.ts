/*
 * Resolves a connection's secret to the access code, which the printer link uses as its MQTT
 * password. A secret that can't be resolved and a code that can't be right fail with different
 * errors.
 */
import type { MachineConnectInput, MachineConnectionServices } from '@zorlen/runtime/machines';
import { BambuProtocolError } from '../messages/error.ts';

const maximumLength = 256;

/** The code that the printer's screen shows, as a person entered it. */
export async function resolveAccessCode(
  { connection, signal }: Pick<MachineConnectInput, 'connection' | 'signal'>,
  { resolveSecret }: Pick<MachineConnectionServices, 'resolveSecret'>,
): Promise<string> {
  let code: string;
  try {
    code = await resolveSecret({ reference: connection.secretRef, signal });
  } catch (error) {
    throw new BambuProtocolError(
      'BAMBU_SECRET_RESOLUTION_FAILED',
      'The printer’s access code can’t be read. Add the printer again.',
      { cause: error },
    );
  }
  // The length counts UTF-16 units. Lone surrogates are refused because UTF-8 can't carry them.
  if (code === '' || code.length > maximumLength || !code.isWellFormed()) {
    throw new BambuProtocolError('BAMBU_ACCESS_CODE_INVALID', 'This is no access code.');
  }
  return code;
}
