/*
 * Compiles small manifests, sends them through the `wrapDescribe` hook and checks which units,
 * quantity kinds and spaces come out. `compile` makes what a kernel would give, and `describe`
 * plays the kernel by returning that manifest from the handler. The tests go from facts that are
 * inferred, through declared ones that must survive, to models that must come back untouched.
 */
import type { JsonObject } from '@zorlen/core';
import { admitParameterManifest, compileParameterManifest } from '@zorlen/parameters';
import {
  createKernelSuccess,
  resolveRuntimePluginDefinition,
  type MiddlewareImplementation,
} from '@zorlen/runtime';
import type {
  ParameterBindingDeclaration,
  ParameterManifest,
  ParameterResolution,
} from '@zorlen/types';
import { quantityKinds } from '@zorlen/units';
import { expect, test } from 'vitest';
import { parameterUnits } from './parameter-units.ts';

const digest = `sha256:${'0'.repeat(64)}` as const;
const number = { type: 'double' };

/**
 * The parts of a model that the tests vary. Facts can be declared in two places: as keywords in
 * `properties`, such as `unit`, or in `bindings`, whose keys are pointers such as "/height".
 */
interface Model {
  readonly properties: JsonObject;
  readonly defaults?: JsonObject;
  readonly bindings?: Readonly<Record<string, ParameterBindingDeclaration>>;
  readonly resolution?: ParameterResolution;
}

function compile({ properties, defaults = {}, bindings = {}, resolution = {} }: Model) {
  const schema = {
    $schema: 'https://json-structure.org/meta/extended/v0/#',
    $id: 'urn:zorlen:test:parameters',
    $uses: ['JSONSchemaUnits'],
    name: 'Parameters',
    type: 'object',
    properties,
  };
  // The revision "r1" returns in the provenance of inferred facts, and `resolution` carries the
  // mode and the language that can switch inference off.
  return compileParameterManifest({
    declaration: { schema, defaults, bindings },
    scope: { kind: 'source', authority: 'disk', root: '', entry: 'a.ts' },
    source: { id: 'kernel', version: '1', revision: 'r1', capability: 'json-structure' },
    dependency: digest,
    middleware: digest,
    resolution,
  });
}

const middleware = await resolveRuntimePluginDefinition<MiddlewareImplementation>(
  'middleware',
  parameterUnits(),
);

/** Describes a model whose kernel has given this manifest. */
async function describe(parameters: ParameterManifest): Promise<ParameterManifest> {
  const described = createKernelSuccess({ parameters });
  // Parsing an empty object fills in the default of the schema, "deg" for angles. The expected
  // units of fields such as "tilt" rest on it.
  const runtime = { options: middleware.optionsSchema!.parse({}) };
  const result = await middleware.wrapDescribe!(
    { entryPath: 'a.ts' },
    async () => described,
    runtime as never,
  );
  if (!result.success) throw new Error('The model was not described.');
  return result.data.parameters;
}

test('an angle is in radians where its default is a part of pi', async () => {
  // A default counts as a part of pi if default / pi * 1,441,440 is a whole number, within a tiny
  // tolerance: pi / 6 gives 240,240, -3 pi / 8 gives -540,540 and 2 pi / 7 gives 411,840. 0.5 is
  // ruled out earlier, since six decimals write it exactly. 360 / 7 needs more decimals but gives
  // no whole number. In "rotationDegrees" the word in the name outweighs the default, and a width
  // is in mm whatever its number.
  const defaults = {
    angle: Math.PI / 6,
    twist: (-3 * Math.PI) / 8,
    azimuth: (2 * Math.PI) / 7,
    tilt: 0.5,
    yaw: 360 / 7,
    rotationDegrees: Math.PI,
    width: 2 * Math.PI,
  };
  const properties = Object.fromEntries(Object.keys(defaults).map((name) => [name, number]));
  const { bindings } = await describe(await compile({ properties, defaults }));
  expect(bindings).toMatchObject({
    '/angle': { unit: 'rad' },
    '/twist': { unit: 'rad' },
    '/azimuth': { unit: 'rad' },
    '/tilt': { unit: 'deg' },
    '/yaw': { unit: 'deg' },
    '/rotationDegrees': { unit: 'deg' },
    '/width': { unit: 'mm' },
  });
});

