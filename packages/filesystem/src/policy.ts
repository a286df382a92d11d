import { isAtOrBelow } from '@zorlen/core';
import {
  chatsDirectory,
  type PathAccess,
  type PathPolicy,
  type PathPolicyRow,
} from '@zorlen/types';

/** The application's own folder inside every project. */
export const reservedQivDirectory = '.qiv';

/** Members of ".qiv" that no row names: retired layouts, and families that this build doesn't know. */
export const reservedQivPathClassification: PathPolicyRow = Object.freeze({
  class: 'records',
  versioned: false,
  agentAccess: 'read-write',
  watch: 'ui',
});

const authored: PathPolicyRow = Object.freeze({
  class: 'authored',
  versioned: true,
  agentAccess: 'read-write',
  watch: 'ui',
});

const repository: PathPolicyRow = Object.freeze({
  class: 'repository',
  versioned: false,
  agentAccess: 'hidden',
  watch: 'none',
});

/** Paths in any repository, also inside the project. Git runs what its settings name, so nothing may write there. */
const inRepository = /(?:^|\/)\.git(?:\/|$)/;

/**
 * Git takes any folder for a repository that has a file "HEAD" beside some others, whose names anything may have. Whoever
 * can't be trusted with a repository may write no such file.
 */
export function isRepositoryHead(path: string): boolean {
  return /(?:^|\/)HEAD$/i.test(path);
}

/**
 * Git runs this hook when somebody merely looks. A repository may have its hooks in any folder, and many projects keep
 * them among their files.
 */
export function isLookingHook(name: string): boolean {
  return /^post-index-change(?:\.exe)?$/i.test(name);
}

/** Whether Git finds by the name of a file what it runs. */
export function isForGit(path: string): boolean {
  return isRepositoryHead(path) || isLookingHook(path.slice(path.lastIndexOf('/') + 1));
}

/** Whether no program looks for files of such a path by itself, so that whoever made them may have named them. */
export function isPlainPath(rooted: string): boolean {
  const isInstruction = rooted.split('/').some((name) => instructionFile.test(name));
  return !dottedName.test(rooted) && !isForGit(rooted) && !isInstruction;
}

const dottedName = /(?:^|\/)\./;

/** Paths that other programs obey. Whoever writes there has them act outside of Qiv, also later, so a person decides. */
function obeyed(consequence: string, row: PathPolicyRow = authored): PathPolicyRow {
  return Object.freeze({ ...row, agentAccess: 'read-only', consequence });
}

const skills = 'Agents follow it in later chats.';

/** Names that other programs look for in any folder. */
const obeyedNames: Readonly<Record<string, PathPolicyRow>> = {
  '.agents': obeyed(skills),
  '.claude': obeyed('Claude follows it and runs commands in it.'),
  '.codex': obeyed('Codex follows it and runs commands in it.'),
  '.grok': obeyed('Grok follows it and runs commands in it.'),
  '.cursor': obeyed('Cursor follows it and runs commands in it.'),
  '.gemini': obeyed('Gemini follows it and runs commands in it.'),
  '.mcp.json': obeyed('Agents run commands in it.'),
  '.vscode': obeyed('Editors run commands in it.'),
  '.idea': obeyed('Editors run commands in it.'),
  '.zed': obeyed('Editors run commands in it.'),
  '.devcontainer': obeyed('Editors run commands in it.'),
  '.devcontainer.json': obeyed('Editors run commands in it.'),
  '.envrc': obeyed('Terminals run commands in it.'),
  '.gitconfig': obeyed('Git runs commands in it, where a repository includes it.'),
};

const inObeyed = new RegExp(
  `(?:^|/)(${Object.keys(obeyedNames).map(RegExp.escape).join('|')})(?:/|$)`,
);

/** Names at the top of a project. Elsewhere they belong to libraries, which come and go with their files. */
const instructionFile = /^(?:claude(?:\.local)?|agents(?:\.override)?)\.md$/iu; // "u" for "ſ", as below
const instructions = obeyed(skills);
const workflows = ['.github/workflows', '.gitlab-ci.yml'];
const workflowsRow = obeyed('The Git host runs it after the next backup.');

/** The first folder that a path lies at or below decides. */
const rows: readonly (readonly [folder: string, row: PathPolicyRow])[] = [
  [`${reservedQivDirectory}/parameters`, authored],
  [`${reservedQivDirectory}/views`, authored], // views of models, as somebody saved them
  [`${reservedQivDirectory}/artifacts`, reservedQivPathClassification],
  // Places of skills from earlier versions, which are still read.
  [`${reservedQivDirectory}/skills`, obeyed(skills, reservedQivPathClassification)],
  [`${reservedQivDirectory}/skill-store.json`, obeyed(skills, reservedQivPathClassification)],
  // An agent that wrote here could give itself the person's approval, and its searches would find themselves.
  [chatsDirectory, Object.freeze({ ...reservedQivPathClassification, agentAccess: 'hidden' })],
];

/** Where revisions keep records of the application. */
export const versionedQivFolders: readonly string[] = rows
  .filter(([, { versioned }]) => versioned)
  .map(([folder]) => folder);

/** Where a project has what other programs obey, if it has it: all that is hidden from the list of its files. */
export const obeyedPaths: readonly string[] = [
  ...Object.keys(obeyedNames),
  ...workflows,
  ...rows.flatMap(([folder, { consequence }]) => (consequence === undefined ? [] : folder)),
];

/** What each path of a project is. The folders of run checkouts lie beside the project, not in it. */
export const qivPathPolicy: PathPolicy = {
  classify(spelled) {
    // Whole trees are asked about, and all other rules are about names that begin with a dot.
    if (instructionFile.test(spelled)) return instructions;
    if (!dottedName.test(spelled)) return authored;
    // Many disks take other spellings for the same name. "ſ" is "s" for them, and only their capitals are equal.
    const path = spelled.toUpperCase().toLowerCase();
    if (inRepository.test(path)) return repository;
    const named = rows.find(([folder]) => isAtOrBelow(path, folder));
    if (named) return named[1];
    // ".qiv" itself counts as authored: leaving it out would leave out the parameters inside it.
    if (path.startsWith(`${reservedQivDirectory}/`)) return reservedQivPathClassification;
    if (workflows.some((one) => isAtOrBelow(path, one))) return workflowsRow;
    const [, name] = inObeyed.exec(path) ?? [];
    return name === undefined ? authored : obeyedNames[name]!;
  },
};

/** Orders the grants: a higher rank allows more. */
export function pathAuthorityRank(access: PathAccess): number {
  return { hidden: 0, 'read-only': 1, 'read-write': 2 }[access];
}
