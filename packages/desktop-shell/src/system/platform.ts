/*
 * Describes each system by the command lines that do its work; other files run them. The table is
 * picked once, on loading. Programs and arguments stay separate, so no shell parses a path or an
 * address. Where a script is needed, AppleScript gets its values as arguments and PowerShell gets
 * them as quoted literals. The functions after the tables build these scripts and the filters,
 * which each dialog program wants in its own notation.
 */
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { FileFilter, SaveDialog } from '../contract.ts';
import { outputOf } from './commands.ts';
import type { Command } from './commands.ts';

/** All that differs between the systems. Each list of commands begins with the best one. */
interface Platform {
  /**
   * Bare names or whole paths, in no way checked here: a browser in the list needn't be installed.
   */
  browsers: string[];
  hasDisplay(): boolean;
  openUrl(url: string): Command[];
  revealFile(path: string): Command[];
  /** Takes the text from its standard input. */
  copyText: Command[];
  /** Keeps the computer awake until its standard input ends, so also when this process dies. */
  stayAwake: Command;
  /** Shows the file until the command is ended. Only macOS has such a panel. */
  previewFile?(path: string): Command;
  /** Prints the names of the printers, one a line. */
  printers: Command;
  /** Takes the PDF from its standard input. */
  print(printer: string): Command;
  /** The commands that let a person choose print the path, and fail when none was chosen. */
  chooseFolder(startIn: string): Command[];
  chooseFile(startIn: string, filters: readonly FileFilter[]): Command[];
  chooseNewFile(path: string, dialog: SaveDialog): Command[];
  /**
   * Bytes by process id. A process that has ended is missing from the map instead of having 0.
   */
  residentBytes(pids: readonly number[]): Promise<Map<number, number>>;
}

const browserNames = ['chromium', 'google-chrome', 'microsoft-edge', 'brave-browser'];

/** The printing system that Linux and macOS have in common. */
const cups: Pick<Platform, 'printers' | 'print'> = {
  printers: ['lpstat', '-e'],
  // No file is named, so `lp` prints its standard input.
  print: (printer) => ['lp', '-d', printer],
};

const linux: Platform = {
  ...cups,
  browsers: browserNames,
  // Either X11 or Wayland will do, and an empty variable counts as none.
  hasDisplay: () => Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']),
  openUrl: (url) => [['xdg-open', url]],
  revealFile: (path) => [
    [
      'dbus-send',
      '--session',
      '--print-reply', // otherwise it succeeds without a file manager
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
      'string:',
    ],
    ['xdg-open', dirname(path)],
  ],
  copyText: [['wl-copy'], ['xclip', '-selection', 'clipboard']],
  stayAwake: ['systemd-inhibit', '--what=idle:sleep', '--who=Qiv', '--why=A machine works', 'cat'],
  // The slash at the end has zenity start inside the folder; without it, the folder would be an
  // entry selected in its parent.
  chooseFolder: (startIn) => [
    [
      'zenity',
      '--file-selection',
      '--directory',
      '--title=Choose a folder', // it would be “zenity”
      `--filename=${startIn}/`,
    ],
    ['kdialog', '--getexistingdirectory', startIn],
  ],
  // zenity takes an argument for each filter, kdialog a single one with a line for each.
  chooseFile: (startIn, filters) => [
    [
      'zenity',
      '--file-selection',
      '--title=Choose a file',
      `--filename=${startIn}/`,
      ...zenityFilters(filters),
    ],
    ['kdialog', '--getopenfilename', startIn, kdialogFilters(filters)],
  ],
  chooseNewFile: (path, { title = 'Save', filters = [] }) => [
    [
      'zenity',
      '--file-selection',
      '--save',
      '--confirm-overwrite',
      `--title=${title}`,
      `--filename=${path}`,
      ...zenityFilters(filters),
    ],
    ['kdialog', '--title', title, '--getsavefilename', path, kdialogFilters(filters)],
  ],
  async residentBytes(pids) {
    const sizes = await Promise.all(
      pids.map(async (pid): Promise<[number, number]> => {
        const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
        // `VmRSS:  2048 kB` gives 2,097,152 bytes. An ended process has no file and a zombie has
        // no such line; both become 0 and are dropped below.
        return [pid, Number(/^VmRSS:\s*(\d+) kB/m.exec(status)?.[1] ?? 0) * 1024];
      }),
    );
    return new Map(sizes.filter(([, bytes]) => bytes > 0));
  },
};

