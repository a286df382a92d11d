/*
 * Feeds single package references to libraryVersionMismatches. A row with a version expects
 * exactly one warning that names it, and a row with undefined expects none: equal versions,
 * wildcards, ranges, missing versions and unknown libraries pass silently.
 */
import { expect, test } from 'vitest';
import { libraryVersionMismatches } from './library-versions.ts';

const libraries = { PicoGK: '2.5.2', Shapes: '1.0' };

test.each([
  ['Include="PicoGK" Version="2.5.1"', '2.5.1'],
  ['Version = "[2.5.1-beta.1]"\n  include=\'picogk\'', '2.5.1-beta.1'],
  ['Include="PicoGK" Version="[2.5.2]"', undefined],
  ['Include="PicoGK" Version="2.*"', undefined],
  ['Include="PicoGK" Version="[2.0,3.0)"', undefined],
  ['Include="PicoGK"', undefined],
  ['Include="Other" Version="1.0"', undefined],
])('a reference with %s', (attributes, declared) => {
  // The reference stands on the third line, which the location must tell. Its small p shows that
  // the tag's case doesn't matter.
  const text = `<Project>\n<ItemGroup>\n<packageReference ${attributes} />\n`;
  const issues = libraryVersionMismatches('a.csproj', text, libraries);
  expect(issues).toMatchObject(
    declared === undefined
      ? []
      : [
          {
            message: `a.csproj references PicoGK ${declared}, but the picogk kernel runs PicoGK 2.5.2. Set Version="2.5.2" on its PackageReference and restore, so the project runs the same library inside and outside Qiv.`,
            location: { fileName: 'a.csproj', startLineNumber: 3 },
          },
        ],
  );
  expect(issues).toHaveLength(declared === undefined ? 0 : 1);
});
