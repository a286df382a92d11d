// Slices a model for many printers, so that there are programs with the start commands that printers really get:
//   npx node client/scripts/slice-with-profiles.ts prusa-slicer /usr/share/PrusaSlicer/profiles part.stl FOLDER
// Debian's "prusa-slicer" brings the profiles, and small models in "shapes" beside them. `compare-programs.ts` reads FOLDER.
import { execFile } from 'node:child_process';
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';

type Section = ReadonlyMap<string, string>;

const [slicer = 'prusa-slicer', profiles = '', model = '', folder = ''] = process.argv.slice(2);
const [part, output] = [resolve(model), resolve(folder)];
const AT_ONCE = 4;
/** What only says where a profile can be chosen. */
const ofChoice =
  /^(?:inherits|renamed_from|compatible_|default_|printer_(?:model|variant|vendor)|filament_vendor|thumbnails)/;
mkdirSync(output, { recursive: true });

const jobs: { readonly name: string; readonly config: Section }[] = [];
for (const vendor of globSync('*.ini', { cwd: profiles }).toSorted()) {
  const sections = readSections(readFileSync(join(profiles, vendor), 'utf8'));
  const seen = new Set<string>(); // nozzles of one printer begin alike
  for (const name of sections.keys()) {
    if (!name.startsWith('printer:') || name.includes('*')) continue;
    const printer = inherited(sections, name);
    const start = printer.get('start_gcode') ?? '';
    if (seen.has(start) || printer.get('printer_technology') === 'SLA') continue;
    seen.add(start);
    const print = inherited(sections, `print:${printer.get('default_print_profile')}`);
    const filament = printer.get('default_filament_profile')?.replaceAll('"', '').split(';')[0];
    const all = [...print, ...inherited(sections, `filament:${filament}`), ...printer];
    const config = new Map(all.filter(([key]) => !ofChoice.test(key)));
    jobs.push({ name: `${vendor} ${name.slice(8)}`.replaceAll(/[^\w.]+/g, '-'), config });
  }
}
if (jobs.length === 0) throw new Error(`No profiles of printers lie in "${profiles}".`);
await Promise.all(Array.from({ length: AT_ONCE }, sliceNext));

async function sliceNext(): Promise<void> {
  for (let job = jobs.pop(); job; job = jobs.pop()) {
    const path = join(output, job.name);
    writeFileSync(
      `${path}.ini`,
      Array.from(job.config, ([key, value]) => `${key} = ${value}\n`).join(''),
    );
    const options = ['--load', `${path}.ini`, '--export-gcode', '-o', `${path}.gcode`, part];
    await promisify(execFile)(slicer, options).catch((error: Error) => {
      console.log(`${job.name}: ${error.message.split('\n').slice(-3).join(' ')}`);
    });
    rmSync(`${path}.ini`);
  }
}

function readSections(text: string): Map<string, Section> {
  const sections = new Map<string, Map<string, string>>();
  let section = new Map<string, string>();
  for (const line of text.split(/\r?\n/)) {
    const name = /^\[(.+)\]$/.exec(line)?.[1];
    const [, key, value] = /^(\w+)\s*=\s*(.*)$/.exec(line) ?? [];
    if (name !== undefined) sections.set(name, (section = new Map()));
    else if (key !== undefined) section.set(key, value!);
  }
  return sections;
}

/** A profile takes all that it doesn't say itself from those that it names, the last one first. */
function inherited(sections: ReadonlyMap<string, Section>, name: string): Section {
  const section = sections.get(name) ?? new Map<string, string>();
  const kind = name.split(':')[0];
  const parents = (section.get('inherits') ?? '').split(';').map((one) => one.trim());
  return new Map(
    [
      ...parents.filter(Boolean).map((one) => inherited(sections, `${kind}:${one}`)),
      section,
    ].flatMap((one) => [...one]),
  );
}
