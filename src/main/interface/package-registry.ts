import { npmRegistryAddress } from '@zorlen/verified-download/npm-registry';

const ANSWER_MILLISECONDS = 5000; // the first window waits for it

/** The origin of the package registry that npm is set to here; nothing where npm doesn't tell. */
export async function packageRegistryOrigin(): Promise<string | undefined> {
  const address = await npmRegistryAddress(ANSWER_MILLISECONDS);
  return address === undefined ? undefined : new URL(address).origin;
}
