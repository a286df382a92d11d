/** All that a contained program finds in its environment. */
export function processEnvironment(artifactPath: string): Record<string, string> {
  const { SystemRoot } = process.env;
  return {
    LANG: 'C.UTF-8',
    LC_ALL: 'C.UTF-8',
    HOME: artifactPath,
    TMPDIR: artifactPath,
    TEMP: artifactPath,
    TMP: artifactPath,
    ...(process.platform !== 'win32' && { PATH: '/usr/bin:/bin' }),
    ...(process.platform === 'win32' && SystemRoot !== undefined && { SystemRoot }),
  };
}