const macos: Platform = {
  ...cups,
  browsers: [
    ...browserNames,
    ...['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    ),
  ],
  hasDisplay: () => true,
  openUrl: (url) => [['open', url]],
  revealFile: (path) => [['open', '-R', path]],
  copyText: [['pbcopy']],
  stayAwake: ['caffeinate', '-i', 'cat'],
  previewFile: (path) => ['qlmanage', '-p', path],
  chooseFolder: (startIn) => [
    appleScript(
      'POSIX path of (choose folder default location POSIX file (item 1 of arguments))',
      startIn,
    ),
  ],
  // Takes no filters, so the chosen file can be of any kind.
  chooseFile: (startIn) => [
    appleScript(
      'POSIX path of (choose file default location POSIX file (item 1 of arguments))',
      startIn,
    ),
  ],
  // The items are numbered in the order of the values after the expression: title, folder, name.
  chooseNewFile: (path, { title = 'Save' }) => [
    appleScript(
      'POSIX path of (choose file name with prompt (item 1 of arguments)' +
        ' default location POSIX file (item 2 of arguments) default name (item 3 of arguments))',
      title,
      dirname(path),
      basename(path),
    ),
  ],
  async residentBytes(pids) {
    // The `=` signs leave out the headings. Success isn't looked at, so that whatever was printed
    // counts: `812 2048` becomes 2,097,152 bytes for process 812.
    const list = await outputOf(['ps', '-o', 'pid=,rss=', '-p', pids.join(',')]);
    const lines = [...(list?.text ?? '').matchAll(/^\s*(\d+)\s+(\d+)/gm)];
    return new Map(lines.map(([, pid, kilobytes]) => [Number(pid), Number(kilobytes) * 1024]));
  },
};

const windows: Platform = {
  browsers: [
    ...browserNames,
    ...['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].flatMap((folder) =>
      [
        'Google/Chrome/Application/chrome.exe',
        'Microsoft/Edge/Application/msedge.exe',
        'BraveSoftware/Brave-Browser/Application/brave.exe',
      ].map((program) => join(process.env[folder] ?? '', program)),
    ),
  ],
  hasDisplay: () => true,
  // No `cmd` is involved, which would end the command at an `&` in the address.
  openUrl: (url) => [['rundll32', 'url.dll,FileProtocolHandler', url]],
  // Explorer may end with a code other than 0 though it worked. Through `Start-Process` it is
  // PowerShell's own code that counts. The inner quotation marks hold a path with spaces together.
  revealFile: (path) => [
    powerShell(`Start-Process explorer -ArgumentList ${quoted(`/select,"${path}"`)}`),
  ],
  copyText: [
    powerShell(`
      [Console]::InputEncoding = [Text.Encoding]::UTF8
      Set-Clipboard -Value ([Console]::In.ReadToEnd())`),
  ],
  stayAwake: powerShell(`
      $state = Add-Type -PassThru -Name Power -MemberDefinition '
        [DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
      $null = $state::SetThreadExecutionState([uint32]"0x80000001")
      $null = [Console]::In.ReadToEnd()`),
  // Programs that print files take the default printer.
  printers: powerShell(`
      [Console]::OutputEncoding = [Text.Encoding]::UTF8
      Get-CimInstance Win32_Printer -Filter 'Default = TRUE' | ForEach-Object Name`),
  // Ignores the printer, as `printers` names only the default one. `Stop` turns errors into
  // exceptions, so a failed start removes the file and exits with 1. After a successful one the
  // file stays for 600 seconds.
  print: () =>
    // The program reads the file at its leisure, so another process removes it later.
    powerShell(`
      $ErrorActionPreference = 'Stop'
      $path = Join-Path ([IO.Path]::GetTempPath()) "$([Guid]::NewGuid()).pdf"
      $file = [IO.File]::Create($path)
      [Console]::OpenStandardInput().CopyTo($file)
      $file.Close()
      try { Start-Process $path -Verb Print } catch { Remove-Item -LiteralPath $path; exit 1 }
      $quoted = $path.Replace("'", "''")
      Start-Process powershell -WindowStyle Hidden -ArgumentList '-NoProfile', '-Command',
        "Start-Sleep 600; Remove-Item -LiteralPath '$quoted'"`),
  chooseFolder: (startIn) => [
    formsDialog(
      `FolderBrowserDialog -Property @{ SelectedPath = ${quoted(startIn)} }`,
      'SelectedPath',
    ),
  ],
  chooseFile: (startIn, filters) => [
    fileDialog('OpenFileDialog', { Filter: formsFilter(filters), InitialDirectory: startIn }),
  ],
  chooseNewFile: (path, { title = 'Save', filters = [] }) => [
    fileDialog('SaveFileDialog', {
      Title: title,
      Filter: formsFilter(filters),
      InitialDirectory: dirname(path),
      FileName: basename(path),
    }),
  ],
  async residentBytes(pids) {
    const list = await outputOf(['tasklist', '/fo', 'csv', '/nh']);
    // `"node.exe","812","Console","1","25,600 K"` splits into five parts; the second is the id,
    // and the digits of the last make 25600, so 26,214,400 bytes. Removing all but digits copes
    // with any thousands separator. An empty line gets NaN as its id and is dropped.
    const sizes = (list?.text ?? '').split('\n').map((line): [number, number] => {
      const [, pid, , , memory = ''] = line.split('","');
      return [Number(pid), Number(memory.replaceAll(/\D/g, '')) * 1024];
    });
    return new Map(sizes.filter(([pid]) => pids.includes(pid)));
  },
};

/**
 * A system without an entry, such as FreeBSD, gets the Linux table.
 */
export const platform = { darwin: macos, win32: windows }[process.platform as string] ?? linux;

/**
 * Extensions come without their dot: `png` and `jpg` become `*.png *.jpg`.
 */
function globsOf(extensions: readonly string[]): string {
  return extensions.map((extension) => `*.${extension}`).join(' ');
}

/**
 * Gives `--file-filter=Images | *.png *.jpg`.
 */
function zenityFilters(filters: readonly FileFilter[]): string[] {
  return filters.map(({ name, extensions }) => `--file-filter=${name} | ${globsOf(extensions)}`);
}

/**
 * Gives `Images (*.png *.jpg)`.
 */
function kdialogFilters(filters: readonly FileFilter[]): string {
  return filters.map(({ name, extensions }) => `${name} (${globsOf(extensions)})`).join('\n');
}

/**
 * Names and patterns alternate between bars, with semicolons within a pattern:
 * `Images|*.png;*.jpg|Text|*.txt`.
 */
function formsFilter(filters: readonly FileFilter[]): string {
  return filters
    .map(({ name, extensions }) => `${name}|${globsOf(extensions).replaceAll(' ', ';')}`)
    .join('|');
}

/**
 * The values reach the handler as `arguments` and never become part of the script, so quotation
 * marks in a path do no harm.
 */
function appleScript(expression: string, ...values: string[]): Command {
  return ['osascript', '-e', 'on run arguments', '-e', expression, '-e', 'end run', ...values];
}

/**
 * Only the values are quoted. The kind and the property names enter the script as they are, so
 * they must be fixed words.
 */
function fileDialog(kind: string, properties: Record<string, string>): Command {
  const assignments = Object.entries(properties).map(([name, text]) => `${name} = ${quoted(text)}`);
  return formsDialog(`${kind} -Property @{ ${assignments.join('; ')} }`, 'FileName');
}

/**
 * Both parameters go into the script unquoted, so callers quote the values in them. Exit code 1
 * tells that nothing was chosen, and `Write` adds no line break to the path.
 */
function formsDialog(dialog: string, result: string): Command {
  return powerShell(`
    Add-Type -AssemblyName System.Windows.Forms
    $dialog = New-Object System.Windows.Forms.${dialog}
    if ($dialog.ShowDialog() -ne 'OK') { exit 1 }
    [Console]::OutputEncoding = [Text.Encoding]::UTF8
    [Console]::Out.Write($dialog.${result})`);
}

function powerShell(script: string): Command {
  // `-EncodedCommand` expects Base64 of UTF-16LE. It also spares the script any quoting for the
  // command line. The dialogs and the clipboard need `-STA`.
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  return ['powershell', '-NoProfile', '-STA', '-EncodedCommand', encoded];
}

// PowerShell also ends a text at typographic quotation marks.
function quoted(text: string): string {
  // Doubling keeps a mark as text: `it's` becomes `'it''s'`.
  return `'${text.replaceAll(/['\u2018-\u201b]/g, '$&$&')}'`;
}