test('fields whose names tell lengths and angles get units, wherever they stand', async () => {
  // "tilt" has no default here, so nothing hints at radians. The radius inside the array is bound
  // once for all items, under a pointer with "*" in place of the index.
  const declared = await compile({
    properties: {
      width: number,
      tilt: { type: 'int32' },
      label: { type: 'string' },
      holes: { type: 'array', items: { type: 'object', properties: { radius: number } } },
    },
    defaults: { width: 20, holes: [{ radius: 2 }] },
  });
  const manifest = await describe(declared);
  const mm = { unit: 'mm', space: 'linear' };
  expect(manifest.bindings).toMatchObject({
    '/width': { ...mm, quantityKind: quantityKinds.width },
    '/tilt': { unit: 'deg', space: 'linear', quantityKind: quantityKinds.planeAngle },
    '/holes/*/radius': { ...mm, quantityKind: quantityKinds.radius },
  });
  expect(manifest.bindings).not.toHaveProperty('/label');
  // Provenance is kept for each fact, so the rule ends in the fact's name. The evidence joins the
  // place in the schema, the pointer of the instance and the name that was read.
  expect(manifest.bindingDeclarations['/width']?.provenance?.['quantityKind']).toEqual({
    origin: 'inferred',
    producer: 'parameter-units',
    sourceRevision: 'r1',
    profile:
      'qiv-parameter-units-03;manifest=qiv-parameter-manifest-v1;language=en;length=mm;angle=deg',
    rule: 'length-width-token-v1/quantity-kind',
    evidence: `${manifest.bindings['/width']!.schema.resource}#/properties/width;instance=/width;name=width`,
  });
  // What the host does with every description that middleware changed
  const { schema, resources, defaults, bindingDeclarations: bindings } = declared;
  // These come from the manifest before inference, so the expectation holds none of the added
  // facts, and admission has to accept them as additions.
  const { scope, source, identity } = declared;
  const producerDeclaration = { schema, resources, defaults, bindings };
  const expectation = { scope, source, identity, producerDeclaration };
  expect(await admitParameterManifest(manifest, expectation)).toEqual(manifest);
});

test('what the model declares stays, and is completed', async () => {
  const { bindingDeclarations, bindings } = await describe(
    await compile({
      properties: { width: { ...number, unit: 'cm' }, height: number },
      bindings: { '/height': { quantityKind: quantityKinds.length } },
    }),
  );
  // Centimetres and millimetres measure the same dimension, so the name agrees with the declared
  // unit, and the missing kind and space are filled in.
  expect(bindings['/width']).toMatchObject({ unit: 'cm', quantityKind: quantityKinds.width });
  // There is no entry for the unit, because the model declared it. The order is that in which the
  // facts are listed for a rule.
  expect(Object.keys(bindingDeclarations['/width']!.provenance!)).toEqual([
    'quantityKind',
    'space',
  ]);
  // The declared kind is the general length. It belongs to the same family as height, so it allows
  // for mm and is not narrowed to height.
  expect(bindings['/height']).toMatchObject({ unit: 'mm', quantityKind: quantityKinds.length });
});

test('a length gets no unit that the model’s own words contradict', async () => {
  // The width keeps its kind, since centimetres are lengths too, but gets no unit. Percent is no
  // length, so the overlap gets nothing. The inches in the title of the lid hold for its height,
  // while the wall has a title of its own and the tilt is an angle.
  const manifest = await describe(
    await compile({
      properties: {
        width: { ...number, title: 'Width (cm)' },
        overlap: { ...number, description: 'In percent' },
        lid: {
          type: 'object',
          title: 'Lid, in inches',
          properties: { wall: { ...number, title: 'Wall (mm)' }, height: number, tilt: number },
        },
      },
    }),
  );
  const { bindings } = manifest;
  expect(bindings['/width']).toMatchObject({ quantityKind: quantityKinds.width });
  // `toEqual` treats an undefined property like a missing one, so this proves that a unit is
  // absent, not that the field is bound.
  const units = Object.entries(bindings).map(([pointer, { unit }]) => [pointer, unit]);
  expect(Object.fromEntries(units)).toEqual({
    '/width': undefined,
    '/overlap': undefined,
    '/lid/wall': 'mm',
    '/lid/height': undefined,
    '/lid/tilt': 'deg',
  });
});

// The first two cases stop before any field is looked at. The next four fail in `agrees`, over the
// unit, the kind or the space. The last one is what `isDisputed` is for.
test.for<[reason: string, model: Model]>([
  [
    'it asks for declared units only',
    { properties: { width: number }, resolution: { mode: 'declared-only' } },
  ],
  [
    'its names are German',
    { properties: { width: number }, resolution: { inferenceLanguage: 'de' } },
  ],
  ['its unit is no length', { properties: { width: { ...number, unit: 's' } } }],
  ['its unit is a ratio', { properties: { angle: { ...number, unit: '%' } } }],
  [
    'its kind is no angle',
    { properties: { angle: number }, bindings: { '/angle': { quantityKind: quantityKinds.time } } },
  ],
  [
    'it is a difference',
    { properties: { width: number }, bindings: { '/width': { space: 'difference' } } },
  ],
  [
    'its alternatives have different units',
    {
      properties: {
        width: {
          oneOf: [
            { ...number, unit: 'cm' },
            { ...number, unit: 's' },
          ],
        },
      },
    },
  ],
])('nothing is added to a model when %s', async ([, model]) => {
  const manifest = await compile(model);
  // `toBe` asks for the same object: with nothing to add, the manifest is returned without being
  // compiled again.
  expect(await describe(manifest)).toBe(manifest);
});
