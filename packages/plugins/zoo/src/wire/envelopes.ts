import type { ModelingCmd } from '@kittycad/lib';
import { decode, encode } from '@msgpack/msgpack';
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { binaryToUuid } from './command-ids.ts';

/** What the language library sends to an engine: one command, or several at once. */
export type ModelingRequest =
  | (CommandRequest & { readonly type: 'modeling_cmd_req' })
  | {
      readonly type: 'modeling_cmd_batch_req';
      readonly batch_id: string;
      readonly requests: readonly CommandRequest[];
    };

export interface CommandRequest {
  readonly cmd_id: string;
  readonly cmd: ModelingCmd;
}

/** Gives a request the id that the library passes beside it, whatever it holds itself. */
export function assignModelingCommandRequestId(request: PlainRecord, id: string): ModelingRequest {
  const keys: Readonly<Record<string, string>> = {
    modeling_cmd_req: 'cmd_id',
    modeling_cmd_batch_req: 'batch_id',
  };
  const key = getOwn(keys, String(request['type']));
  if (key === undefined) {
    throw new Error(
      `Unexpected WebSocketRequest for modeling command id assignment: ${JSON.stringify(request)}`,
    );
  }
  return { ...request, [key]: id } as unknown as ModelingRequest;
}

/** A request as the library passes it: its text, and its id beside it. */
export function readModelingRequest(text: string, id: string): ModelingRequest {
  return assignModelingCommandRequestId(JSON.parse(text) as PlainRecord, id);
}

/** An engine's answer to one command. */
export interface ModelingResponse {
  readonly type: string;
  readonly data?: object;
}

export interface EngineMessage {
  /** The message's bytes, as the library takes them. */
  readonly raw: Uint8Array;
  readonly record: PlainRecord;
}

export function encodeAnswer(requestId: string, resp: { type: string; data: object }): Uint8Array {
  return encode({ success: true, request_id: requestId, resp });
}

/** Reads a frame of an engine: text, or the bytes of a MessagePack record. Nothing else is a message. */
export function decodeFrame(frame: unknown): EngineMessage | undefined {
  if (typeof frame === 'string') {
    const record = JSON.parse(frame) as PlainRecord;
    return { raw: encode(record), record };
  }
  if (!(frame instanceof Uint8Array)) return undefined;
  const record = decode(frame) as PlainRecord;
  const { request_id: id } = record;
  if (!isPlainRecord(record) || typeof id === 'string' || id === undefined || id === null) {
    return { raw: frame, record };
  }
  return { raw: frame, record: { ...record, request_id: binaryToUuid(id) } };
}
