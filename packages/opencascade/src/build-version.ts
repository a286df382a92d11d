import manifest from 'replicad-opencascadejs/package.json' with { type: 'json' };

/** The version of the builds that come with the application. It stands alone, so that reading it loads nothing else. */
export const occtBuildVersion = manifest.version;
