import { mkdir, mkdtemp, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { readShippedSkills } from '@zorlen/chat';
import type { JsonObject, JsonValue } from '@zorlen/core';
import { InternalAuthority } from '@zorlen/filesystem';
import { expect, onTestFinished, test } from 'vitest';
import { startKernelHost } from '../fixtures/start-kernel-host.ts';
import { createHostToolRegistry } from '../tools/host-tool-registry.ts';

const shippedSkills = await readShippedSkills();

/** A project as an agent works in it. */
async function openProject() {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-skills-')));
  const workspaceRoot = join(folder, 'project');
  await mkdir(workspaceRoot);
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(workspaceRoot);
  const client = startKernelHost(authority, workspaceRoot);
  const registry = createHostToolRegistry({
    workspaceRoot,
    projectId: 'p',
    fileSystem: authority,
    checkouts: new Map(),
    parameters: undefined as never,
    runtimeClientFor: async () => client,
    shippedSkills,
  });
  onTestFinished(async () => {
    await authority.close();
    await rm(folder, { recursive: true });
  });
  const call = async (toolName: string, input: JsonValue): Promise<Record<string, any>> => {
    const { signal } = new AbortController();
    const { content } = await registry.invoke({ toolCallId: 'c', toolName, input, signal });
    return content as JsonObject;
  };
  return { workspaceRoot, registry, call };
}

/** The models in a text. Their first line names their file. */
function modelsIn(text: string): { readonly path: string; readonly source: string }[] {
  return Array.from(text.matchAll(/```\w+\n\/\/ (\S+)\n([^]*?)```/g), ([, path, source]) => {
    return { path: path!, source: source! };
  });
}

test(
  'an agent finds the skills, and each of their examples builds',
  { timeout: 300_000 },
  async () => {
    const { workspaceRoot, registry, call } = await openProject();
    const offered = await registry.skillsFor('run');
    expect(offered.map(({ name }) => name)).toEqual(
      shippedSkills.skills.map(({ slug }) => slug).toSorted(),
    );
    const { path } = offered[0]!;
    expect(await call('list_directory', { path: path! })).toMatchObject({ success: true });

    const models = await Promise.all(
      offered.map(async ({ name }) => {
        const { success, content } = await call('use_skill', { skillName: name });
        expect(success).toBe(true);
        return modelsIn(content);
      }),
    );
    expect(models.flat().length).toBeGreaterThan(7);
    for (const { path, source } of models.flat())
      await writeFile(join(workspaceRoot, path), source);
    const { files } = await call('export_model', { targetFile: 'bracket.replicad.ts', to: 'step' });
    await rename(join(workspaceRoot, files[0].artifactPath), join(workspaceRoot, 'part.step'));

    for (const { path: targetFile } of models.flat()) {
      const told = await call('evaluate_model', { targetFile });
      expect({ targetFile, ...told }).toMatchObject({ status: 'ready', kernelIssues: [] });
      if (targetFile.startsWith('bracket')) {
        expect(told['bounds'].size.map(Math.round)).toEqual([40, 20, 5]);
      }
    }
  },
);
