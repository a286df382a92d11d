/** Milliseconds that a computer without a graphics card may take to read a long request. */
export const LONGEST_READING = 3_600_000;

const ownAddress = /^(?:localhost|127\.[\d.]+|\[::1\])$/;

/** Whether the models at this address run on this computer. */
export function isOnThisComputer(address: string): boolean {
  return ownAddress.test(URL.parse(address)?.hostname ?? '');
}

/** Names that only a home or an office knows, and private addresses. */
const nearbyHost =
  /^(?:[^.:]+|.+\.local|(?:10|127|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.[\d.]+|\[(?:::1|f[cd].+)\])$/;

/** Whether the server is this computer or stands near it. Those mostly have no certificate for "https://". */
export function isNearby(address: string): boolean {
  return nearbyHost.test(URL.parse(address)?.hostname ?? '');
}

/** The built-in fetch gives up after five minutes without a byte, whatever its caller wants. */
export function fetchFor(baseUrl: string): typeof globalThis.fetch {
  return isOnThisComputer(baseUrl) ? patientFetch : fetch;
}

const patientFetch = (async (address: string, request: object) => {
  opening ??= openPatientAgent();
  const { fetch, dispatcher } = await opening;
  return fetch(address, { ...request, dispatcher });
}) as unknown as typeof globalThis.fetch;

let opening: ReturnType<typeof openPatientAgent> | undefined;

async function openPatientAgent() {
  const { Agent, fetch } = await import('undici');
  return { fetch, dispatcher: new Agent({ headersTimeout: 0, bodyTimeout: 0 }) };
}
