/**
 * Reads the few settings that tell how a repository's files are to be understood, and writes a new
 * config from them. formatSettings goes through the text line by line, remembers the current
 * section and keeps values of "core", "extensions" and the LFS filter only. viewConfig builds its
 * text from that result alone, so no line of the repository's config is copied. The ref storage is
 * returned for the caller to judge, but is not written.
 */
export interface FormatSettings {
  readonly repositoryFormatVersion: string;
  readonly objectFormat?: string;
  readonly refStorage?: string;
  readonly ignoreCase?: string;
  readonly precomposeUnicode?: string;
  /** The repository uses Git LFS as Git LFS itself sets it up. */
  readonly lfsFilter: boolean;
}

/** What "git lfs install" writes. Any other filter is somebody's own program. */
const lfsInstalled: Readonly<Record<string, string>> = {
  clean: 'git-lfs clean -- %f',
  smudge: 'git-lfs smudge -- %f',
  process: 'git-lfs filter-process',
  required: 'true',
};

/**
 * Accepted values go into the new config without quotes, so they must not hold spaces, quotes or
 * line breaks. A value of another form counts as not set.
 */
const settingValue = /^[a-z0-9]+$/;

/** The settings of a repository that tell how its files are to be read. */
export function formatSettings(text: string): FormatSettings {
  // A later line replaces an earlier one with the same key, as the last value wins in Git too.
  const settings = new Map<string, string>();
  const filter = new Map<string, string>();
  let section = '';
  for (const line of text.split(/\r?\n/)) {
    const header = /^\s*\[([A-Za-z0-9.-]+)(?:\s*"((?:[^"\\]|\\.)*)")?\s*\]/.exec(line);
    if (header) {
      section = sectionNameOf(header[1]!.toLowerCase(), header[2]);
      continue;
    }
    const [, name, value = ''] = /^\s*([A-Za-z0-9-]+)\s*=\s*(.*?)\s*$/.exec(line) ?? [];
    if (name === undefined) continue;
    const key = name.toLowerCase();
    if (section === 'filter.lfs') filter.set(key, value);
    if (section === 'core' || section === 'extensions') {
      // The value ends at the first space or comment sign, so "1 ; later" becomes "1". Filter
      // commands are stored whole above, since they contain spaces.
      settings.set(`${section}.${key}`, value.split(/[\s#;]/, 1)[0]!.toLowerCase());
    }
  }
  const read = (key: string) => {
    const value = settings.get(key);
    return value !== undefined && settingValue.test(value) ? value : undefined;
  };
  const optional = {
    objectFormat: read('extensions.objectformat'),
    refStorage: settings.get('extensions.refstorage'),
    ignoreCase: read('core.ignorecase'),
    precomposeUnicode: read('core.precomposeunicode'),
  };
  // The filter counts only if "clean" or "process" is exactly the installed command and no key
  // recorded for it differs from the installed set.
  return {
    repositoryFormatVersion: read('core.repositoryformatversion') ?? '0',
    ...(Object.fromEntries(
      Object.entries(optional).filter(([, value]) => value !== undefined),
    ) as Partial<FormatSettings>),
    lfsFilter:
      ['process', 'clean'].some((key) => filter.get(key) === lfsInstalled[key]) &&
      filter.entries().every(([key, value]) => lfsInstalled[key] === value),
  };
}

/**
 * Any other subsection gives an empty name, which matches no section that is read. Thus the keys
 * below [core "x"] are not mistaken for those of [core].
 */
function sectionNameOf(name: string, subsection: string | undefined): string {
  if (subsection === undefined) return name;
  return name === 'filter' && subsection === 'lfs' ? 'filter.lfs' : '';
}

/** Settings for a view of the repository: with no remote, helper or hook. */
export function viewConfig(settings: FormatSettings): string {
  const { repositoryFormatVersion, objectFormat, ignoreCase, precomposeUnicode } = settings;
  // Values that are not set are left out, and so is a section without any. A repository that names
  // no object format gets no "extensions" heading.
  const section = (name: string, values: Readonly<Record<string, string | undefined>>) => {
    const lines = Object.entries(values).flatMap(([key, value]) =>
      value === undefined ? [] : `\t${key} = ${value}`,
    );
    return lines.length > 0 ? [`[${name}]`, ...lines] : [];
  };
  // The empty last item ends the text with a line break.
  return [
    ...section('core', {
      repositoryformatversion: repositoryFormatVersion,
      bare: 'false',
      ignorecase: ignoreCase,
      precomposeunicode: precomposeUnicode,
    }),
    ...section('extensions', { objectformat: objectFormat }),
    ...(settings.lfsFilter ? section('filter "lfs"', lfsInstalled) : []),
    '',
  ].join('\n');
}
