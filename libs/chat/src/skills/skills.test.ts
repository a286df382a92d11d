/*
 * Checks how skills are found, resolved and parsed, from the files of a project down to single
 * front matter texts. The first tests open a fixture project over the shipped skills, list its
 * skills through `discoverSkills` and call tools on the same project, so list and tools have to
 * agree. The later ones call the functions for system skills and front matter directly, without a
 * project. The shipped skills are read once, before the tests run, and shared by them.
 */
import { expect, test, vi } from 'vitest';
import { openProject } from '../fixtures/project.ts';
import { discoverSkills } from './project-skills.ts';
import { readShippedSkills } from './shipped-skills.ts';
import { discoverSystemSkills, resolveSystemSkill } from './system-skill.ts';
import { parseFrontmatterRecord, parseSkillFrontmatter } from './front-matter.ts';

const shippedSkills = await readShippedSkills();
const { skills: systemSkills } = shippedSkills;

/**
 * `more` has to end in a line break of its own, since the closing fence follows it directly.
 */
const skill = (name: string, more = '') =>
  `---\nname: ${name}\ndescription: 'About ${name}'\n${more}---\n\nHow to.`;

async function open(entries: Readonly<Record<string, string>>) {
  const project = await openProject(entries, { shippedSkills });
  // The search runs when a test calls `skills`, over the same shipped skills that the project was
  // opened with.
  return { ...project, skills: () => discoverSkills(project.files, systemSkills) };
}

test('skills of the project join those of the application, and what is none is passed over', async () => {
  const { skills, call } = await open({
    '.agents/skills/gears/SKILL.md': skill('gears', 'source: system\nwhen_to_use: For gears.\n'),
    '.agents/skills/gears/tables/teeth.md': 'Teeth',
    '.agents/skills/old/SKILL.md': skill('old', 'enabled: "false"\n'),
    '.agents/skills/plain/SKILL.md': 'No front matter',
    '.agents/skills/nameless/SKILL.md': '---\nname: nameless\n---\n',
    '.agents/skills/empty/notes.md': '',
    '.qiv/skills/gears/SKILL.md': skill('gears'),
    '.qiv/skill-store.json': JSON.stringify({
      skills: {
        gears: { status: 'shadowed', installedPath: '.qiv/store/gears/SKILL.md' },
        other: { status: 'installed', installedPath: '.qiv/store/gears/SKILL.md' },
      },
    }),
    '.qiv/store/gears/SKILL.md': skill('gears'),
  });
  const all = await skills();
  // `plain` has no front matter, `nameless` no description and `empty` no SKILL.md, so none of
  // them is listed. The store's `other` points at the file of `gears` and adds no name. `old` is
  // listed although it is disabled.
  expect(all.map(({ name }) => name)).toEqual(
    [...systemSkills.map(({ slug }) => slug), 'gears', 'old'].toSorted(),
  );
  // Three places hold `gears`. The one in `.agents/skills` wins, and the other two are told in
  // `shadowedSources`, in this order.
  expect(all.find(({ name }) => name === 'gears')).toMatchObject({
    description: 'About gears',
    resourceUri: 'file:.agents/skills/gears/SKILL.md',
    path: '.agents/skills/gears',
    source: 'project', // whatever it says itself
    whenToUse: 'For gears.',
    enabled: true,
    shadowedSources: [{ source: 'legacy' }, { source: 'qiv-store' }],
  });

  // `Gears` finds the skill, which answers under its listed name. Its SKILL.md is not among the
  // supporting files.
  expect(await call('use_skill', { skillName: 'Gears' })).toMatchObject({
    isError: false,
    skillName: 'gears',
    content: expect.stringContaining('How to.'),
    supportingFiles: ['.agents/skills/gears/tables/teeth.md'],
  });
  // A disabled skill is refused with the same code as an unknown one. For the unknown one the
  // message also names a skill that exists.
  const refused = { errorCode: 'skillNotFound' };
  expect(await call('use_skill', { skillName: 'old' })).toMatchObject(refused);
  expect(await call('use_skill', { skillName: 'none' })).toMatchObject({
    ...refused,
    message: expect.stringContaining('gears'),
  });
});

