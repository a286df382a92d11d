/*
 * Checks the settings from single texts up to whole presets: how a type is inferred, how texts are
 * decoded and encoded, what the schema offers and what applySettings writes. The process and
 * filament presets shared by the later tests hold ordinary settings next to keys that must stay
 * hidden. Many failures are matched by their exact words, so rewording a message breaks cases
 * here.
 */
import { assert, describe, expect, test } from 'vitest';
import { applySettings } from './apply.ts';
import type { BambuSettingDescriptor } from './descriptors.ts';
import { buildBambuSettingsSchema } from './schema.ts';
import { decodeScalar, encodeScalar, inferType, shapeLike } from './single-values.ts';

/**
 * The defaults have no range, no choices and no null, so each case states only what it is about.
 */
const descriptor = (values: Partial<BambuSettingDescriptor>): BambuSettingDescriptor => ({
  key: 'setting',
  scope: 'process',
  group: 'quality',
  type: 'float',
  title: '',
  description: '',
  ...values,
});

// The key counts as well as the samples: '0' and '1' are a switch for enable_support but numbers
// for wall_loops. From 'nil' alone no number can be inferred, so the type is string.
test.for<[string, readonly string[], object]>([
  ['enable_support', ['0', '1'], { type: 'bool' }],
  ['wall_loops', ['0', '1'], { type: 'float' }],
  ['density', ['15%', '20%'], { type: 'percent', unit: '%' }],
  ['width', ['0.4', '50%'], { type: 'float-or-percent' }],
  ['length', ['nil', '0.8'], { type: 'float', nullable: true }],
  ['length', ['nil'], { type: 'string', nullable: true }],
])('%s with %j is a %j', ([key, samples, inferred]) => {
  assert.deepEqual(inferType(key, samples), inferred as ReturnType<typeof inferType>);
});

// Undefined means that the text doesn't fit the type, while null is the decoded 'nil'; the two
// must stay apart.
test.for<[BambuSettingDescriptor['type'], string, unknown]>([
  ['int', '-3', -3],
  ['int', '3.0', undefined],
  ['percent', '15%', 15],
  ['float-or-percent', '15%', '15%'],
  ['bool', '1', true],
  ['float', 'nil', null],
])('as %s, %s is %j', ([type, text, value]) => {
  assert.equal(decodeScalar(descriptor({ type, nullable: true }), text), value as never);
});

describe('a value', () => {
  test('is written as presets have it', () => {
    assert.equal(encodeScalar(descriptor({ type: 'percent' }), 15), '15%');
    assert.equal(encodeScalar(descriptor({ type: 'bool' }), true), '1');
    assert.equal(encodeScalar(descriptor({ nullable: true }), null), 'nil');
    // A single value fills as many places as the preset had, and at least one; a list keeps its
    // own length.
    assert.deepEqual(shapeLike(['1', '2'], descriptor({}), 0.3), ['0.3', '0.3']);
    assert.deepEqual(shapeLike([], descriptor({}), 0.3), ['0.3']);
    assert.deepEqual(shapeLike(['1', '2'], descriptor({}), [1]), ['1']);
  });

  const choices = [{ value: 'a', title: 'A' }];
  // A missing minimum shows up as -Infinity in the message.
  test.for<[Partial<BambuSettingDescriptor>, unknown, string]>([
    [{ type: 'int' }, 2.5, 'expects a whole number; received 2.5.'],
    [{ type: 'int', maximum: 5 }, 6, 'must be between -Infinity and 5; received 6.'],
    [{}, null, 'expects a number; received null.'],
    [{ nullable: true }, 'a', 'expects a number, or null for the printer value; received "a".'],
    [{ type: 'string' }, 'a\nb', 'expects a text of one line; received "a\\nb".'],
    [{ type: 'enum', choices }, 'b', 'expects one of its choices; received "b".'],
    [{}, [1], 'takes a single value, not a list.'],
  ])('of %j is no %j', ([of, value, problem]) => {
    expect(() => shapeLike('1', descriptor(of), value)).toThrow(
      `Bambu Studio setting "setting" ${problem}`,
    );
  });
});

/**
 * The last two values look like switches or numbers, so only their key names can keep them out.
 * The infill pattern is one that the catalog doesn't list.
 */
const process = {
  name: 'Standard',
  layer_height: '0.2',
  sparse_infill_pattern: 'brand-new',
  reduce_crossing_wall: '0',
  post_process: [],
  machine_start_gcode: '0',
  upload_path: '1',
};
const filament = { nozzle_temperature: ['220'], filament_retraction_length: ['nil'] };

describe('the schema', () => {
  test('tells what can be changed, and what it is now', () => {
    const { schema, values, groups } = buildBambuSettingsSchema({ process, filament });
    assert.equal(values['process']!['quality']!['layer_height'], 0.2);
    // This key is not in the catalog, so its type is inferred and it lands in the group for the
    // rest.
    assert.equal(values['process']!['other-process']!['reduce_crossing_wall'], false);
    assert.isNull(values['filament']!['flow']!['filament_retraction_length']);
    // No preset here has a support key, and the catalog gives none of them a fallback.
    assert.notInclude(JSON.stringify(groups), 'support');
    const text = JSON.stringify(schema);
    assert.include(text, '{"const":"brand-new","title":"brand-new"}');
    assert.include(text, '"x-qiv-unit":"mm"');
  });

  test('never offers programs to run, commands of the machine or paths', () => {
    const text = JSON.stringify(buildBambuSettingsSchema({ process, filament }).schema);
    for (const key of ['post_process', 'machine_start_gcode', 'upload_path', '"name"']) {
      assert.notInclude(text, key);
    }
    for (const key of ['post_process', 'machine_start_gcode', 'unknown', '__proto__']) {
      // JSON.parse makes "__proto__" a key of its own. Written out in an object literal it would
      // add no key, and applySettings would return early without an error.
      const settings = JSON.parse(`{"${key}": "rm -rf ~"}`) as Record<string, unknown>;
      expect(() => applySettings(process, [filament], settings)).toThrow(
        expect.objectContaining({ code: 'BAMBU_STUDIO_SETTINGS_INVALID' }),
      );
    }
  });
});

test('no plate or nozzle is made hotter than printers bear', () => {
  // The catalog lacks this key, so its limit of 120 comes from the rule for plate temperatures in
  // describe.ts, while the nozzle's limit of 350 is the catalog's.
  const plates = { ...filament, eng_plate_temp_initial_layer: ['70'] };
  for (const [key, value] of Object.entries({
    nozzle_temperature: 400,
    eng_plate_temp_initial_layer: 250,
  })) {
    expect(() => applySettings(process, [plates], { [key]: value })).toThrow('must be between');
  }
  const { filaments } = applySettings(process, [plates], { eng_plate_temp_initial_layer: 90 });
  assert.deepEqual(filaments[0]!['eng_plate_temp_initial_layer'], ['90']);
});

test('settings reach every filament that has them', () => {
  // The single 230 must fill both places here, and the empty third filament must gain no key.
  const other = { nozzle_temperature: ['250', '250'] };
  const applied = applySettings(process, [filament, other, {}], {
    layer_height: 0.16,
    nozzle_temperature: 230,
    filament_retraction_length: 0.5,
  });
  assert.equal(applied.process['layer_height'], '0.16');
  assert.deepEqual(applied.filaments, [
    { nozzle_temperature: ['230'], filament_retraction_length: ['0.5'] },
    { nozzle_temperature: ['230', '230'] },
    {},
  ]);
  assert.deepEqual(applySettings(process, [filament]), { process, filaments: [filament] });
});
