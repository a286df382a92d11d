import type { z } from 'zod';

/** Makes clients, and can tell what a client would be like without making one. */
export interface ClientFactory<Options, Client, Description> {
  (options: Options): Client;
  describe(options: Options): Description;
}

export interface TransportDefinition<Options, Client, Description> {
  readonly id: string;
  readonly client: ClientFactory<Options, Client, Description>;
  readonly clientOptionsSchema?: z.ZodType<Options>;
}

/** A transport with its options that isn't connected yet. */
export interface DeferredTransport<Client, Description> {
  readonly id: string;
  describe(): Description;
  /** Makes a new client each time. */
  materialize(): Client;
}

/** For packages that bring a transport of their own, and let the application choose its options before it connects. */
export function synthTransportCallable<Options, Client, Description>({
  id,
  client,
  clientOptionsSchema: schema,
}: TransportDefinition<Options, Client, Description>): (
  options: Options,
) => DeferredTransport<Client, Description> {
  if (!Object.hasOwn(client, 'describe')) {
    throw new TypeError(`${id}: client factory is missing required static .describe(options)`);
  }
  return (rawOptions) => {
    const options = schema ? schema.parse(rawOptions) : rawOptions;
    return { id, describe: () => client.describe(options), materialize: () => client(options) };
  };
}
