/**
 * The part of the person's environment that kernel hosts get. Models run there, so tokens and passwords
 * that stand beside these stay out.
 */
export function hostEnvironment(
  own: Readonly<Record<string, string>>,
  env: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const shared = Object.entries(env).filter(
    ([name, value]) => value !== undefined && sharedVariables.has(name.toUpperCase()),
  );
  return { ...(Object.fromEntries(shared) as Record<string, string>), ...own };
}

const sharedVariables: ReadonlySet<string> = new Set([
  'PATH',
  'HOME',
  'LANG',
  'LC_ALL',
  'TZ',
  'TMPDIR',
  'QIV_ACQUISITION', // where models may get packages from
  'QIV_DEPENDENCY_TARGET', // for which computers native kernels are prepared
  'QIV_DEPENDENCY_EMULATION',
  'QIV_NATIVE_PACKAGES', // whose programs those are
  'QIV_MORPHEX_ENGINES', // who delivers engines that convert exact shapes
  'QIV_MORPHEX_LAYOUT',
  'QIV_CIRCUIT_PARTS', // whether circuits get parts from the network
  // Without these programs hardly start on Windows, which writes names in any case.
  'APPDATA',
  'COMSPEC',
  'LOCALAPPDATA',
  'PATHEXT',
  'SYSTEMDRIVE',
  'SYSTEMROOT',
  'TEMP',
  'TMP',
  'USERPROFILE',
  'WINDIR',
]);
