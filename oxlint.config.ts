/*
 * Turns the layer tables and the package manifests into import rules for oxlint. The manifests are
 * read once, while the configuration loads; each package then gets fences from its layer and its
 * declared dependencies, and the listed source folders get finer ones for each depth of file.
 * Later overrides replace the import rule of earlier ones instead of adding to it, so a narrower
 * override has to repeat the fences that should still hold. A package or folder without a place in
 * the tables throws, which stops the lint run.
 */
import { globSync, readFileSync } from 'node:fs';
import { dirname, relative, sep } from 'node:path';
import { defineConfig } from 'oxlint';

// The layers from the ground up: code imports what stands in its own row or below, never above.
const layers: string[][] = [
  ['core', 'voxels'],
  ['types'],
  [
    'json-schema',
    'units',
    'rpc',
    'project',
    'diagnostics-log',
    'services-frames',
    'workbench',
    'model-server',
    'contained-processes',
    'verified-download',
    'desktop-shell',
  ],
  ['parameters', 'kinematics', 'filesystem'],
  ['runtime', 'revisions', 'chat'],
  [
    'gltf',
    'module-vm',
    'compute-store',
    'opencascade',
    'agent-host',
    'machine-host',
    'native-kernels',
  ],
  ['model-clients', 'metrova', 'nurbs-kernel', 'usage-reports'],
  [
    'kestrelio',
    'metrova-runs',
    'cad-tool-server',
    'shell-service',
    'external-agents',
    'page-channels',
  ],
  ['openscad'],
  ['*-plugin'],
  ['desktop-runtime', 'desktop-services-host'],
  ['client'],
];

// The same for the folders within large packages: each imports those of its own row and below.
// Tests may import whatever their package has.
const folderLayers: Record<string, (string | string[])[]> = {
  'packages/kestrelio/src': [
    'values',
    'kernel',
    'topology',
    'guard',
    'curves',
    'meshes',
    'bodies',
    'booleans',
    'planar',
    'sketches',
    'drawings',
    'sheets',
    'parts',
    'sheet-metal',
    'features',
    'text',
    'exchange',
    'pictures',
  ],
  'packages/openscad/src': [
    'language',
    'customizer',
    'values',
    'geometry',
    'text',
    'files',
    'imports',
    'modules',
    'evaluation',
    'output',
  ],
  'packages/runtime/src': [
    'contracts',
    'client',
    'plugins',
    'configuration',
    'machines',
    'memory-file-system', // pages can load the folders up to here
    'compute',
    'observation',
    'model-globals',
    'diagnostics',
    'kernel-services',
    'middleware',
    'host',
  ],
  'client/src': [
    'notice',
    'dialog',
    'menu',
    'account',
    'project',
    'geometry',
    'measure',
    'picture',
    'program',
    'editor',
    'parameters',
    'model',
    'machines',
    'dock',
    'viewer',
    'workspace',
    'files',
    'terminal',
    'browser',
    'backup',
    'chat',
    'branches',
    'history',
    'earlier',
    'other-branch',
    'decisions',
    'updates',
    'reports',
    'start',
    'window',
  ],
  'packages/agent-host/src': [
    'contract',
    'log',
    'store',
    'run',
    'host',
    'channel',
    'messages',
    'context',
    'gateway',
    'session',
  ],
  'packages/revisions/src': [
    'contract',
    'channel',
    'objects',
    'records',
    'large-objects',
    'merge',
    'capture',
    'history',
    'git',
    'workflows',
    'cloud',
    'materialize',
    'saving',
    'actors',
    'placement',
    'service',
  ],
  'packages/machine-host/src': [
    'admission',
    'secrets',
    'services',
    'store',
    'directory',
    'operations',
    'jobs',
    'machines',
    'host',
  ],
  'libs/external-agents/src': [
    'agents',
    'dialects',
    'connection',
    'discovery',
    'project-settings',
    'requests',
    'projection',
    'session',
  ],
  'packages/native-kernels/src': [
    'manifest',
    'variants',
    'packaging',
    'store',
    'acquisition',
    'preparation',
    'sandbox',
    'session',
    'hosting',
    ['python', 'dotnet'],
    'kernel',
    'binding',
    'python-kernel',
    'testing',
  ],
  'packages/nurbs-kernel/src': [
    'runtime',
    'curves',
    'surfaces',
    'bodies',
    'usd',
    'meshes',
    'operations',
  ],
  'libs/chat/src': [
    'records',
    'contract',
    'questions',
    'edit',
    'web',
    'skills',
    'packages',
    'artifacts',
    'machines',
    'rpc',
    'registry',
  ],
  'packages/desktop-shell/src': [
    'system',
    'wire',
    'ports',
    'pages',
    'browser',
    'web',
    ['page', 'dialogs', 'utilities'],
    'memory',
  ],
  'libs/desktop-services-host/src': [
    'packages',
    'admission',
    'files',
    'bundling',
    'project-host',
    'geometry',
    'machines',
    'tools',
    'shell',
    'agent',
  ],
  'src/main': [
    'diagnostics',
    'health',
    'admission',
    'account',
    'updates',
    'quick-look',
    'interface',
    'recovery',
    'native-kernels',
    'browser',
    'brokers',
    'environment',
    'requests',
    'lifecycle',
  ],
  'packages/plugins/grbl/src': [
    'protocol',
    'state',
    'program',
    'controller',
    'procedures',
    'run',
    'session',
    'simulator',
  ],
  'libs/shell-service/src': [
    'git-view',
    'grant',
    'leftovers',
    'supervisor',
    'launch',
    'custody',
    'agent',
    'terminal',
    'windows',
  ],
  'packages/filesystem/src': [
    'derived',
    'changes',
    'watching',
    'view',
    'wire',
    'disk',
    'obeyed',
    'authority',
    'served',
    'bridge',
    'tools',
  ],
};

