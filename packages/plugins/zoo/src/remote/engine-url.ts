/** The WebSocket of the remote engine, behind the proxy at this address. */
export function remoteEngineUrl(proxyUrl: string): string {
  return `${proxyUrl.replace(/\/$/, '')}/v1/kernels/zoo`;
}
