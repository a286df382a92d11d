/*
 * Saves print settings into a temporary project and reads them back as the initial values of the
 * fields. Each save first reads the settings anew, so it starts from what is stored at that
 * moment. The project's files are a real folder, which lets the test look at what was written.
 */
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { InternalAuthority } from '@zorlen/filesystem';
import { machineCapabilitiesOf, type MachineDirectoryEntry } from '@zorlen/runtime/machines';
import { expect, onTestFinished, test } from 'vitest';
import { bambuSimulatorMachine } from '../../../packages/plugins/bambu/src/index.ts';
import type { Project } from '../project/project.ts';
import { readPrintSettings, savePrintSettings } from './print-settings.ts';

test('a person’s print settings are offered as they were saved, and can be left open again', async () => {
  const home = await mkdtemp(join(tmpdir(), 'qiv-print-settings-'));
  const root = join(home, 'project');
  await mkdir(root);
  const authority = new InternalAuthority({ directory: join(home, 'authority') });
  authority.admit(root);
  onTestFinished(async () => {
    // Closed before the removal, since its own directory lies in the folder that is removed.
    await authority.close();
    await rm(home, { recursive: true });
  });
  const project = { files: Promise.resolve(authority.open(root)) } as unknown as Project;
  const provider = bambuSimulatorMachine();
  const capabilities = machineCapabilitiesOf(provider.manifest);
  const entry = {
    descriptor: { capabilities },
    snapshot: { components: [] },
  } as unknown as MachineDirectoryEntry;
  const offered = async () => {
    const { fields } = await readPrintSettings(project, entry, provider);
    return Object.fromEntries(fields.map(({ name, initial }) => [name, initial]));
  };
  const save = async (entered: Parameters<typeof savePrintSettings>[2]) =>
    savePrintSettings(project, await readPrintSettings(project, entry, provider), entered);

  const usual = { bedLeveling: true, flowCalibration: true, timelapse: false };
  // toEqual takes an undefined property for a missing one, so other fields without an initial
  // value needn't be named here.
  expect(await offered()).toEqual({ ...usual, preset: undefined });
  expect(await readdir(root)).toEqual([]); // looking writes nothing
  const chosen = { ...usual, preset: 'fine', plate: 'cool', defaultSlot: 2, timelapse: true };
  expect(await save(chosen)).toBeUndefined();
  expect(await offered()).toEqual(chosen);
  // Leaves out preset, plate and defaultSlot, which were saved before. They have to be gone
  // afterwards and not kept from the earlier save.
  expect(await save(usual)).toBeUndefined();
  expect(await offered()).toEqual(usual);
});