// A folder without SKILL.md and a plain file both count as the project's own, though neither is a
// usable skill.
test('what the project has in the place of a skill hides it, in the list and in the view', async () => {
  const { skills, files, call } = await open({
    '.agents/skills/circuits/notes.txt': 'Mine',
    '.agents/skills/kcl-models': 'A file',
  });
  const names = (await skills()).map(({ name }) => name);
  expect(names).not.toContain('circuits');
  expect(names).not.toContain('kcl-models');
  expect(await files.exists('.agents/skills/circuits/SKILL.md')).toBe(false);
  const read = { targetFile: '.agents/skills/jscad-models/SKILL.md' };
  expect(await call('read_file', read)).toMatchObject({ success: true });
  const edit = { ...read, oldString: 'JSCAD', newString: 'Other' };
  const approve = Object.assign(vi.fn(), { recall: vi.fn() });
  expect(await call('edit_file', edit, { approve })).toMatchObject({ isError: true });
  expect(approve).not.toHaveBeenCalled(); // nobody could allow it
});

test('a file in the way of their folder keeps no skill from being read', async () => {
  const { skills, files } = await open({ '.agents/skills': 'A file' });
  const all = await skills();
  expect(all).toHaveLength(systemSkills.length);
  // The path comes from the list and has to exist in the project's view, even though
  // `.agents/skills` is itself a file here.
  expect(await files.exists(all[0]!.skillPath!)).toBe(true);
});

test('a skill that is a text alone has no files', () => {
  const [first] = systemSkills;
  // The key has to go altogether: an empty list of files would still give the skill a folder and
  // the answer a `baseDirectory`.
  const { files: _, ...text } = first!;
  const [found] = discoverSystemSkills([text]);
  const answer = resolveSystemSkill(found!, [text]);
  expect(answer).toMatchObject({ success: true, content: text.skillMarkdown, supportingFiles: [] });
  expect(answer).not.toHaveProperty('baseDirectory');
});

// A row holds its title, its lines of front matter and what differs from the defaults below.
// `1.10` has to stay a text, as a number it would turn into 1.1.
test.each<[string, string, object?]>([
  [
    'a folded block',
    'description: >-\n  Designs gears\n  and racks.\nversion: 1.10',
    { version: '1.10' },
  ],
  ['a literal block', 'description: |\n  Designs gears\n  and racks.'],
  [
    'quotes within quotes',
    'description: "Designs \\"gears\\" and racks."',
    { description: 'Designs "gears" and racks.' },
  ],
  ['a plain text of two lines', 'description: Designs gears\n  and racks.'],
  ['a colon, which is no YAML', 'description: Designs: gears', { description: 'Designs: gears' }],
  [
    'members within others',
    'description: Designs gears and racks.\nmetadata:\n  name: other\n  version: 1.10\nenabled: false',
    { version: '1.10', enabled: false },
  ],
])('skills say what they are for in %s', (_, more, expected = {}) => {
  const content = `---\nname: gears\n${more}\n---\nHow to.`;
  // `expected` comes last so that a row can replace a default, as the last row does with `enabled:
  // false`. Its nested `name: other` must not replace `gears`.
  expect(parseSkillFrontmatter(content, 'gears/SKILL.md')).toMatchObject({
    name: 'gears',
    description: 'Designs gears and racks.',
    enabled: true,
    ...expected,
  });
});

test('front matter that is no YAML is read line by line', () => {
  // `: d` lacks a key and `no colon` a separator, so both are dropped. `rest` comes after the
  // closing fence and is not read. Line ends of both kinds are mixed.
  const text = '---\r\na: "b: c"\r\n: d\nno colon\n__proto__: e\non: true\na: f\n---\nrest: g';
  const record = parseFrontmatterRecord(text);
  // Entries are compared because `__proto__` in an object literal would mean the prototype, not a
  // member. The second `a` replaces the value but keeps the place of the first.
  expect(Object.entries(record)).toEqual([
    ['a', 'f'],
    ['__proto__', 'e'],
    ['on', true],
  ]);
  // Without an opening fence, or without a closing one, there is no front matter at all.
  expect(parseFrontmatterRecord('a: b')).toEqual({});
  expect(parseFrontmatterRecord('---\na: b')).toEqual({});
});