interface Manifest {
  readonly name: string;
  readonly dependencies?: Readonly<Record<string, string>>;
  readonly devDependencies?: Readonly<Record<string, string>>;
}

/**
 * Paths are relative to the working directory, as are the globs below, so linting has to start at
 * the root of the repository. The cast checks nothing.
 */
const readManifest = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as Manifest;
/**
 * A package's own name counts as declared, so that it may import itself by name. Spreading a
 * missing dependency list adds nothing.
 */
const declaredBy = ({ name, dependencies, devDependencies }: Manifest) =>
  new Set([name, ...Object.keys({ ...dependencies, ...devDependencies })]);

/**
 * What the root manifest declares may be imported by every package without declaring it again.
 */
const forAll = declaredBy(readManifest('package.json'));
const packages = globSync('{client,{libs,packages,packages/plugins}/*}/package.json').map(
  (path) => ({ folder: dirname(path), manifest: readManifest(path) }),
);
/**
 * Only names in this set can be reported as undeclared. A dependency that none of the packages
 * declares gets no fence from here.
 */
const known = new Set(packages.flatMap(({ manifest }) => [...declaredBy(manifest)]));

/**
 * One pattern of `no-restricted-imports`. The regex is tested against the import path as written,
 * not against the file it resolves to.
 */
interface ImportFence {
  readonly regex: string;
  readonly message: string;
}

/**
 * Builds the fences that follow from a package's manifest: nothing from a higher layer, nothing
 * undeclared, and not the whole desktop shell. Plug-ins are also kept from the runtime's host.
 */
function fencesOf({ folder, manifest }: (typeof packages)[number]): ImportFence[] {
  const layerName = manifest.name.replace('@zorlen/', '').replace(/.*(?=-plugin$)/, '*');
  const level = layers.findIndex((row) => row.includes(layerName));
  // A new package therefore has to be added to `layers` before anything can be linted.
  if (level < 0) throw new Error(`${folder} has no place in the layers of oxlint.config.ts.`);
  // Packages of the same row are left out, so they may import each other if they declare it. For
  // the top row this is empty, and the pattern made from it matches no package name.
  const above = layers.slice(level + 1).flat();
  // For example, a name that another package declares is fenced off here, unless this manifest or
  // the root one has it too.
  const undeclared = known.difference(declaredBy(manifest)).difference(forAll);
  // The ending `(?:/|$)` makes a name match as a whole, with or without a subpath: a fence for
  // 'chat' leaves 'chat-tools' alone. The '*' of the plug-ins has to become '.*' to work in a
  // regex, and one replacement is enough because only one row has it.
  return [
    {
      regex: `^@zorlen/(?:${above.join('|').replace('*', '.*')})(?:/|$)`,
      message: 'It stands in a layer above this one (see ARCHITECTURE.md).',
    },
    {
      regex: `^(?:${[...undeclared].map((name) => RegExp.escape(name)).join('|')})(?:/|$)`,
      message: `${folder}/package.json doesn't declare it.`,
    },
    {
      regex: '^@zorlen/desktop-shell$',
      message: 'Only the main process knows the whole shell.',
    },
    ...(layerName === '*-plugin'
      ? [{ regex: '^@zorlen/runtime/host$', message: 'Plug-ins know the contracts, not the host.' }]
      : []),
  ];
}

// Each package has its code in `src`, so a relative path into another `src` leaves the package.
const otherPackages: ImportFence = {
  regex: '^\\.\\./(?:.*/)?src/',
  message: 'It is part of another package: import what that offers by its name.',
};

/**
 * Used for code in the root's `src`, which belongs to none of the packages and so gets no fences
 * from a manifest.
 */
const otherProcesses: ImportFence = {
  regex: '^(?:\\.\\./)+(?:main|preload|utility)/',
  message: 'Main process, pages and utilities stand apart. What they share belongs in a package.',
};

