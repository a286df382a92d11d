import { defineConfig } from 'oxlint';

// The layers from the ground up: code imports what stands in its own row or below, never above.
const layers: string[][] = [
  ['core'],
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
  ],
  ['parameters', 'kinematics', 'filesystem'],
  ['runtime', 'revisions', 'chat'],
  ['gltf', 'module-vm', 'compute-store', 'opencascade', 'agent-host'],
  ['openscad', 'model-clients'],
  ['*-plugin'],
  ['desktop-runtime', 'desktop-services-host'],
];
const folders: Record<string, string> = {
  core: 'libs',
  types: 'libs',
  'json-schema': 'libs',
  'diagnostics-log': 'libs',
  'services-frames': 'libs',
  'desktop-services-host': 'libs',
  chat: 'libs',
  'model-server': 'libs',
  'model-clients': 'libs',
  '*-plugin': 'packages/plugins',
};

const importRules = layers.flatMap((row, level) => {
  const above = layers.slice(level + 1).flat();
  return row.map((name) => {
    const folder =
      name === '*-plugin' ? 'packages/plugins' : `${folders[name] ?? 'packages'}/${name}`;
    const forbidden = above.flatMap((other) => [`@zorlen/${other}`, `@zorlen/${other}/**`]);
    return {
      files: [`${folder}/**/*.ts`],
      rules: {
        'no-restricted-imports': [
          'error',
          {
            patterns: [
              {
                group: [...forbidden, '@zorlen/desktop-shell'],
                message: 'It stands in a layer above this one (see ARCHITECTURE.md).',
              },
              ...(name === '*-plugin'
                ? [
                    {
                      group: ['@zorlen/runtime/host'],
                      message: 'Plug-ins know the contracts, not the host.',
                    },
                  ]
                : []),
            ],
          },
        ],
      },
    };
  });
});

export default defineConfig({
  plugins: ['typescript', 'unicorn', 'oxc', 'import', 'promise'],
  categories: { correctness: 'error', suspicious: 'error' },
  rules: {
    'no-await-in-loop': 'off',
    'no-shadow': 'off',
    'no-unused-expressions': ['error', { allowTaggedTemplates: true }], // SQL statements are such
    'no-control-regex': 'off', // they are looked for on purpose, to refuse them
    'unicorn/require-module-specifiers': 'off', // an entry stays an ES module before it exports
    'import/no-unassigned-import': 'off',
    'unicorn/consistent-function-scoping': 'off', // a helper may stand beside its only use
  },
  ignorePatterns: ['**/fixtures/models/**'],
  overrides: importRules as never,
});
