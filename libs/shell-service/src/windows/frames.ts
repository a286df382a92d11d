// What the host and its sandbox helper tell each other.

import { z } from 'zod';
import type { ProviderRefusal, ShellExit, TerminalSize } from '../contract.ts';
import {
  encodeWindowsFrame,
  windowsHelperFrameType,
  windowsHostFrameType,
  WindowsSandboxProtocolError,
  type WindowsHelperFrame,
} from './frame-codec.ts';

/**
 * The kinds are also the keys of windowsHostFrameType, so a kind added here without a type byte
 * there doesn't compile.
 */
export type HostFrame =
  | { readonly kind: 'spec'; readonly spec: object }
  | { readonly kind: 'input'; readonly bytes: Uint8Array }
  | { readonly kind: 'resize'; readonly size: TerminalSize }
  | { readonly kind: 'start' | 'terminate' | 'close-input' };

export function encodeWindowsHostFrame(frame: HostFrame): Uint8Array {
  return encodeWindowsFrame(windowsHostFrameType[frame.kind], payloadOf(frame));
}

/**
 * Gives undefined for kinds that say everything by their type byte. The default parameter of
 * encodeWindowsFrame then makes the payload empty, so such a frame is the five header bytes alone.
 */
function payloadOf(frame: HostFrame): Uint8Array | undefined {
  switch (frame.kind) {
    case 'spec':
      return Buffer.from(JSON.stringify(frame.spec));
    case 'resize': {
      // Picked one by one, so that further properties of the size object don't reach the helper.
      const { columns, rows } = frame.size;
      return Buffer.from(JSON.stringify({ columns, rows }));
    }
    case 'input':
      return frame.bytes;
    default:
      return undefined;
  }
}

const processId = z.int().positive();
/** The helper and the process of the sandbox's account in which it runs the shell. */
const readySchema = z.object({ launcherPid: processId, runnerPid: processId });
export type WindowsHelperReady = z.infer<typeof readySchema>;

/**
 * The union takes the first schema that fits, and z.object drops keys it doesn't name:
 * {"exitCode":1,"signal":"SIGKILL"} becomes { signal: 'SIGKILL' }. An empty signal fails the first
 * schema, so a valid exitCode beside it is used instead.
 */
const exitSchema = z.union([
  z.object({ signal: z.string().min(1) }), // first: a shell that was ended has an exit code too
  z.object({ exitCode: z.int() }),
]);
/**
 * The status picks the one schema to check against, so an unknown status such as "no" is
 * malformed, as is a requirement outside the list.
 */
const refusalSchema = z.discriminatedUnion('status', [
  z.object({
    status: z.literal('sandbox-unavailable'),
    message: z.string(),
    diagnostic: z.string().exactOptional(),
  }),
  z.object({
    status: z.literal('unsupported'),
    requirement: z.enum([
      'platform',
      'environment',
      'filesystem-mask',
      'network-isolation',
      'terminal',
    ]),
    message: z.string(),
  }),
]);
const startedSchema = z.object({ shellPid: processId });
const cleanupFailedSchema = z.object({ message: z.string() });

export type HelperFrame =
  | { readonly type: 'ready'; readonly ready: WindowsHelperReady }
  | { readonly type: 'stdout' | 'stderr' | 'output'; readonly bytes: Uint8Array }
  | { readonly type: 'exit'; readonly exit: ShellExit }
  | { readonly type: 'refused'; readonly refusal: ProviderRefusal }
  | { readonly type: 'started'; readonly shellPid: number }
  | { readonly type: 'cleanup-failed'; readonly message: string };

/**
 * Output bytes pass through untouched, since a chunk may end inside a character. The other known
 * types carry JSON, which is checked before anything is returned; a bad payload throws
 * WindowsSandboxProtocolError.
 */
export function decodeWindowsHelperFrame({ type, payload }: WindowsHelperFrame): HelperFrame {
  switch (type) {
    case windowsHelperFrameType.stdout:
      return { type: 'stdout', bytes: payload };
    case windowsHelperFrameType.stderr:
      return { type: 'stderr', bytes: payload };
    case windowsHelperFrameType.output:
      return { type: 'output', bytes: payload };
    case windowsHelperFrameType.ready:
      return { type: 'ready', ready: readJson('ready', payload, readySchema) };
    case windowsHelperFrameType.exit:
      return { type: 'exit', exit: readJson('exit', payload, exitSchema) };
    case windowsHelperFrameType.refused:
      return { type: 'refused', refusal: readJson('refused', payload, refusalSchema) };
    case windowsHelperFrameType.started:
      // The spread comes after type, but the schema has already dropped unknown keys, so a "type"
      // inside the payload can't replace this one.
      return { type: 'started', ...readJson('started', payload, startedSchema) };
    case windowsHelperFrameType['cleanup-failed']:
      return {
        type: 'cleanup-failed',
        ...readJson('cleanup-failed', payload, cleanupFailedSchema),
      };
    // Type bytes of the host end up here too: 0x01 from the helper is as unknown as 0xab.
    default:
      throw new WindowsSandboxProtocolError(
        `The helper sent an unknown frame type 0x${type.toString(16)}.`,
      );
  }
}

function readJson<Value>(name: string, payload: Uint8Array, schema: z.ZodType<Value>): Value {
  let value: unknown;
  try {
    // Without fatal, invalid bytes would turn into replacement characters and could pass as text
    // within a JSON string. An empty payload fails as well, because JSON.parse rejects an empty
    // text.
    value = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(payload));
  } catch (cause) {
    const message = `The helper's ${name} frame is not UTF-8 JSON.`;
    throw new WindowsSandboxProtocolError(message, { cause });
  }
  const { data, error } = schema.safeParse(value);
  if (error) {
    throw new WindowsSandboxProtocolError(
      `The helper's ${name} frame is malformed: ${z.prettifyError(error)}`,
    );
  }
  // This is the schema's own result rather than the parsed value, so unknown keys are gone.
  return data;
}