/**
 * Left out of the folder order and of the ban on relative paths into other packages. The layers
 * and declared dependencies still hold for them, through the first override of each package.
 */
const TESTS = ['**/*.{test,bench}.{ts,tsx}', '**/{fixtures,testing}/**'];

/** The fences of one folder of `folderLayers`, for files at each depth, whose imports are relative. */
function orderFolders(source: string, rows: readonly (string | string[])[]) {
  // Splits each path below the source into its parts, so the first is the folder to look up. Files
  // that lie directly in the source folder are not found, and get no folder fences.
  const files = globSync(`${source}/*/**/*.{ts,tsx}`).map((path) =>
    relative(source, path).split(sep),
  );
  // The number of folders above the deepest file: 'curves/a/b.ts' has three parts and gives 2.
  // With no files at all the maximum is -Infinity, which `Array.from` treats as length 0, so no
  // rules result.
  const deepest = Math.max(...files.map(({ length }) => length - 1));
  // These two hold test material, so they need no row of their own.
  const listed = new Set([...rows.flat(), 'fixtures', 'testing']);
  for (const [folder] of files) {
    if (listed.has(folder!)) continue;
    throw new Error(`${source}/${folder} has no place in the folderLayers of oxlint.config.ts.`);
  }
  // 'packages/runtime/src' is owned by the package in 'packages/runtime'. 'src/main' doesn't end
  // in `src/`, finds no owner, and falls back to the fence between processes.
  const owner = packages.find(({ folder }) => `${folder}/` === `${source}/`.replace(/src\/$/, ''));
  // Repeated in each override below, which would otherwise lift the package's fences for the very
  // files it orders.
  const outer = [...(owner ? fencesOf(owner) : [otherProcesses]), otherPackages];
  return rows.flatMap((row, level) => {
    const above = rows.slice(level + 1).flat();
    // The last row has nothing above it, so the rules of its package stay in force unchanged.
    if (above.length === 0) return [];
    return [row].flat().flatMap((folder) =>
      Array.from({ length: deepest }, (_, depth) => ({
        files: [`${source}/${folder}/${'*/'.repeat(depth)}*.{ts,tsx}`],
        excludeFiles: TESTS,
        rules: restrictImports([
          ...outer,
          {
            regex: `^${'\\.\\./'.repeat(depth + 1)}(?:${above.join('|')})/`,
            message: `It stands above ${folder} (see folderLayers in oxlint.config.ts).`,
          },
        ]),
      })),
    );
  });
}

/**
 * Has to be defined before `importRules`, which calls it while the module loads. All patterns for
 * a file must come in one call, since the rule holds a single list.
 */
const restrictImports = (patterns: readonly ImportFence[]) => ({
  'no-restricted-imports': ['error', { patterns }],
});

/**
 * The order matters: general overrides first, the folder order last, so that the last match for a
 * file is the strictest.
 */
const importRules = [
  ...packages.flatMap((one) => {
    const files = [`${one.folder}/src/**/*.{ts,tsx}`];
    const fences = fencesOf(one);
    // The first override covers tests too. The second replaces it for the remaining files, and
    // therefore lists the same fences again.
    return [
      { files, rules: restrictImports(fences) },
      { files, excludeFiles: TESTS, rules: restrictImports([...fences, otherPackages]) },
    ];
  }),
  {
    files: ['src/**/*.ts'],
    excludeFiles: TESTS,
    rules: restrictImports([otherProcesses, otherPackages]),
  },
  ...Object.entries(folderLayers).flatMap(([source, rows]) => orderFolders(source, rows)),
];

// What the folders of this library share with each other, but models don't call, begins with "_":
// a model's editor lists the public members first, and TypeScript has no narrower word for it.
const sharedInsideLibrary = {
  files: ['packages/{kestrelio,plugins/smlib}/src/**/*.ts'],
  rules: { 'no-underscore-dangle': 'off' },
};

export default defineConfig({
  plugins: ['typescript', 'unicorn', 'oxc', 'import', 'promise'],
  categories: { correctness: 'error', suspicious: 'error' },
  rules: {
    'no-await-in-loop': 'off',
    'no-shadow': 'off',
    'no-underscore-dangle': ['error', { allow: ['_meta'] }], // agents and tool servers name it so
    'no-unused-expressions': ['error', { allowTaggedTemplates: true }], // SQL statements are such
    'no-control-regex': 'off', // they are looked for on purpose, to refuse them
    'unicorn/require-module-specifiers': 'off', // an entry stays an ES module before it exports
    'import/no-unassigned-import': 'off',
    'import/no-cycle': ['error', { ignoreTypes: true }],
    'unicorn/consistent-function-scoping': 'off', // a helper may stand beside its only use
  },
  ignorePatterns: ['**/fixtures/models/**'],
  overrides: [...importRules, sharedInsideLibrary] as never,
});
