/*
 * Lists settings with titles, descriptions and limits of their own, and flattens them into one
 * catalog of descriptors. A setting stands once under its group, and the descriptor's key, scope
 * and group come from that place. describeAll goes through this catalog before it infers
 * descriptors for the other keys of the presets, so an entry here takes the place of an inferred
 * type and range. The helpers at the end must stay function declarations, because the table calls
 * them while the module loads, before their lines are reached.
 */
import type { BambuSettingDescriptor, SettingChoice, SettingScope } from './descriptors.ts';

export interface BambuOptionGroup {
  /**
   * Also the key into the options table and the property name in the schema, so a renamed group
   * must be renamed in the table too.
   */
  readonly id: string;
  /**
   * Copied to each descriptor of the group, where it decides whether a changed value is written to
   * the process or the filament preset.
   */
  readonly scope: SettingScope;
  readonly label: string;
}

/**
 * The order here is the order of the groups in the catalog and the schema. "other-process" and
 * "other-filament" have no entries in the table: describe.ts files inferred settings under these
 * ids, and without them the schema would leave those settings out.
 */
export const bambuOptionGroups: readonly BambuOptionGroup[] = [
  { id: 'quality', scope: 'process', label: 'Quality' },
  { id: 'strength', scope: 'process', label: 'Strength' },
  { id: 'speed', scope: 'process', label: 'Speed' },
  { id: 'support', scope: 'process', label: 'Support' },
  { id: 'adhesion', scope: 'process', label: 'Plate and towers' },
  { id: 'other-process', scope: 'process', label: 'Other' },
  { id: 'temperature', scope: 'filament', label: 'Temperature' },
  { id: 'flow', scope: 'filament', label: 'Flow' },
  { id: 'cooling', scope: 'filament', label: 'Cooling' },
  { id: 'other-filament', scope: 'filament', label: 'Other' },
];

/**
 * The omitted fields are filled in from the entry's place in the table.
 */
type Details = Omit<BambuSettingDescriptor, 'key' | 'scope' | 'group'>;

/** What people change most, by group. */
const options: Readonly<Record<string, Readonly<Record<string, Details>>>> = {
  quality: {
    layer_height: {
      ...millimetres('Layer height', 0.04, 0.6),
      description: 'Lower layers are finer and take longer.',
    },
    initial_layer_print_height: {
      ...millimetres('First layer height', 0.04, 0.6),
      description: 'The first layer sticks better when it is not too low.',
    },
    seam_position: {
      ...choice('Seam position', ['nearest', 'aligned', 'back', 'random']),
      description: 'Where walls begin and end.',
    },
    ironing_type: {
      ...choice('Ironing', ['no ironing', 'top', 'topmost', 'solid']),
      description: 'Goes over flat surfaces once more to smooth them.',
    },
  },
  strength: {
    wall_loops: { ...whole('Walls', 0, 1000), description: 'How many lines each wall has.' },
    top_shell_layers: { ...whole('Top layers', 0, 1000), description: 'Solid layers at the top.' },
    bottom_shell_layers: {
      ...whole('Bottom layers', 0, 1000),
      description: 'Solid layers at the bottom.',
    },
    sparse_infill_density: {
      type: 'percent',
      title: 'Infill density',
      description: 'How much of the inside is filled.',
      unit: '%',
      minimum: 0,
      maximum: 100,
    },
    sparse_infill_pattern: {
      ...choice('Infill pattern', [
        'grid',
        'gyroid',
        'line',
        'cubic',
        'triangles',
        'tri-hexagon',
        'honeycomb',
        'adaptivecubic',
        'alignedrectilinear',
        '3dhoneycomb',
        'lightning',
        'concentric',
        'crosshatch',
      ]),
      description: 'The shape of the infill.',
    },
  },
  speed: {
    outer_wall_speed: { ...speed('Outer wall speed'), description: 'Slower walls look better.' },
    inner_wall_speed: { ...speed('Inner wall speed'), description: 'For walls that nobody sees.' },
    sparse_infill_speed: { ...speed('Infill speed'), description: 'For the inside.' },
    initial_layer_speed: { ...speed('First layer speed'), description: 'Slower lines stick.' },
  },
  support: {
    enable_support: {
      type: 'bool',
      title: 'Supports',
      description: 'Holds up what would be printed in the air.',
    },
    support_type: {
      ...choice('Support type', ['normal(auto)', 'tree(auto)', 'normal(manual)', 'tree(manual)']),
      description: 'Trees touch the model less.',
    },
    support_threshold_angle: {
      ...whole('Support angle', 0, 90),
      unit: '°',
      description: 'Surfaces that are flatter than this are supported.',
    },
    support_on_build_plate_only: {
      type: 'bool',
      title: 'Supports on the plate only',
      description: 'None of them stands on the model.',
    },
  },
  adhesion: {
    brim_type: {
      ...choice('Brim', ['auto_brim', 'outer_only', 'inner_only', 'outer_and_inner', 'no_brim']),
      description: 'A flat rim that holds the model on the plate.',
    },
    brim_width: { ...millimetres('Brim width', 0, 100), description: 'How far the brim reaches.' },
    enable_prime_tower: {
      type: 'bool',
      title: 'Prime tower',
      description: 'Cleans the nozzle after each change of filament.',
    },
  },
  temperature: {
    nozzle_temperature: { ...degrees('Nozzle', 150, 350), description: 'While it prints.' },
    nozzle_temperature_initial_layer: {
      ...degrees('Nozzle, first layer', 150, 350),
      description: 'While it prints the first layer.',
    },
    textured_plate_temp: { ...degrees('Textured PEI plate', 0, 120), description: 'Of the bed.' },
    hot_plate_temp: { ...degrees('High temperature plate', 0, 120), description: 'Of the bed.' },
    cool_plate_temp: { ...degrees('Cool plate', 0, 120), description: 'Of the bed.' },
  },
  flow: {
    filament_flow_ratio: {
      type: 'float',
      title: 'Flow ratio',
      description: 'More than 1 prints thicker lines.',
      minimum: 0.01,
      maximum: 2,
    },
    filament_max_volumetric_speed: {
      type: 'float',
      title: 'Highest flow',
      description: 'How much the nozzle can melt.',
      unit: 'mm³/s',
      minimum: 0,
      maximum: 200,
    },
    filament_retraction_length: {
      ...millimetres('Retraction', 0, 18),
      nullable: true,
      description: 'How far the filament is pulled back before the nozzle travels.',
    },
  },
  cooling: {
    fan_min_speed: {
      ...whole('Lowest fan speed', 0, 100),
      unit: '%',
      description: 'Of the part fan.',
    },
    fan_max_speed: {
      ...whole('Highest fan speed', 0, 100),
      unit: '%',
      description: 'Of the part fan, on small layers.',
    },
    slow_down_layer_time: {
      ...whole('Least layer time', 0, 1000),
      unit: 's',
      description: 'Smaller layers are printed slower, so that they can cool.',
    },
  },
};

