import manifest from 'replicad-opencascadejs/package.json' with { type: 'json' };

/** Of the builds that come with the application. An entry of its own, so that reading it loads nothing else. */
export const occtBuildVersion = manifest.version;
