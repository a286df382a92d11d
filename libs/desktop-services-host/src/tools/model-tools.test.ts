/*
 * Runs the tools of a project against a kernel host and real files in a temporary folder, and
 * checks what an agent reads in the answers. openProject sets up the project and returns call,
 * which sends one tool call through the registry. Many tests change a parameter or a source and
 * then evaluate the model again; where the change may take a moment to arrive, eventually repeats
 * the evaluation until it fits. The last test takes the long way, with an MCP client that reaches
 * the same registry through the HTTP endpoint.
 */
import { mkdir, mkdtemp, readFile, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { JsonObject, JsonValue } from '@zorlen/core';
import { probeImage } from '@zorlen/core/images';
import { eventually } from '@zorlen/core/testing';
import { InternalAuthority } from '@zorlen/filesystem';
import { qivClientExporter } from '@zorlen/metrova-runs';
import { parameterEntryPath } from '@zorlen/parameters';
import type { RevisionHistoryView } from '@zorlen/revisions';
import { expect, onTestFinished, test } from 'vitest';
import { measureModel } from '../../../../packages/desktop-runtime/src/fixtures/measure-model.ts';
import { startKernelHost } from '../fixtures/start-kernel-host.ts';
import { ParameterActors } from '../project-host/parameter-actors.ts';
import { ToolEndpoints } from '../tool-endpoints.ts';
import { createHostToolRegistry } from './host-tool-registry.ts';
import { openToolEndpoint } from './open-tool-endpoint.ts';

/**
 * The plate starts at x = 0 and is centred on y: with a width of 20, its centre is [10, 0, 1] and
 * it reaches from [0, -5, 0] to [20, 5, 2]. The width is its one parameter.
 */
const plate = `
  const { cuboid } = require('@jscad/modeling').primitives;
  const main = ({ width = 20 }) => cuboid({ size: [width, 10, 2], center: [width / 2, 0, 1] });
  const getParameterDefinitions = () => [{ name: 'width', type: 'float', initial: 20 }];
  module.exports = { main, getParameterDefinitions };`;

/** A project with a kernel host, and its tools as a model calls them. */
async function openProject(
  files: Readonly<Record<string, string>>,
  { formerPaths }: Partial<Pick<RevisionHistoryView, 'formerPaths'>> = {},
) {
  // The system's temporary folder can be a symbolic link, as on macOS. With the real path, the
  // paths in answers can be compared with those on disk.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-model-tools-')));
  // The project is a folder below the temporary one, so that the authority keeps its own files
  // beside the project and not in it.
  const workspaceRoot = join(folder, 'project');
  await mkdir(workspaceRoot);
  // No folders are made for these files, so their paths have to be plain names. A test that needs
  // a folder makes it itself.
  for (const [path, text] of Object.entries(files))
    await writeFile(join(workspaceRoot, path), text);
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(workspaceRoot);
  const client = startKernelHost(authority, workspaceRoot);
  const clientFor = async () => client;
  const parameters = new ParameterActors(authority, {
    clientFor,
    close: () => undefined,
  } as never);
  // What works on the files is closed first, and the folder goes last.
  onTestFinished(async () => {
    await parameters.closeAll();
    await authority.close();
    await rm(folder, { recursive: true });
  });
  // Without formerPaths, the registry gets no history at all.
  const registry = createHostToolRegistry({
    workspaceRoot,
    projectId: 'p',
    fileSystem: authority,
    checkouts: new Map(),
    parameters,
    runtimeClientFor: clientFor,
    ...(formerPaths && { history: { formerPaths } as RevisionHistoryView }),
  });
  // Returns the content as one flat object. isError is set after the spread, so a field of the
  // content can't hide it. The signal stays unaborted, as nobody keeps its controller.
  const call = async (toolName: string, input: JsonValue): Promise<Record<string, any>> => {
    const { signal } = new AbortController();
    const { content, isError } = await registry.invoke({
      toolCallId: 'c',
      toolName,
      input,
      signal,
    });
    return { ...(content as JsonObject), isError };
  };
  return { workspaceRoot, registry, client, call };
}

test('a model is evaluated, looked at, changed by a parameter and exported', async () => {
  const { workspaceRoot, call } = await openProject({ 'plate.js': plate });
  const targetFile = 'plate.js';
  expect(await call('evaluate_model', { targetFile })).toMatchObject({
    status: 'ready',
    kernelIssues: [],
    bounds: { unit: 'mm', min: [0, -5, 0], max: [20, 5, 2], size: [20, 10, 2] },
    sourceRevision: { entry: targetFile },
    reachableFormats: expect.arrayContaining(['glb', 'stl']),
  });
  // A parameter that comes with the call holds for this evaluation alone: get_parameters below
  // still tells 20.
  const wider = await call('evaluate_model', { targetFile, parameters: { width: 30 } });
  expect(wider['bounds'].size).toEqual([30, 10, 2]);

  expect(await call('get_parameters', { targetFile })).toMatchObject({
    activeGroup: 'default',
    parameters: { '/width': { value: 20 } },
  });
  // This edit is saved, in contrast to the one above. The pointer "/width" becomes the key "width"
  // among the values of the default group in the model's record.
  const edits = [{ pointer: '/width', value: 40 }];
  expect(
    await call('apply_parameter_operation', { targetFile, operation: 'set', edits }),
  ).toMatchObject({
    parameters: { '/width': { value: 40 } },
  });
  const record = await readFile(join(workspaceRoot, parameterEntryPath(targetFile)), 'utf8');
  expect(JSON.parse(record)).toMatchObject({ groups: { default: { values: { width: 40 } } } });
  // No parameters are passed now, so the answer has to tell that a saved 40 is used in place of
  // the default 20.
  const { savedValues } = await call('evaluate_model', { targetFile });
  expect(savedValues).toMatch(/^\/width is 40 \(default 20\)\. /);
  // A pointer that the model doesn't declare is refused instead of being saved without effect.
  const unknown = [{ pointer: '/depth', value: 1 }];
  expect(
    await call('apply_parameter_operation', { targetFile, operation: 'set', edits: unknown }),
  ).toMatchObject({ isError: true, errorCode: 'validationError' });

  // The plate reaches from -5 to 5 in y, so a cut along xz at 0 goes through its middle.
  const { images } = await call('screenshot', { targetFile, section: { plane: 'xz', offset: 0 } });
  // The bytes of a data URL follow its comma.
  const bytes = Buffer.from(images[0].dataUrl.split(',')[1], 'base64');
  expect(probeImage(bytes)).toMatchObject({ format: 'webp', width: 1024, height: 1024 });

  // The format is found in capitals, too. A box has six faces of two triangles each, which makes
  // the 12 of a closed mesh.
  const exported = await call('export_model', { targetFile, to: 'STL' });
  expect(exported).toMatchObject({
    files: [{ artifactPath: expect.stringMatching(/^\.qiv\/artifacts\/c__plate\.js-stl\//i) }],
    validation: { meshes: 1, triangles: 12, closed: true },
  });
  // The path is relative to the project here. An outside agent gets one that it can open as it
  // stands, as the last test shows.
  const { artifactPath, byteLength } = exported['files'][0];
  expect(await readFile(join(workspaceRoot, artifactPath))).toHaveLength(byteLength);
});

test('a variant gets the values that the agent hears, or there is none', async () => {
  const targetFile = 'plate.js';
  const { call } = await openProject({ [targetFile]: plate });
  const apply = (operation: string, more: JsonObject) =>
    call('apply_parameter_operation', { targetFile, operation, ...more });
  const edits = [{ pointer: '/width', value: 240 }];
  // These operations don't take edits. The call is refused as a whole rather than carried out with
  // the edits left aside, as the agent would then believe in values that aren't there.
  for (const operation of ['create-group', 'select-group', 'reset-group']) {
    expect(await apply(operation, { group: 'Wide', edits })).toMatchObject({
      errorCode: 'validationError',
      message: expect.stringContaining(`Run "${operation}" without them, and "set" with the group`),
    });
  }
  // The refused create-group has left no group behind.
  expect(await call('get_parameters', { targetFile })).toMatchObject({ groups: ['default'] });

  // An answer about a group that isn't active names it in "group", while activeGroup stays
  // "default". The values are those of the named group: 20 after it is created, 240 after the
  // edit.
  const wide = { activeGroup: 'default', group: 'Wide', groups: ['Wide', 'default'] };
  const widthOf = (value: number) => ({ parameters: { '/width': { value } } });
  expect(await apply('create-group', { group: 'Wide' })).toMatchObject({ ...wide, ...widthOf(20) });
  expect(await apply('set', { group: 'Wide', edits })).toMatchObject({ ...wide, ...widthOf(240) });
  // After renaming, the answer is about the active group again. That is still "default", so it
  // tells 20 although "Widest" holds 240, and "group" is absent.
  const renamed = await apply('rename-group', { group: 'Wide', newName: 'Widest' });
  expect(renamed).toMatchObject({ groups: ['Widest', 'default'], ...widthOf(20) });
  expect(renamed).not.toHaveProperty('group');
  // Now "Widest" is the active group, so its 240 is told without a separate "group".
  const chosen = await apply('select-group', { group: 'Widest' });
  expect(chosen).toMatchObject({ activeGroup: 'Widest', ...widthOf(240) });
  expect(chosen).not.toHaveProperty('group');
  // The evaluation names no group and has to follow the selected one. It may lag behind for a
  // moment, so it is repeated.
  await eventually(async () => {
    const { bounds } = await call('evaluate_model', { targetFile });
    expect(bounds.size[0]).toBe(240);
  });
});

test('an agent that has moved a model hears where its values are, and takes them along', async () => {
  // Stands in for the history of revisions: the moved model was once "plate.js", and other paths
  // have had no other name.
  const names = { 'parts/plate.js': ['plate.js'] } as Record<string, string[]>;
  const { workspaceRoot, call } = await openProject(
    { 'plate.js': plate, 'other.js': plate },
    { formerPaths: async (path) => names[path] ?? [path] },
  );
  const edits = [{ pointer: '/width', value: 40 }];
  await call('apply_parameter_operation', { targetFile: 'plate.js', operation: 'set', edits });
  const move = (from: string, to: string) =>
    rename(join(workspaceRoot, from), join(workspaceRoot, to));
  await mkdir(join(workspaceRoot, 'parts'));
  await move('plate.js', 'parts/plate.js');
  const targetFile = 'parts/plate.js';
  // This model has no saved values of its own, so the move of its neighbour must not raise an
  // issue here.
  const other = await call('evaluate_model', { targetFile: 'other.js' });
  expect(other).toMatchObject({ status: 'ready', kernelIssues: [] });
  // The record still lies where the old path put it. The moved plate therefore has its default
  // width of 20, and an issue tells which file to move where.
  const { bounds, kernelIssues } = await call('evaluate_model', { targetFile });
  expect(bounds.size).toEqual([20, 10, 2]);
  // Both paths are taken from the message, as an agent would do it, so the test fails if the
  // advice doesn't work.
  const [, from, to] = /move its record "(.+)" to "(.+)"/.exec(kernelIssues[0].message)!;
  // A rename doesn't create the folder that it moves to.
  await mkdir(join(workspaceRoot, dirname(to!)));
  await move(from!, to!);
  // With the record in its new place, the saved 40 holds again and the issue is gone.
  await eventually(async () => {
    const after = await call('evaluate_model', { targetFile });
    expect(after).toMatchObject({ kernelIssues: [], bounds: { size: [40, 10, 2] } });
  });
});

test('an agent that renames a parameter hears which value has no effect now, and renames it, too', async () => {
  const targetFile = 'plate.js';
  const { call } = await openProject({ [targetFile]: plate });
  const edits = [{ pointer: '/width', value: 40 }];
  await call('apply_parameter_operation', { targetFile, operation: 'set', edits });
  // Replacing each occurrence changes the declaration together with its uses, so the plate stays a
  // working model, now with the parameter "span".
  const renaming = { oldString: 'width', newString: 'span', replaceAll: true };
  await call('edit_file', { targetFile, ...renaming });
  // The record still says "width", which the model no longer knows. The size is back at the
  // default of 20, and savedValues names the value without effect.
  const { bounds, savedValues } = await call('evaluate_model', { targetFile });
  expect(bounds.size).toEqual([20, 10, 2]);
  // The text names the file of the record, and the same replacement there makes the saved value
  // fit again.
  const [, record] = /^\/width is 40\. .* do the same in "(.+?)"/.exec(savedValues)!;
  await call('edit_file', { targetFile: record!, ...renaming });
  await eventually(async () => {
    const after = await call('evaluate_model', { targetFile });
    expect(after['bounds'].size).toEqual([40, 10, 2]);
    // No slash may follow the first sentence, so no second pointer, such as the old "/width", is
    // mentioned any more.
    expect(after['savedValues']).toMatch(/^\/span is 40 \(default 20\)\. [^/]+$/);
  });
});

test('an agent that widens a vase hears that its saucer didn’t follow, and has both fit', async () => {
  const vase = 'vase.manifold.ts';
  const saucer = 'saucer.manifold.ts';
  // The saucer imports the vase's default parameters, and not the values that are saved for the
  // vase. Its radius is the vase's default plus the rim: 50 + 10 = 60.
  const { workspaceRoot, call } = await openProject({
    [vase]: `
      import { Manifold } from 'manifold-3d/manifoldCAD';
      export const defaultParams = { radius: 50, height: 200 };
      export default ({ radius, height }) => Manifold.cylinder(height, radius);`,
    'rim.ts': 'export const rim = 10;',
    [saucer]: `
      import { Manifold } from 'manifold-3d/manifoldCAD';
      import { rim } from './rim.ts';
      import { defaultParams as vase } from './vase.manifold.ts';
      export const defaultParams = { height: 5 };
      export default ({ height }) => Manifold.cylinder(height, vase.radius + rim);`,
  });
  const set = (targetFile: string, values: Readonly<Record<string, number>>) => {
    const edits = Object.entries(values).map(([pointer, value]) => ({ pointer, value }));
    return call('apply_parameter_operation', { targetFile, operation: 'set', edits });
  };
  // Saved for the vase alone. The source of the vase, which the saucer reads, still says 50 and
  // 200.
  await set(vase, { '/radius': 55, '/height': 220 });
  const ofVase =
    'In vase.manifold.ts, /height is 220 (default 200), /radius is 55 (default 50). That holds there alone, not here. ' +
    'For both, edit the default in the source.';
  // Twice the radius of 60 gives 120, although the vase itself is now 55 in radius. The agent is
  // told of the difference and how to end it.
  expect(await call('evaluate_model', { targetFile: saucer })).toMatchObject({
    bounds: { size: [120, 120, 5] },
    savedValues: ofVase,
  });

  await set(saucer, { '/height': 6 });
  // The saucer imports this file as well. A record that can't be read there must not keep the
  // answer from telling the values of the vase.
  await writeFile(join(workspaceRoot, parameterEntryPath('rim.ts')), 'no record');
  const { savedValues } = await call('evaluate_model', { targetFile: saucer });
  // The saucer's own saved values come first, followed by those of the model that it imports.
  expect(savedValues).toMatch(/^\/height is 6 \(default 5\)\. /);
  expect(savedValues).toContain(ofVase);

  // With the default edited, the saucer follows: 55 + 10 = 65 in radius, so 130 across, with its
  // own saved height of 6. The vase's saved radius now equals its default and is no longer worth a
  // word.
  await call('edit_file', { targetFile: vase, oldString: 'radius: 50', newString: 'radius: 55' });
  await eventually(async () => {
    const after = await call('evaluate_model', { targetFile: saucer });
    expect(after['bounds'].size).toEqual([130, 130, 6]);
    expect(after['savedValues']).not.toContain('radius');
  });
  // The vase is 2 × 55 = 110 across, and its height still comes from the saved 220.
  const { bounds } = await call('evaluate_model', { targetFile: vase });
  expect(bounds.size).toEqual([110, 110, 220]);
});

test('a drawing promises no format that it has not, and who asks for one hears how to get it', async () => {
  const { call } = await openProject({
    'front.replicad.ts': `
      import { drawRectangle } from 'replicad';
      export default () => drawRectangle(120, 80);`,
  });
  const targetFile = 'front.replicad.ts';
  const { reachableFormats } = await call('evaluate_model', { targetFile });
  // The whole list is compared, so a mesh format or a drawing format that slips in would fail the
  // test.
  expect(reachableFormats).toEqual(['brep', 'step']);
  // One name is in small letters and one in capitals, and either has to lead to the same advice
  // about the export in the window.
  for (const to of ['dxf', 'SVG']) {
    expect(await call('export_model', { targetFile, to })).toMatchObject({
      isError: true,
      message: expect.stringMatching(/^Unknown export .* by "Export …" over the picture\.$/),
    });
  }
});

test('a model whose shapes are missing is not ready, but a file of modules is', async () => {
  const { call } = await openProject({
    'box.scad': 'use <lost.scad>\ncase(20);',
    'modules.scad': 'module case(width) cube(width);',
  });
  // This file uses a library that isn't there and calls a module that nothing defines, so no shape
  // comes out. The lack of shapes is told first, followed by two more messages.
  const { status, kernelIssues } = await call('evaluate_model', { targetFile: 'box.scad' });
  const messages = kernelIssues.map(({ message }: { message: string }) => message);
  expect({ status, messages }).toMatchObject({
    status: 'error',
    messages: [
      expect.stringMatching(/^The model has no shapes\./),
      expect.any(String),
      expect.any(String),
    ],
  });
  // A set drops duplicates, so equal sizes mean that no message is told twice.
  expect(new Set(messages).size).toBe(messages.length);
  // This file has no shapes either, but it merely defines a module for others, which is no error.
  const library = await call('evaluate_model', { targetFile: 'modules.scad' });
  expect(library).toMatchObject({ status: 'ready', kernelIssues: [] });
});

/**
 * Puts together the source of a TypeScript model whose width defaults to 20. The main argument is
 * the source text of its default export.
 */
const script = (imports: string, main: string) => `
  ${imports}
  export const defaultParams = { width: 20 };
  export default ${main};`;

/** Plates that are 20 mm wide, one a kernel, with a width that they don't take and why not. */
const plates: Readonly<Record<string, readonly [text: string, width: JsonValue, reason: string]>> =
  {
    'plate.js': [
      plate.replace('initial: 20', 'initial: 20, max: 90'),
      500,
      '/width: 500 is above the maximum 90',
    ],
    'plate.scad': [
      '/* [Size] */\nwidth = 20; // [1:90]\n/* [Hidden] */\ncube([width, 10, 2]);',
      500,
      '/Size/width: 500 is above the maximum 90',
    ],
    'plate.kcl': [
      `width = 20
     startSketchOn(XY) |> startProfile(at = [0, 0]) |> line(end = [width, 0])
       |> line(end = [0, 10]) |> line(end = [-width, 0]) |> close() |> extrude(length = 2)`,
      '2 kg',
      '/width: Units have incompatible dimensions.',
    ],
    'plate.ts': [
      script(`import { makeBaseBox } from 'replicad'`, '({ width }) => makeBaseBox(width, 10, 2)'),
      'wide',
      '/width: Malformed numeric value.',
    ],
    'plate.smlib.ts': [
      script(`import { Box } from 'kestrelio'`, '({ width }) => Box(width, 10, 2)'),
      [30],
      '/width: a list is not a number',
    ],
    'plate.opencascade.ts': [
      script(
        `import oc from 'tessarine'`,
        '(_, { width }) => new oc.BRepPrimAPI_MakeBox(width, 10, 2).Shape()',
      ),
      true,
      '/width: true is not a number',
    ],
    'plate.manifold.ts': [
      script(
        `import { Manifold } from 'manifold-3d/manifoldCAD'`,
        '({ width }) => Manifold.cube([width, 10, 2])',
      ),
      null,
      '/width: null is not a number',
    ],
    'plate.granulith.ts': [
      script(
        `import { box } from 'granulith/shapes'`,
        '({ width }) => box([0, 0, 0], [width, 10, 2])',
      ),
      {},
      '/width: an object is not a number',
    ],
    'plate.circuit.tsx': [
      script('', '({ width }) => <board width={width} height={10} />'),
      'wide',
      '/width: Malformed numeric value.',
    ],
  };

// Each kernel has to treat a width alike on three ways: evaluation, the export tool, and the
// exporter that tests of models use. The three answers are compared as one list, so a way that
// differs is seen at once.
test.each(Object.entries(plates))(
  '%s is as wide as was asked for, or all who ask are told why not',
  async (targetFile, [text, impossible, reason]) => {
    const { workspaceRoot, client, call } = await openProject({ [targetFile]: text });
    const exporter = await qivClientExporter({ client });
    // Rounded to whole millimetres, so that small errors in the numbers of a mesh don't count.
    const widthOf = (glb: Uint8Array) => Math.round(measureModel([glb]).size[0]!);
    // Gives one entry for each way: the width that came out, or the message that says why there is
    // none.
    const ask = async (parameters: JsonObject) => {
      const evaluated = await call('evaluate_model', { targetFile, parameters });
      const exported = await call('export_model', { targetFile, parameters, to: 'glb' });
      const tested = await exporter.export({ file: targetFile, format: 'glb', parameters });
      // A refused export has no files, so the path stays undefined and the message is taken
      // further down.
      const path = exported['files']?.[0].artifactPath;
      return [
        // A circuit is shown as a drawing first, which has no size.
        evaluated['status'] === 'ready'
          ? (evaluated['bounds']?.size[0] ?? 80)
          : evaluated['kernelIssues'][0].message,
        path ? widthOf(await readFile(join(workspaceRoot, path))) : exported['message'],
        tested.success ? widthOf(tested.bytes) : tested.diagnostics[0]!.message,
      ];
    };
    expect(await ask({ width: 80 })).toEqual([80, 80, 80]);
    // A bare name and a pointer are both taken. This holds for the .scad plate, too, whose
    // parameter is called "/Size/width" in messages because of its section.
    expect(await ask({ '/width': 80 })).toEqual([80, 80, 80]);
    // Names are matched with their case: "Width" isn't quietly taken as "width", and the message
    // names the parameter that there is.
    const unknown = `${targetFile} declares no parameter "Width", only width.`;
    expect(await ask({ Width: 80 })).toEqual([unknown, unknown, unknown]);
    // The value is out of range or of a wrong kind, such as 500 above a maximum of 90 or a list in
    // place of a number. It must not be replaced by the default in silence.
    expect(await ask({ width: impossible })).toEqual([reason, reason, reason]);
  },
);

test('tells how large the mesh becomes that tests get of an exact solid', async () => {
  const { call } = await openProject({
    'ball.ts': `import { makeSphere } from 'replicad'; export default () => makeSphere(20);`,
  });
  // An exact sphere has no triangles of its own, so their number depends on how finely it is
  // meshed. The estimate has to be more than double the count of the evaluated mesh, which alone
  // would mislead an agent.
  const { mesh, admission } = await call('evaluate_model', { targetFile: 'ball.ts' });
  expect(admission.triangles.estimated).toBeGreaterThan(2 * mesh.triangles);
});

test('tells the true size of round parts, or by how much it may be larger', async () => {
  // A radius of 45 and a length of 30 make a disc that is 90 across and 30 high.
  const disc =
    'disc = extrude(circle(startSketchOn(XY), center = [0, 0], radius = 45), length = 30)';
  const { call } = await openProject({
    'disc.kcl': disc,
    'turned.kcl': `${disc} |> rotate(roll = 0, pitch = 0, yaw = 7)`,
  });
  // The numbers have to be exact here, without a note: toEqual would fail on an additional field.
  const { bounds } = await call('evaluate_model', { targetFile: 'disc.kcl' });
  expect(bounds).toEqual({ unit: 'mm', min: [-45, -45, 0], max: [45, 45, 30], size: [90, 90, 30] });
  // A turn about its own axis leaves a disc as it was, so the true width is still 90. The measured
  // one falls short of it, and the note has to give a margin that covers the gap: a size of 89.8
  // would need at least 0.2.
  const turned = (await call('evaluate_model', { targetFile: 'turned.kcl' }))['bounds'];
  const [, most] = /may be up to ([\d.]+) mm larger/.exec(turned.note)!;
  expect(turned.size[0]).toBeLessThan(90);
  expect(turned.size[0] + Number(most)).toBeGreaterThanOrEqual(90);
});

test('what is wrong with a model is told with its place, and the next one works', async () => {
  const { call } = await openProject({ 'broken.js': 'module.exports = {\n', 'plate.js': plate });
  // The evaluation itself has worked, so isError is false. What is wrong with the model is told by
  // its status and by an issue that names the file.
  expect(await call('evaluate_model', { targetFile: 'broken.js' })).toMatchObject({
    isError: false,
    status: 'error',
    kernelIssues: [{ severity: 'error', location: { fileName: 'broken.js' } }],
  });
  // These tools need a model that works, so here the call itself fails.
  for (const tool of ['screenshot', 'export_model', 'get_parameters']) {
    expect(await call(tool, { targetFile: 'broken.js', to: 'stl' })).toMatchObject({
      isError: true,
    });
  }
  // The model is fine in this case, and the unknown format alone is the reason for the refusal.
  expect(await call('export_model', { targetFile: 'plate.js', to: 'nonsense' })).toMatchObject({
    errorCode: 'validationError',
  });
  // The same kernel host has to go on after the failures above.
  expect(await call('evaluate_model', { targetFile: 'plate.js' })).toMatchObject({
    status: 'ready',
  });
});

test('a saved view is found in the window, and can be captured', async () => {
  const { workspaceRoot, call } = await openProject({ 'plate.js': plate });
  // Nothing is saved yet. The message lists the views that there are, so an agent can choose one
  // or see that it has to make it.
  expect(await call('screenshot', { workbenchView: 'side' })).toMatchObject({
    errorCode: 'fileNotFound',
    message: expect.stringContaining('Saved views: none.'),
  });
  // The view names its model and its camera, so a later screenshot needs no more than its id.
  const view = { id: 'side', entryPath: 'plate.js', camera: { kind: 'preset', preset: 'front' } };
  // A field of view of 0 is a valid setting, not an absent one: it comes back in the answer, and
  // the screenshot below is called orthographic.
  const arranged = await call('arrange_workbench', {
    views: [{ ...view, fieldOfView: 0 }],
    open: [{ kind: 'view', target: 'side' }],
  });
  // The view opens beside the tab of the model and is the one that is shown.
  expect(arranged).toMatchObject({
    views: [{ id: 'side', settings: { fieldOfView: 0 } }],
    open: expect.arrayContaining([
      { kind: 'model', isShown: false },
      { kind: 'view', target: 'side', isShown: true },
    ]),
  });
  // The layout is read from disk, since the window takes it from there. The active tab is counted
  // from 0, so 1 is the view.
  const layout = JSON.parse(await readFile(join(workspaceRoot, '.qiv/layout.json'), 'utf8'));
  expect(layout.root.children[1]).toMatchObject({
    tabs: [{ kind: 'model' }, { kind: 'view', id: 'side' }],
    active: 1,
  });
  expect(await call('screenshot', { workbenchView: 'side' })).toMatchObject({
    images: [{ angle: 'front' }],
    message: expect.stringMatching(/^Workbench view side: front preset, orthographic\. /),
  });
  // The view already has a model, so naming another file beside it is refused.
  expect(await call('screenshot', { workbenchView: 'side', targetFile: 'a.js' })).toMatchObject({
    errorCode: 'validationError',
  });

  // A direction needs three numbers. The message gives the exact place of the mistake and says
  // that nothing was written, so the agent can send the whole arrangement again.
  const broken = { views: [{ id: 'side', camera: { kind: 'look', direction: [1, 2] } }] };
  expect(await call('arrange_workbench', broken)).toMatchObject({
    message: 'views[0].camera.direction: expected 3 numbers, received 2. Nothing was written.',
  });
  // A key that isn't known is refused as well. Ignored, it would let the agent think that its tabs
  // were arranged.
  expect(await call('arrange_workbench', { tabs: ['plate.js'] })).toMatchObject({
    message: 'input: Unrecognized key: "tabs". Nothing was written.',
  });
  // Neither a view nor a tab may point to a file that doesn't exist.
  for (const missing of [
    { views: [{ id: 'other', entryPath: 'none.js' }] },
    { open: [{ kind: 'file', target: 'none.js' }] },
  ]) {
    expect(await call('arrange_workbench', missing)).toMatchObject({ errorCode: 'fileNotFound' });
  }
  // Deleting the view and closing its tab are separate requests. The screenshot below shows that
  // the view is gone.
  await call('arrange_workbench', {
    deleteViews: ['side'],
    close: [{ kind: 'view', target: 'side' }],
  });
  expect(await call('screenshot', { workbenchView: 'side' })).toMatchObject({ isError: true });
});

test('an outside agent builds, sees and exports the same models', async () => {
  // The label of the second model is 9000 times five characters long, 45,000 in all, which is too
  // much for an answer and has to go into a file.
  const { workspaceRoot, registry } = await openProject({
    'plate.js': plate,
    'wordy.js': plate.replace(
      '[{',
      "[{ name: 'label', type: 'text', initial: 'wide '.repeat(9000) }, {",
    ),
  });
  const toolEndpoints = new ToolEndpoints(() => undefined);
  // The endpoint gets the registry of the project, so the outside agent reaches the same tools as
  // the tests above.
  const endpoint = openToolEndpoint({
    project: { workspaceRoot },
    services: { toolEndpoints },
    tools: async () => registry,
  });
  // The endpoint has no address until its listener stands, and the client needs one.
  await eventually(() => expect(endpoint.url).toBeDefined());
  const turn = { runId: 'r', chatId: 'chat' };
  const { token } = await endpoint.mint(turn);
  // Without an active turn, calls with this token would be refused, so this comes before the first
  // call.
  const release = endpoint.activate({ ...turn, token, signal: new AbortController().signal });
  const client = new Client({ name: 'outside agent', version: '1' });
  // The token goes along with each request of the transport, as the endpoint checks them one by
  // one.
  const headers = { authorization: `Bearer ${token}` };
  const url = new URL(endpoint.url!);
  await client.connect(
    new StreamableHTTPClientTransport(url, { requestInit: { headers } }) as never,
  );
  // The turn is released before the endpoint closes, and the listener that carries both goes last.
  onTestFinished(async () => {
    await client.close();
    await release();
    await endpoint.close();
    toolEndpoints.close();
  });
  // Goes to plate.js unless the arguments name another file, since they are spread after the
  // default.
  const call = async (name: string, more = {}): Promise<Record<string, any>> =>
    client.callTool({ name, arguments: { targetFile: 'plate.js', ...more } });

  const { structuredContent: report } = await call('evaluate_model');
  expect(report).toMatchObject({ status: 'ready', bounds: { size: [20, 10, 2] } });
  // The image arrives as a file among the attachments of the chat that the token was minted for.
  // The text of the answer holds its path as well, for agents that read no structured content.
  const { content, structuredContent } = await call('screenshot');
  const { path } = structuredContent.images[0];
  expect(path).toMatch(/\/project\/\.qiv\/chats\/chat\/attachments\/[0-9a-f]{64}\.webp$/);
  expect(content[0].text).toContain(path);
  expect(probeImage(await readFile(path))).toMatchObject({ format: 'webp' });
  // The path is opened as it stands, without the project's folder in front.
  const { structuredContent: exported } = await call('export_model', { to: 'stl' });
  const [{ artifactPath, byteLength }] = exported.files;
  expect(await readFile(artifactPath)).toHaveLength(byteLength); // from whatever folder it works in
  // The answer in place of the long one is JSON that tells where the full result lies. The file
  // has to hold the label uncut, and the text has to point to it in plain words.
  const wordy = await call('get_parameters', { targetFile: 'wordy.js' });
  const { path: whole } = JSON.parse(wordy['content'][0].text).offloadedTo;
  expect(await readFile(whole, 'utf8')).toContain('wide '.repeat(9000));
  expect(wordy['content'][0].text).toContain(`The full result is in ${whole};`);
  // A refusal by the tool reaches the client as an MCP result with isError, not as a failed
  // request.
  expect(await call('export_model', { to: 'doc' })).toMatchObject({ isError: true });
});
