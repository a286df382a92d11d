/*
 * Runs `renew` on Linux against a temporary folder that holds only a lock and a bare manifest. It
 * watches how the process report is taken, then compares the rewritten target with what the system
 * itself says about its libc.
 */
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { renew } from './make-deployment.ts';

test.runIf(process.platform === 'linux')(
  'each start renews the manifest, and looks up no names of connections for that',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'qiv-deployment-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const manifest = join(folder, 'qiv-plugin.json');
    // `renew` answers false unless this copy equals the plugin's own lock.
    copyFileSync(new URL('../library.lock', import.meta.url), join(folder, 'library.lock'));
    // There is no target in here, so the one read back below can only come from `renew`.
    writeFileSync(manifest, '{"dependencies":{"python":[{"files":[]}]}}');

    // With a connection open and a network that answers nothing, all of Qiv would stand still for a minute.
    const report = process.report as NodeJS.ProcessReport & { excludeNetwork: boolean };
    // Bound before the spy replaces it; otherwise the mock would call itself without end.
    const getReport = report.getReport.bind(report);
    const excluded: boolean[] = [];
    vi.spyOn(report, 'getReport').mockImplementation(() => {
      excluded.push(report.excludeNetwork);
      return getReport();
    });
    onTestFinished(() => void vi.restoreAllMocks());
    expect(await renew(folder)).toBe(true);
    // One entry means one report, taken while the network was excluded.
    expect(excluded).toEqual([true]);

    const [{ target }] = JSON.parse(readFileSync(manifest, 'utf8')).dependencies.python;
    const libc = execFileSync('getconf', ['GNU_LIBC_VERSION'], { encoding: 'utf8' }).trim();
    expect(`${target.libc} ${target.minimumLibcVersion}`).toBe(libc);
  },
);
