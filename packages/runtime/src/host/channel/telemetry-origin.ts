import { randomUuid } from '@zorlen/core';
import type { TelemetryOrigin } from '../../contracts/document-protocol/notifications.ts';
import { hostRealm } from '../../observation/observe-heap.ts';

/** Names this process among those that record spans. */
export function createTelemetryOrigin(): TelemetryOrigin {
  return { label: hostRealm, instance: `pid-${process.pid}-${randomUuid()}` };
}
