/**
 * Rejects with an error at each call, whatever the request.
 */
export async function measureNamedDistance(_request: never): Promise<unknown> {
  throw new Error('to do');
}
