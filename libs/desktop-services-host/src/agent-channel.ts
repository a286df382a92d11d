// What a page and a project host tell each other. Pages load this file, so it loads no `node:` module.

import { agentWireVersion, chatCalls, chatListens } from '@zorlen/agent-host/contract';
import type { InstallAnswer } from '@zorlen/chat/contract';
import { assertRootedPath, isJsonObject, type JsonObject } from '@zorlen/core';
import type { ParameterCommand, ParameterSetReport } from '@zorlen/parameters';
import type { ProtocolSchemas } from '@zorlen/rpc';
import { z } from 'zod';

/** The label of every dispatch on the channel. */
export const agentSessionKey = 'qiv-agent';

/** What a project host tells of the saved parameters of a model entry. */
export interface EntryReport {
  readonly entry: string;
  readonly event: ParameterSetReport;
}

const MAX_ID_CHARACTERS = 256;
const MAX_ENTRY_CHARACTERS = 4096; // of a path; systems take no longer ones

const requestId = z.string().max(MAX_ID_CHARACTERS);

const installRequest = z.object({ add: z.array(z.string().max(MAX_ID_CHARACTERS)).max(100) });

/** The request itself is checked by whoever edits the parameters. */
const parameterCommand = z.discriminatedUnion('type', [
  z.object({ type: z.literal('submit'), request: z.unknown() }),
  z.object({ type: z.literal('cancel'), requestId }),
  z.object({ type: z.literal('confirm'), requestId, planFingerprint: z.string() }),
]) as unknown as z.ZodType<ParameterCommand>;

/** `entry` is a model's path in the project. Without an event, only the reports about it begin. */
const parameterCall = z.object({
  entry: z.string().max(MAX_ENTRY_CHARACTERS).transform(assertRootedPath).pipe(z.string().min(1)),
  event: parameterCommand.optional(),
});

export type ParameterCall = z.output<typeof parameterCall>;

const jsonObject = z.custom<JsonObject>(isJsonObject);

export const agentProtocol = {
  hello: z.object({ wire: z.literal(agentWireVersion), build: z.string() }),
  calls: {
    request: { args: parameterCall, result: z.unknown() },
    /** Installs what the project declares, and adds what it doesn't. */
    installPackages: { args: installRequest, result: z.custom<InstallAnswer>() },
    /** The person lets the project's models load code from there, such as "https://example.com". */
    allowCode: { args: z.object({ origin: z.url() }), result: z.void() },
    /** Whether Bambu Studio is there, to slice for its printers. */
    hasBambuStudio: { args: z.object({}), result: z.boolean() },
    /** Asks which of its presets suit a printer and what is loaded there, or are named, and what they set. */
    describePrintPresets: {
      args: z.object({ hints: jsonObject, profiles: jsonObject }),
      result: z.object({
        selection: jsonObject,
        presets: jsonObject,
        values: jsonObject,
        schema: jsonObject,
      }),
    },
    /** Asks the project's history, which checks the request itself. */
    revision: { args: z.object({ request: z.unknown() }), result: z.unknown() },
    ...chatCalls,
  },
  listens: {
    /** What becomes of the saved parameters that this page has asked about. */
    events: { event: z.custom<EntryReport>() },
    /** What happens in the project's history. */
    revisions: { event: z.unknown() },
    ...chatListens,
  },
  notifies: {},
} satisfies ProtocolSchemas;
