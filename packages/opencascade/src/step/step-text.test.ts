/*
 * Short hand-written STEP texts go through parseStep, and what comes back is compared with plain
 * values. The first test looks at the parsed instances themselves. The others hand them on to the
 * readers of bodies and colours, or check the rule for usable names alone.
 */
import { expect, test } from 'vitest';
import {
  Enum,
  integerOf,
  itemAt,
  parseStep,
  readBodyLooks,
  Ref,
  StepColors,
  Typed,
  usableNameOf,
} from './step-text.ts';

test('the text of a file becomes instances', () => {
  // Instance 3 stands after 7 to show that the order of the file counts, not that of the numbers.
  // Its keyword is in lower case, and a line break splits its name.
  const { entities, complex, schema } = parseStep(`ISO-10303-21;
    FILE_SCHEMA (( 'AP214' )); DATA;
    #5=CARTESIAN_POINT('it''s /* no comment',(0.,1.5,/* a comment */-2.));
    #7=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,$));
    #3= /* here too */ trimmed_curve('ca
f\\X2\\00E9\\X0\\ \\X4\\0001F600\\X0\\',#2,(PARAMETER_VALUE(0.),#9));
    ENDSEC;`);
  expect(schema).toBe('AP214');
  expect([...entities]).toEqual([
    [5, ['CARTESIAN_POINT', ["it's /* no comment", [0, 1.5, -2]]]],
    [7, ['COMPLEX:LENGTH_UNIT', []]],
    [
      3,
      [
        'TRIMMED_CURVE',
        ['café \u{1f600}', new Ref(2), [new Typed('PARAMETER_VALUE', [0]), new Ref(9)]],
      ],
    ],
  ]);
  expect([...complex.get(7)!]).toEqual([
    ['LENGTH_UNIT', []],
    ['NAMED_UNIT', ['*']],
    ['SI_UNIT', [new Enum('MILLI'), null]],
  ]);
  expect(() => itemAt([1], 1)).toThrow('list index out of range');
  expect(() => integerOf('a')).toThrow("invalid literal for int() with base 10: 'a'");
});

test('assemblies that hold themselves, or too much, end', () => {
  // A product takes four numbers from its id on, so steps of ten leave id + 4 and id + 5 free for
  // what it holds.
  const product = (id: number) =>
    `#${id}=PRODUCT_DEFINITION('','',$,$);#${id + 1}=PRODUCT_DEFINITION_SHAPE('','',#${id});` +
    `#${id + 2}=SHAPE_DEFINITION_REPRESENTATION(#${id + 1},#${id + 3});#${id + 3}=SHAPE_REPRESENTATION('',(),$);`;
  const holds = (id: number, assembly: number, component: number) =>
    `#${id}=NEXT_ASSEMBLY_USAGE_OCCURRENCE('','','',#${assembly},#${component},$);`;
  // Product 20 holds itself, and 10 and 20 hold each other.
  const circle = [product(10), product(20), holds(1, 10, 20), holds(2, 20, 20), holds(3, 20, 10)];
  expect(readBodyLooks(parseStep(`DATA;${circle.join('')}`))).toEqual([]);
  // Each level holds the next one twice, so the paths double: 17 levels down there are 2^17 =
  // 131072.
  const levels = Array.from({ length: 40 }, (_, level) => 100 + 10 * level);
  const tower = levels.flatMap((id) => [
    product(id),
    holds(id + 4, id, id + 10),
    holds(id + 5, id, id + 10),
  ]);
  expect(() => readBodyLooks(parseStep(`DATA;${tower.join('')}`))).toThrow(
    'more than 100000 components',
  );
});

test('a solid has the colour of its faces, and that of its lines only without any other', () => {
  // Item 20 has a style with both a surface colour and a line colour, item 30 one with the line
  // colour alone.
  const file = parseStep(`DATA;
    #1=COLOUR_RGB('',0.8,0.7,0.6); #2=COLOUR_RGB('',0.1,0.1,0.1);
    #3=FILL_AREA_STYLE('',(#4)); #4=FILL_AREA_STYLE_COLOUR('',#1);
    #5=SURFACE_STYLE_USAGE(.BOTH.,#6); #6=SURFACE_SIDE_STYLE('',(#7)); #7=SURFACE_STYLE_FILL_AREA(#3);
    #8=CURVE_STYLE('',$,$,#2);
    #9=PRESENTATION_STYLE_ASSIGNMENT((#5,#8)); #10=PRESENTATION_STYLE_ASSIGNMENT((#8));
    #11=STYLED_ITEM('',(#9),#20); #12=STYLED_ITEM('',(#10),#30);
    ENDSEC;`);
  const colors = new StepColors(file);
  expect([colors.get(20), colors.get(30)]).toEqual([
    [0.8, 0.7, 0.6],
    [0.1, 0.1, 0.1],
  ]);
});

test('names that a program has made up are none', () => {
  // "SOLID" alone is refused, while "Solid base" below is kept.
  const names = ['', 'NONE', 'SOLID', '=>[0:1:1:3]', 'Open CASCADE STEP translator 7.9 2.1', '#12'];
  expect(names.map(usableNameOf)).toEqual(names.map(() => undefined));
  const given = ['Shell', 'Solid base', 'None of these'];
  expect(given.map(usableNameOf)).toEqual(given);
});
