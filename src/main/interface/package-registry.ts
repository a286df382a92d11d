import { npmRegistryAddress } from '@zorlen/verified-download/npm-registry';

/** The origin of the package registry that npm is set to here; nothing where npm doesn't tell. */
export async function packageRegistryOrigin(): Promise<string | undefined> {
  const address = await npmRegistryAddress();
  return address === undefined ? undefined : new URL(address).origin;
}
