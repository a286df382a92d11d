import { z } from 'zod';

/** How a remote engine is reached. */
export interface RemoteEngineAccess {
  /** Its WebSocket. */
  readonly url: string;
  /** Short-lived: a connection that stands outlives it, and the next one takes a newer token. */
  readonly token: string;
  /** Another object after each sign-in. Nobody works on in a session that another person has opened. */
  readonly signIn: object;
}

export const zooOptionsSchema = z.strictObject({
  /** Asked before each build. Where it gives nothing, models are built on this computer. */
  remoteEngine: z.custom<() => RemoteEngineAccess | undefined>().optional(),
  /** What people are told when the remote engine refuses them, by the close code of its WebSocket. */
  closeErrors: z.record(z.coerce.number(), z.string()).optional(),
});

export type ZooOptions = z.infer<typeof zooOptionsSchema>;
