import { randomUuid } from '@zorlen/core';
import type { TelemetryOrigin } from '../../contracts/document-protocol/notifications.ts';

/** Names this process among those that record spans. */
export function createTelemetryOrigin(label = 'utility'): TelemetryOrigin {
  const { pid } = process;
  const isProcess = label === 'utility' && Number.isSafeInteger(pid) && pid > 0;
  return { label, instance: isProcess ? `pid-${pid}-${randomUuid()}` : randomUuid() };
}
