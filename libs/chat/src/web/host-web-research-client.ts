import { CodedError } from '@zorlen/core';
import {
  createGatewayWebResearchClient,
  type WebResearchClient,
} from './gateway-web-research-client.ts';

/** The account that is signed in. */
export interface HostCredential {
  readonly apiBaseUrl: string;
  /** The value of the header, such as "Bearer …". */
  readonly authorization: string;
}

/** Asks the service of whoever is signed in at that moment. */
export function createHostWebResearchClient(
  credential: () => HostCredential | undefined,
  fetch?: typeof globalThis.fetch,
): WebResearchClient {
  const client = () => {
    const account = credential();
    if (!account) {
      const message = 'Web research needs this host to be signed in to Qiv.';
      throw new CodedError('WEB_RESEARCH_SIGNED_OUT', message);
    }
    const { apiBaseUrl: baseUrl, authorization } = account;
    const auth = () => authorization.replace(/^bearer\s*/i, '');
    return createGatewayWebResearchClient({ baseUrl, auth, fetch });
  };
  return {
    search: async (request) => client().search(request),
    browse: async (request) => client().browse(request),
  };
}
