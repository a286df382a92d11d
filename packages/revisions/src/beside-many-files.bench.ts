// From an edit of a model to its revision, beside what other programs put into a project, and the longest pause of this process
// meanwhile: pictures of models wait for it.
// Each save compared every path with every line of the attributes anew: with 500 lines and 6,000 files, that took half a minute.
// What is left grows with the number of files, as the tree of all saved files is walked.
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { createProjectOpener } from './fixtures/open-projects.ts';

const home = mkdtempSync(join(tmpdir(), 'qiv-bench-many-'));
const { open, close } = createProjectOpener(home);

type Write = (path: string, text: string) => string;

const manySmall = (write: Write, count: number, folder: string) => {
  for (let index = 0; index < count; index += 1) {
    write(`${folder}/${Math.floor(index / 60)}/file-${index}.csv`, `${index}\n`);
  }
};

const folders: Readonly<Record<string, (write: Write) => void>> = {
  'nothing else': () => {},
  '9,150 files of Python packages in the history': (write) => manySmall(write, 9150, 'env/lib'),
  '400 photos and 6,000 small files': (write) => {
    for (let index = 0; index < 400; index += 1) {
      truncateSync(write(`photos/IMG_${index}.JPG`, `${index}`), 4_400_000);
    }
    manySmall(write, 6000, 'data');
  },
  '500 lines for Git LFS and 6,000 small files': (write) => {
    const lines = Array.from({ length: 500 }, (_, index) => `/scans/${index}.stl filter=lfs -text`);
    write('.gitattributes', lines.join('\n'));
    manySmall(write, 6000, 'data');
  },
};

try {
  for (const [index, [name, fill]] of Object.entries(folders).entries()) {
    const folder = join(home, `${index}`, 'project');
    const write: Write = (path, text) => {
      const place = join(folder, path);
      mkdirSync(dirname(place), { recursive: true });
      writeFileSync(place, text);
      return place;
    };
    write('model.kcl', 'width = 0');
    fill(write);
    const revisions = await open(folder, { quietMilliseconds: 10 });
    await revisions.save();
    for (const width of [1, 2, 3]) {
      const delays = monitorEventLoopDelay({ resolution: 5 });
      delays.enable();
      const head = revisions.status.headRevisionId;
      const saved = revisions.frames.first(
        ({ kind, value }) =>
          (kind === 'status' && value.headRevisionId !== head && !value.dirty) || undefined,
      );
      const since = performance.now();
      write('model.kcl', `width = ${width}`);
      await saved;
      const milliseconds = Math.round(performance.now() - since);
      const pause = Math.round(delays.max / 1e6);
      console.log(`beside ${name}: ${milliseconds} ms, longest pause ${pause} ms`);
    }
    await revisions.close();
    rmSync(folder, { recursive: true, force: true });
  }
} finally {
  close();
  rmSync(home, { recursive: true, force: true });
}
