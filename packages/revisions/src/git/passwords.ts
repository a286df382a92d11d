// Names and passwords that people give for a Git host, where their own Git has none.

/** Keeps them, each for one address. */
export interface HostPasswords {
  /** The value of the header that signs the person in at this address, if there is one. */
  find(place: string): Promise<string | undefined>;
  keep(place: string, authorization: string, about: { readonly host: string }): Promise<void>;
  forget(place: string): Promise<void>;
}

/** What a password is kept for: another path, host or port is another place, and so is the same one without encryption. */
export function passwordPlaceOf(url: string): string | undefined {
  const address = URL.parse(url);
  if (!address || !/^https?:$/.test(address.protocol)) return undefined;
  return `${address.origin}${address.pathname.replace(/\/+$/, '')}`;
}

export function authorizationOf({
  name,
  password,
}: {
  readonly name: string;
  readonly password: string;
}): string {
  return `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`;
}
