/** What the interface pages may load, run and reach. `connectOrigins` are the maker's services that pages call by themselves. */
export function contentSecurityPolicy(connectOrigins: readonly string[]): string {
  const reached = [
    'https://api.github.com',
    'https://registry.npmjs.org',
    // Utilities listen here for the pages' ports, and a host that a link names may run here too.
    'http://127.0.0.1:*',
    'ws://127.0.0.1:*',
    'http://localhost:*',
    'ws://localhost:*',
    ...connectOrigins,
  ];
  return [
    "default-src 'none'",
    "script-src 'self' 'unsafe-inline' 'wasm-unsafe-eval' blob:",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob: https://avatars.githubusercontent.com",
    "font-src 'self' data:",
    "media-src 'self' blob:",
    `connect-src 'self' data: blob: ${reached.join(' ')}`,
    "worker-src 'self' blob:",
    "child-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
}
