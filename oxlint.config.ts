import { globSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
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
  ['openscad', 'model-clients', 'metrova', 'nurbs-kernel', 'usage-reports'],
  ['kestrelio', 'metrova-runs', 'cad-tool-server', 'shell-service', 'external-agents'],
  ['*-plugin'],
  ['desktop-runtime', 'desktop-services-host'],
];

// The same within packages/runtime: `client` is for pages, and knows the second row alone.
const runtimeLayers = [
  ['compute'],
  ['contracts', 'plugins'],
  ['kernel-services', 'diagnostics'],
  ['host', 'middleware', 'observation'],
];

interface Manifest {
  readonly name: string;
  readonly dependencies?: Readonly<Record<string, string>>;
  readonly devDependencies?: Readonly<Record<string, string>>;
}

const readManifest = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as Manifest;
const declaredBy = ({ name, dependencies, devDependencies }: Manifest) =>
  new Set([name, ...Object.keys({ ...dependencies, ...devDependencies })]);

const forAll = declaredBy(readManifest('package.json'));
const packages = globSync('{client,{libs,packages,packages/plugins}/*}/package.json').map(
  (path) => ({ folder: dirname(path), manifest: readManifest(path) }),
);
const known = new Set(packages.flatMap(({ manifest }) => [...declaredBy(manifest)]));

interface ImportFence {
  readonly regex: string;
  readonly message: string;
}

function fencesOf({ folder, manifest }: (typeof packages)[number]): ImportFence[] {
  const layerName = manifest.name.replace('@zorlen/', '').replace(/.*(?=-plugin$)/, '*');
  const level = layers.findIndex((row) => row.includes(layerName));
  const above = level < 0 ? [] : layers.slice(level + 1).flat();
  const undeclared = known.difference(declaredBy(manifest)).difference(forAll);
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

/** Fences between folders of one package, whose imports are relative. */
function fenceOff(folders: readonly string[]): ImportFence {
  return {
    regex: `^(?:\\.\\./)+(?:${folders.join('|')})/`,
    message: 'It stands in a layer above this one (see runtimeLayers in oxlint.config.ts).',
  };
}

const restrict = (folder: string, fences: readonly ImportFence[]) => ({
  files: [`${folder}/**/*.{ts,tsx}`],
  rules: { 'no-restricted-imports': ['error', { patterns: fences }] },
});

const runtime = packages.find(({ folder }) => folder === 'packages/runtime')!;
const importRules = [
  ...packages.map((one) => restrict(`${one.folder}/src`, fencesOf(one))),
  ...[...runtimeLayers, ['client']].flatMap((row, level) => {
    const others =
      row[0] === 'client'
        ? runtimeLayers.toSpliced(1, 1).flat()
        : runtimeLayers.slice(level + 1).flat();
    if (others.length === 0) return [];
    return row.map((name) =>
      restrict(`packages/runtime/src/${name}`, [...fencesOf(runtime), fenceOff(others)]),
    );
  }),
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
    'unicorn/consistent-function-scoping': 'off', // a helper may stand beside its only use
  },
  ignorePatterns: ['**/fixtures/models/**'],
  overrides: [...importRules, sharedInsideLibrary] as never,
});
