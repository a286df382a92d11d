import type { z } from 'zod';

/**
 * What the payloads of one protocol look like. Both ends share it: the client checks what it
 * receives; the server checks arguments wherever a schema for them is given.
 */
export interface ProtocolSchemas {
  readonly hello: z.ZodType;
  readonly calls: Readonly<
    Record<string, { readonly args?: z.ZodType; readonly result: z.ZodType }>
  >;
  readonly listens: Readonly<
    Record<string, { readonly args?: z.ZodType; readonly event: z.ZodType }>
  >;
  /** The notifications by name, whichever end sends them. A client drops names that aren't listed. */
  readonly notifies: Readonly<Record<string, z.ZodType>>;
}

export type CallName<Schemas extends ProtocolSchemas> = keyof Schemas['calls'] & string;
export type ListenName<Schemas extends ProtocolSchemas> = keyof Schemas['listens'] & string;
export type NotifyName<Schemas extends ProtocolSchemas> = keyof Schemas['notifies'] & string;

/** What a caller passes, or a listener, when the entry has a schema for it; else anything. */
export type ArgumentsOf<Entry> = Entry extends { readonly args: infer Args extends z.ZodType }
  ? z.input<Args>
  : unknown;
