import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

/** What the processes of one kind take together. */
export interface Taken {
  processes: number;
  /** What they share with nobody, such as their heaps. */
  megabytes: number;
  files: number;
  /** Of files and folders. */
  watches: number;
  threads: number;
}

/** Measures a process and all that descend from it, by their kinds. It reads Linux's /proc. */
export function measureProcesses(root: number): ReadonlyMap<string, Taken> {
  const kinds = new Map<string, Taken>();
  for (const pid of withDescendants(root)) {
    try {
      const process = measureProcess(pid);
      const kind = kindOf(readFileSync(`/proc/${pid}/cmdline`, 'utf8'));
      const { processes, megabytes, files, watches, threads } = kinds.get(kind) ?? nothing;
      kinds.set(kind, {
        processes: processes + 1,
        megabytes: megabytes + process.megabytes,
        files: files + process.files,
        watches: watches + process.watches,
        threads: threads + process.threads,
      });
    } catch {
      // it has just ended
    }
  }
  return kinds;
}

const nothing: Taken = { processes: 0, megabytes: 0, files: 0, watches: 0, threads: 0 };

function measureProcess(pid: number): Omit<Taken, 'processes'> {
  const status = readFileSync(`/proc/${pid}/status`, 'utf8');
  const numberOf = (name: string) =>
    Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0);
  const files = readdirSync(`/proc/${pid}/fd`);
  const watches = files.flatMap((file) => {
    try {
      if (readlinkSync(`/proc/${pid}/fd/${file}`) !== 'anon_inode:inotify') return [];
      return readFileSync(`/proc/${pid}/fdinfo/${file}`, 'utf8').match(/^inotify wd/gm) ?? [];
    } catch {
      return []; // closed meanwhile
    }
  });
  return {
    megabytes: numberOf('RssAnon') / 1024,
    files: files.length,
    watches: watches.length,
    threads: numberOf('Threads'),
  };
}

function withDescendants(root: number): number[] {
  const children = new Map<number, number[]>();
  for (const name of readdirSync('/proc').filter((one) => /^\d+$/.test(one))) {
    try {
      const afterName = readFileSync(`/proc/${name}/stat`, 'utf8').split(') ').at(-1)!;
      const parent = Number(afterName.split(' ')[1]);
      children.set(parent, [...(children.get(parent) ?? []), Number(name)]);
    } catch {
      // it has just ended
    }
  }
  const found = [root];
  for (const pid of found) found.push(...(children.get(pid) ?? [])); // grows while it is read
  return found;
}

/** What a process is there for, by its command line. Chromium's have spaces between their arguments. */
function kindOf(commandLine: string): string {
  const parts = commandLine.split(/[\0 ]/).filter(Boolean);
  const valueOf = (name: string) =>
    parts.find((part) => part.startsWith(`--${name}=`))?.slice(name.length + 3);
  const ofBrowser = valueOf('utility-sub-type') ?? valueOf('type');
  if (ofBrowser !== undefined) return `browser: ${ofBrowser}`;
  if (parts.some((part) => part.startsWith('--remote-debugging'))) return 'browser';
  const script = parts.find((part) => part.endsWith('.ts') && !part.includes('/fixtures/'));
  return (script ?? parts[0] ?? 'unnamed').split('/').at(-1)!;
}