/**
 * The entry layer_height under quality gets the scope "process" and the group "quality". A group
 * without entries adds nothing, and entries under a name that is no group id are not read. Keys
 * must be unique over all groups, because describeAll keeps one setting for each key and a later
 * one would replace an earlier one.
 */
export const bambuOptionCatalog: readonly BambuSettingDescriptor[] = bambuOptionGroups.flatMap(
  ({ id: group, scope }) =>
    Object.entries(options[group] ?? {}).map(([key, details]) => ({
      key,
      scope,
      group,
      ...details,
    })),
);

/**
 * Without "as const" the type would widen to a plain string and no longer fit SettingType. The
 * description is left to the entry, and Details demands one.
 */
function millimetres(title: string, minimum: number, maximum: number) {
  return { type: 'float', title, unit: 'mm', minimum, maximum } as const;
}

/**
 * The minimum of 1 rules out a speed of 0.
 */
function speed(title: string) {
  return { type: 'float', title, unit: 'mm/s', minimum: 1, maximum: 1000 } as const;
}

/**
 * Whole degrees only: 230 is written as '230', and 220.5 is refused.
 */
function degrees(title: string, minimum: number, maximum: number) {
  return { type: 'int', title, unit: '°C', minimum, maximum } as const;
}

/**
 * The entry adds a unit where there is one. Fan speeds use this with '%' instead of the percent
 * type, whose texts carry the sign: 80 is written as '80', not as '80%'.
 */
function whole(title: string, minimum: number, maximum: number) {
  return { type: 'int', title, minimum, maximum } as const;
}

/**
 * The values go into the schema unchanged, and only the titles are reworded. A value that a preset
 * has but this list lacks is added later by describeKey, so the list need not be complete for a
 * preset to be described.
 */
function choice(title: string, values: readonly string[]) {
  const choices = values.map((value): SettingChoice => ({ value, title: wordsOf(value) }));
  return { type: 'enum', title, choices } as const;
}

function wordsOf(key: string): string {
  // 'normal(auto)' becomes 'Normal (auto)' and 'outer_and_inner' becomes 'Outer and inner'. A
  // first character without a capital form stays as it is, as in '3dhoneycomb'.
  const words = key.replaceAll('_', ' ').replace('(', ' (');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
