import { win32 } from 'node:path';
import type { WindowsEnvironment } from '../grant/executables.ts';
import type { SessionRoots } from '../session-roots.ts';

/** Where Windows and its programs lie, which nearly all of them ask for. */
const systemNames = [
  'SystemRoot',
  'SystemDrive',
  'windir',
  'ComSpec',
  'PATHEXT',
  'OS',
  'PROCESSOR_ARCHITECTURE',
  'NUMBER_OF_PROCESSORS',
  'ProgramData',
  'ProgramFiles',
  'ProgramFiles(x86)',
  'ProgramW6432',
  'CommonProgramFiles',
  'CommonProgramFiles(x86)',
];

const helperEnvironmentNames = [
  ...systemNames,
  'USERNAME',
  'USERDOMAIN',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'TEMP',
  'TMP',
];

/** What the sandbox helper is started with. It finds programs of Windows alone. */
export function helperEnvironment(environment: WindowsEnvironment): Record<string, string> {
  const taken = pick(environment, helperEnvironmentNames);
  const { SystemRoot: root } = taken;
  if (root === undefined) return taken;
  return {
    SystemDrive: win32.parse(root).root.slice(0, 2).toUpperCase(),
    ...taken,
    PATH: win32.join(root, 'System32'),
  };
}

/** What PowerShell is started with in the sandbox. The person's folders are replaced by those of the execution. */
export function powerShellEnvironment(
  { home, temporary }: Pick<SessionRoots, 'home' | 'temporary'>,
  environment: WindowsEnvironment,
  searchPath?: string,
): Record<string, string> {
  const system = pick(environment, systemNames);
  const { SystemRoot: root } = system;
  const path = searchPath ?? (root === undefined ? undefined : win32.join(root, 'System32'));
  return {
    ...system,
    ...(path !== undefined && { PATH: path }),
    HOME: home,
    USERPROFILE: home,
    APPDATA: win32.join(home, 'AppData', 'Roaming'),
    LOCALAPPDATA: win32.join(home, 'AppData', 'Local'),
    TEMP: temporary,
    TMP: temporary,
    POWERSHELL_TELEMETRY_OPTOUT: '1',
    POWERSHELL_UPDATECHECK: 'Off',
  };
}

/** Windows takes the names of variables in any letter case. */
function pick(environment: WindowsEnvironment, names: readonly string[]): Record<string, string> {
  const byName = new Map(
    Object.entries(environment).flatMap(([name, value]) =>
      value ? [[name.toLowerCase(), value] as const] : [],
    ),
  );
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = byName.get(name.toLowerCase());
      return value === undefined ? [] : [[name, value]];
    }),
  );
}
