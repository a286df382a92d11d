import { z } from 'zod';

export const zooOptionsSchema = z.strictObject({
  /** What people are told when the remote engine refuses them, by the close code of its WebSocket. */
  closeErrors: z.record(z.string().regex(/^\d{4}$/), z.string()).optional(),
});

export type ZooOptions = z.infer<typeof zooOptionsSchema>;
