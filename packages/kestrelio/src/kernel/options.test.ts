/*
 * Pins down how public functions check their options and carry old names forward, down to the
 * exact wording of each message. Three invented functions are declared as the module loads, and
 * one name stays undeclared to cover the path without an entry. The checks by `_opts` need no
 * other state, while the tests of former names collect what `_warn` sends in an array that is
 * emptied after each test.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, describe, test } from 'vitest';
import {
  _distance,
  _keywordOnly,
  _opts,
  _renamed,
  _withOptions,
  declareOptions,
} from './options.ts';
import { setWarningHandler } from './warnings.ts';

interface ArcOptions {
  arcSize?: number;
  align?: string;
}
// Declared once at module level, because a second declaration of the same name throws. 'Unknown'
// has no entry, so `_opts` knows no positional count for it and can't check one.
declareOptions<ArcOptions>('Tube', 3, ['arcSize', 'align']);
declareOptions('Ring', 1, []);
declareOptions('Nothing', 0, []);

describe('options', () => {
  // The count includes the options, so Tube may get 4 arguments. With {} and a count of 5, the
  // options are taken off and 4 are reported; with undefined, all 5 are. A number or an array in
  // the place of the options counts as one positional argument too many.
  for (const [name, options, count, message] of [
    ['Tube', 4, 4, 'Tube() takes 3 positional arguments but 4 were given'],
    ['Tube', {}, 5, 'Tube() takes 3 positional arguments but 4 were given'],
    ['Tube', undefined, 5, 'Tube() takes 3 positional arguments but 5 were given'],
    ['Ring', [], 2, 'Ring() takes 1 positional argument but 2 were given'],
    ['Nothing', 1, 1, 'Nothing() takes 0 positional arguments but 1 was given'],
    ['Unknown', 5, 1, 'Unknown(): the options must be an object, not number'],
    ['Unknown', { a: 1 }, 1, "Unknown() got an unexpected option 'a' (it takes no options)"],
    [
      'Tube',
      { arc_size: 1 },
      4,
      "Tube() got an unexpected option 'arc_size'; did you mean 'arcSize'? (the options are camelCase)",
    ],
    [
      'Tube',
      { arcsize: 1 },
      4,
      "Tube() got an unexpected option 'arcsize'; did you mean 'arcSize'?",
    ],
    ['Tube', { alin: 1 }, 4, "Tube() got an unexpected option 'alin'; did you mean 'align'?"],
    [
      'Tube',
      { color: 1 },
      4,
      "Tube() got an unexpected option 'color' (its options: arcSize, align)",
    ],
  ] as const) {
    test(message, () => {
      assert.throws(() => _opts(name, options, count), { name: 'TypeError', message });
    });
  }

  // Keys with a leading underscore pass even for an undeclared function, whose count of 9 is not
  // held against anything.
  test('pass when they are known, absent or the package’s own', () => {
    _opts('Tube', { arcSize: 1, _inner: 2 }, 4);
    _opts('Tube', null, 4);
    _opts('Tube', undefined, 3);
    _opts('Unknown', { _inner: 1 }, 9);
  });
});

// From flaw to lawn, the f is dropped and an n is added, which makes 2. The empty words cover both
// ends: a table with one column, and one whose loop never runs.
test('words differ by the characters to change', () => {
  assert.equal(_distance('flaw', 'lawn'), 2);
  assert.equal(_distance('same', 'same'), 0);
  assert.equal(_distance('', 'four'), 4);
  assert.equal(_distance('four', ''), 4);
});

describe('former names', () => {
  // The handler reads this variable at each call, so it goes on working after `afterEach` puts a
  // new array here.
  let warnings: string[] = [];
  beforeEach(() => setWarningHandler((warning) => warnings.push(warning)));
  afterEach(() => {
    warnings = [];
    setWarningHandler(console.warn);
  });

  // The two forms of an entry: a plain new name, and a new name with a function that converts the
  // old value, here true to 'true'.
  const names = { angleTol: 'angleTolerance', round: ['corners', String] } as const;

  test('work with a warning', () => {
    assert.deepEqual(_renamed('Edge.continuity', { angleTol: 1 }, '0.6.0', names), {
      angleTolerance: 1,
    });
    assert.deepEqual(_renamed('offset', { round: true }, '0.6.0', names), { corners: 'true' });
    assert.deepEqual(warnings, [
      'Edge.continuity: angleTol is angleTolerance since kestrelio 0.6.0; angleTol will be removed',
      'offset: round is corners since kestrelio 0.6.0; round will be removed',
    ]);
  });

  // A former name that holds undefined still warns, but sets nothing under the new name. The
  // second call finds no former name, so it returns the very same object and adds no warning.
  test('leave the default where they hold nothing, and the given record as it is', () => {
    const options = { angleTol: undefined, other: 1 };
    assert.deepEqual(_renamed('Edge.continuity', options, '0.6.0', names), { other: 1 });
    assert.ok('angleTol' in options);
    const current = { angleTolerance: 1 };
    assert.equal(_renamed('Edge.continuity', current, '0.6.0', names), current);
    assert.equal(warnings.length, 1);
  });

  test('are refused beside the new ones', () => {
    const both = { angleTol: 1, angleTolerance: 2 };
    assert.throws(() => _renamed('Edge.continuity', both, '0.6.0', names), {
      name: 'TypeError',
      message:
        'Edge.continuity: angleTol is angleTolerance since kestrelio 0.6.0; pass angleTolerance alone',
    });
    // The conflict is thrown before the warning would be sent.
    assert.deepEqual(warnings, []);
  });

  test('a bare value stands for the option that it once was', () => {
    assert.deepEqual(_keywordOnly<{ seams?: boolean }>('Face.edges', true, '0.6.0', 'seams'), {
      seams: true,
    });
    assert.deepEqual(warnings, [
      'Face.edges: pass seams as an option, edges({ seams: true }), since kestrelio 0.6.0; a positional seams will be refused',
    ]);
  });
});

test('options at the end are told from items by being plain records', () => {
  const options = { close: true };
  assert.deepEqual(_withOptions([[0, 0], options]), [[[0, 0]], options]);
  // A Date is an object but no plain record, so it stays among the items and the options come back
  // empty.
  const items = [[0, 0], new Date(0)];
  assert.deepEqual(_withOptions(items), [items, {}]);
});
