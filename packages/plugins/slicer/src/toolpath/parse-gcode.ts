/*
 * Turns a G-code program into straight segments with their time, filament and layer, along with
 * events and estimates. Text is cut into lines, and each line at its first semicolon: the part
 * before it runs as a command, the part after it is read as an annotation. Both change the same
 * state (position, units, kind, bead size, clock), and a segment copies that state at the moment
 * it is added, so the order of lines decides the result. `finish` comes last: it reads the line
 * still waiting and, where no comment announced a layer, finds the layers by height.
 */
import {
  dimensionPattern,
  headerEstimatePattern,
  inlineLayerPattern,
  layerChangePattern,
  layerHeightPattern,
  readHeaderDuration,
  readLabel,
  readPrintingTime,
  typeKind,
} from './annotations.ts';
import { cutArc, type Position } from './arcs.ts';
import { invalidRecord, readWords, ToolpathParseError, type Words } from './records.ts';
import {
  featureKinds,
  growColumns,
  type HeaderEstimate,
  type Toolpath,
  type ToolpathColumns,
  type ToolpathCoverage,
  type ToolpathEvent,
  type ToolpathLayer,
} from './toolpath.ts';

/** Larger numbers are commands of the printer's maker. */
const maximumFilaments = 64;
/** No printer is larger; a slipped decimal point shows here. */
const maximumCoordinate = 10_000;
const maximumVendorRecordLength = 120;
/**
 * The first place in the list, so 0, which is also what a fresh column holds.
 */
const UNKNOWN = featureKinds.indexOf('unknown');
/**
 * Millimetres. Wider or higher beads are ignored with a warning.
 */
const MAX_BEAD_DIMENSION = 5;
/** Below it, the nozzle only climbs along a spiral. */
const LEAST_LAYER_HEIGHT = 0.03;
/** Square millimetres of the usual filament of 1.75 mm. */
const FILAMENT_AREA = (Math.PI * 1.75 ** 2) / 4;

/**
 * Needs no blank after the number: "G1X5" gives "G1" and leaves "X5" for the words.
 */
const commandPattern = /^([A-Z])(\d+(?:\.\d+)?)/i;
/** What printers of Bambu Lab add to the common language. */
const vendorPattern =
  /^(?:M(?:400|412|6[23]\d|9[5-9]\d|10\d\d)|G(?:29\.\d+|39(?:\.\d+)?|380|392))$/;

/** Reads a whole program. Fails with a `ToolpathParseError`. */
export function parseGcode(program: Uint8Array | string): Toolpath {
  // Only a guess: 2,800 bytes make room for 100 segments, and the columns double when that is too
  // few.
  const parser = new GcodeParser(program.length / BYTES_PER_SEGMENT);
  parser.push(program);
  return parser.finish();
}

const PIECE_BYTES = 256 * 1024;
/** What a segment takes in dense programs; the others leave room. */
const BYTES_PER_SEGMENT = 28;

/** Reads a program piece by piece, so that a page can go on meanwhile. */
export class GcodeParser {
  /**
   * One decoder serves all pieces, because it holds the bytes of a character that was cut between
   * two of them.
   */
  readonly #decoder = new TextDecoder();
  /** The last line, as long as its end hasn't come. */
  #rest = '';
  /**
   * Counts blank lines and comments too, so that errors name the line as an editor shows it.
   */
  #record = 0;

  #position: Position = { x: 0, y: 0, z: 0 };
  /**
   * An axis becomes known by an absolute coordinate or G92, and unknown again by homing. Segments
   * need all three.
   */
  #isKnown: Known = { x: false, y: false, z: false };
  #isRelative = false;
  #isExtrusionRelative = false;
  #isInInches = false;
  /**
   * The E value reached so far, from which absolute extrusion is measured.
   */
  #extruder = 0;
  #isHeated = false;
  /**
   * Millimetres a minute. It stays until the next F; while it is 0, segments take no time.
   */
  #feedrate = 0;
  #tool = 0;
  /**
   * Seconds since the start, summed from moves and dwells. Acceleration isn't counted.
   */
  #clock = 0;
  /** The place in the list of kinds. */
  #kind = UNKNOWN;
  #width = 0;
  #height = 0;
  #isInHeader = false;
  #isWiping = false;

  /**
   * Replaced as a whole when it grows, so a reference taken before that writes into the old
   * arrays.
   */
  #columns: ToolpathColumns;
  #segmentCount = 0;
  #hasAnnouncedLayers = false;
  #layers: ToolpathLayer[] = [];
  readonly #events: ToolpathEvent[] = [];
  readonly #coverage: ToolpathCoverage = { records: 0, known: 0, vendor: 0, unknown: 0 };
  readonly #warnings = new Set<string>();
  #headerEstimate: HeaderEstimate | undefined;
  #slicerEstimate: number | undefined;
  readonly #isForPicture: boolean;

  /**
   * The expected number of segments spares copying, and may be wrong. A picture also shows programs for printers that
   * are heated by a command of their own, or by hand; else these are refused.
   */
  constructor(expectedSegments = 1024, { isForPicture = false } = {}) {
    this.#isForPicture = isForPicture;
    // At least one entry, as doubling a capacity of 0 would never make room.
    this.#columns = growColumns(undefined, Math.max(1, Math.ceil(expectedSegments)));
  }

  push(program: Uint8Array | string): void {
    if (typeof program === 'string') {
      this.#readLines(program);
      return;
    }
    for (let start = 0; start < program.length; start += PIECE_BYTES) {
      const piece = program.subarray(start, start + PIECE_BYTES);
      this.#readLines(this.#decoder.decode(piece, { stream: true }));
    }
  }

  /**
   * Hands out the parser's own lists and arrays, not copies, so nothing should be pushed
   * afterwards.
   */
  finish(): Toolpath {
    // The last line may lack its line break. The call without arguments flushes what the decoder
    // still holds.
    this.#readLine(this.#rest + this.#decoder.decode());
    this.#rest = '';
    if (!this.#hasAnnouncedLayers) this.#layerByHeight();
    return {
      columns: this.#columns,
      segmentCount: this.#segmentCount,
      layers: this.#layers,
      events: this.#events,
      coverage: this.#coverage,
      warnings: this.#warnings,
      ...(this.#headerEstimate && { headerEstimate: this.#headerEstimate }),
      ...(this.#slicerEstimate !== undefined && { slicerEstimate: this.#slicerEstimate }),
    };
  }

  #readLines(text: string): void {
    // A line cut between pieces is joined here: "G1 X1", then "0\nG1", gives the line "G1 X10" and
    // leaves "G1" waiting.
    const lines = (this.#rest + text).split('\n');
    this.#rest = lines.pop()!;
    for (const line of lines) this.#readLine(line);
  }

  /**
   * The command runs before its comment is read, so a label behind a move counts from the next
   * move on.
   */
  #readLine(line: string): void {
    this.#record += 1;
    const comment = line.indexOf(';');
    const record = (comment === -1 ? line : line.slice(0, comment)).trim();
    // Programs for serial lines have numbers and checksums, which say nothing here.
    const text = record[0] === 'N' ? record.replace(/^N\d+\s*|\*\d+$/g, '') : record;
    // "N12 G1 X5*71" arrives here as "G1 X5". Blank records aren't counted in the coverage.
    if (text !== '') this.#execute(text, this.#record);
    if (comment !== -1) this.#annotate(line.slice(comment + 1));
  }

  /**
   * Puts each record into one class of the coverage. The order matters: tools first, then commands
   * of the vendor, then the handlers, and whatever is left is unknown.
   */
  #execute(text: string, record: number): void {
    this.#coverage.records += 1;
    const [command, letter = '', digits] = commandPattern.exec(text) ?? [];
    // Going through a number drops leading zeros, so "g01" finds the handler of "G1". Text that is
    // no command becomes "NaN", which has no handler.
    const name = letter.toUpperCase() + Number(digits);
    const isTool = letter.toUpperCase() === 'T';
    if (isTool && Number(digits) < maximumFilaments) {
      this.#coverage.known += 1;
      this.#tool = Number(digits);
      this.#events.push({ time: this.#clock, kind: 'tool-change', value: this.#tool });
      return;
    }
    if (isTool || vendorPattern.test(name)) {
      this.#coverage.vendor += 1;
      const kept = text.slice(0, maximumVendorRecordLength);
      this.#events.push({ time: this.#clock, kind: 'vendor', record: kept });
      // U1 has to stand alone: "U10" is no pause.
      if (name === 'M400' && /\sU1(?:\s|$)/i.test(text)) this.#pause();
      return;
    }
    const handler = this.#handlers[name];
    if (command !== undefined && handler) {
      this.#coverage.known += 1;
      const tail = text.slice(command.length);
      // Remarks in parentheses become a blank rather than nothing, so that "X5(a)Y6" stays two
      // words. An unclosed one reaches to the end.
      const words = readWords(
        tail.includes('(') ? tail.replaceAll(/\([^)]*\)?/g, ' ') : tail,
        record,
      );
      // Inches apply to G commands only; the words of M commands are no lengths.
      handler(this.#isInInches && name.startsWith('G') ? inMillimetres(words) : words, record);
      return;
    }
    // Their words aren't read, since a message such as "M0 Change the filament" would make
    // `readWords` fail.
    if (name === 'M0' || name === 'M1') {
      this.#coverage.known += 1;
      this.#pause();
      return;
    }
    this.#coverage.unknown += 1;
  }

  /**
   * The clock stands still, as the program doesn't tell how long a pause lasts.
   */
  #pause(): void {
    this.#events.push({ time: this.#clock, kind: 'pause' });
  }

  /**
   * Has to be declared before `#handlers`, which reads this field while the parser is constructed.
   * The same holds for `#ignore`.
   */
  readonly #heat = ({ S, R }: Words) => {
    if (S !== undefined || R !== undefined) this.#isHeated = true;
  };
  readonly #ignore = () => {};

  /**
   * Words are read before a handler is called, so a malformed word fails even in a command that is
   * ignored.
   */
  readonly #handlers: Readonly<
    Record<string, ((words: Words, record: number) => void) | undefined>
  > = {
    G0: (words, record) => this.#linearMove(words, record),
    G1: (words, record) => this.#linearMove(words, record),
    G2: (words, record) => this.#arcMove(words, record, true),
    G3: (words, record) => this.#arcMove(words, record, false),
    // P is milliseconds and S seconds: "G4 P500 S2" adds 2.5 to the clock, without a segment.
    G4: ({ P = 0, S = 0 }) => (this.#clock += P / 1000 + S),
    G20: () => (this.#isInInches = true),
    G21: () => (this.#isInInches = false),
    G28: (words) => this.#home(words),
    G90: () => (this.#isRelative = false),
    // Makes E relative as well, whatever M82 said. After G90, the choice of M82 or M83 counts
    // again.
    G91: () => (this.#isRelative = true),
    G92: (words) => this.#resetPosition(words),
    M82: () => (this.#isExtrusionRelative = false),
    M83: () => (this.#isExtrusionRelative = true),
    M104: this.#heat,
    M109: this.#heat,
    // Fans, the bed, progress and limits of the motors move nothing.
    ...Object.fromEntries(
      ['M73', 'M84', 'M106', 'M107', 'M140', 'M190', 'M201', 'M203', 'M204', 'M205', 'M221'].map(
        (name) => [name, this.#ignore],
      ),
    ),
  };

  /**
   * Runs before anything else of a move, so that the feedrate is set when its segment is timed.
   */
  #requireModes({ E, F }: Words, record: number): void {
    // Marking the nozzle as heated lets the move pass the check below, and keeps the warning to
    // the first such line.
    if (E !== undefined && !this.#isHeated && this.#isForPicture) {
      this.#isHeated = true;
      this.#warnings.add(
        `From line ${record} on the program prints without having heated the nozzle: the printer has to do that by itself.`,
      );
    }
    if (E !== undefined && !this.#isHeated) {
      throw new ToolpathParseError(
        'TOOLPATH_UNINITIALIZED_MOTION',
        record,
        'moves the extruder before any nozzle temperature was commanded.',
      );
    }
    if (F === undefined) return;
    if (F <= 0) throw invalidRecord(record, 'commands a non-positive feedrate.');
    this.#feedrate = F;
  }

  /**
   * Works on copies and leaves the state alone, because the segment still has to start from the
   * old position.
   */
  #readTarget(words: Words, record: number): { target: Position; isKnown: Known } {
    const target = { ...this.#position };
    const isKnown = { ...this.#isKnown };
    for (const [axis, letter] of axes) {
      const value = words[letter];
      if (value === undefined) continue;
      if (!this.#isRelative) {
        target[axis] = value;
        isKnown[axis] = true;
      } else if (isKnown[axis]) {
        // A relative step from an unknown place is dropped, and the axis stays unknown.
        target[axis] += value;
      }
      // Looks at the place reached, not at the step: from X9990, a relative X20 ends at 10010 and
      // is refused.
      if (Math.abs(target[axis]) > maximumCoordinate) {
        throw invalidRecord(
          record,
          `targets ${letter}=${target[axis]} outside ±${maximumCoordinate} mm.`,
        );
      }
    }
    return { target, isKnown };
  }

  /**
   * Moves the extruder's count on, so it must run once for each move, also where no segment
   * follows. In absolute mode, E12.5 after E10 gives 2.5, and E11.7 after that gives -0.8, a
   * retraction.
   */
  #readExtrusion({ E }: Words): number {
    if (E === undefined) return 0;
    if (this.#isExtrusionRelative || this.#isRelative) {
      // Keeps the sum right for a later change to absolute values.
      this.#extruder += E;
      return E;
    }
    const extrusion = E - this.#extruder;
    this.#extruder = E;
    return extrusion;
  }

  #linearMove(words: Words, record: number): void {
    this.#requireModes(words, record);
    const { target, isKnown } = this.#readTarget(words, record);
    const extrusion = this.#readExtrusion(words);
    // Both ends must be known. The first "G1 X10 Y10 Z0.2" of a program therefore only sets the
    // position.
    if (isEveryKnown(this.#isKnown) && isEveryKnown(isKnown)) this.#emitSegment(target, extrusion);
    this.#commitPose(target, isKnown);
  }

  #arcMove(words: Words, record: number, isClockwise: boolean): void {
    this.#requireModes(words, record);
    const { target, isKnown } = this.#readTarget(words, record);
    const extrusion = this.#readExtrusion(words);
    if (isEveryKnown(this.#isKnown) && isEveryKnown(isKnown)) {
      const ends = { start: this.#position, end: target, isClockwise };
      const pieces = cutArc(ends, words, record);
      for (const end of pieces) {
        // The pieces share the filament equally: 1.2 mm over 6 pieces is 0.2 mm each.
        this.#emitSegment(end, extrusion / pieces.length);
        // The next piece starts where this one ended, since `#emitSegment` takes its start from
        // the position.
        this.#position = end;
      }
    }
    this.#commitPose(target, isKnown);
  }

  #commitPose(target: Position, isKnown: Known): void {
    this.#position = target;
    this.#isKnown = isKnown;
  }

  /** Where the switches are, only the printer knows. */
  #home(words: Words): void {
    // Asks for the letter, not its value, as "G28 X" has a letter without a number.
    const named = axes.filter(([, letter]) => letter in words);
    const isKnown = { ...this.#isKnown };
    for (const [axis] of named.length > 0 ? named : axes) isKnown[axis] = false;
    this.#isKnown = isKnown;
  }

  /**
   * G92 renames the current place without moving, so no segment arises. Without words, all axes
   * and the extruder become 0; "G92 E0" leaves the axes alone.
   */
  #resetPosition(words: Words): void {
    const isWhole = Object.keys(words).length === 0;
    const position = { ...this.#position };
    const isKnown = { ...this.#isKnown };
    for (const [axis, letter] of axes) {
      if (!isWhole && !(letter in words)) continue;
      position[axis] = words[letter] ?? 0;
      isKnown[axis] = true;
    }
    this.#commitPose(position, isKnown);
    if (isWhole || 'E' in words) this.#extruder = words['E'] ?? 0;
  }

  /**
   * Adds a segment from the current position, which the callers move on afterwards.
   */
  #emitSegment({ x, y, z }: Position, extrusion: number): void {
    const from = this.#position;
    const length = Math.hypot(x - from.x, y - from.y, z - from.z);
    // A line with nothing but a feedrate, for example.
    if (length === 0 && extrusion === 0) return;
    const index = this.#segmentCount;
    const capacity = this.#columns.kinds.length;
    if (index === capacity) this.#columns = growColumns(this.#columns, capacity * 2);
    // What comes before the first announced layer still needs one. `#startLayer` later takes it
    // over.
    if (this.#layers.length === 0) this.#openLayer(undefined, true);
    const layer = this.#layers.at(-1)!;
    // Only a printed line tells the height; a lifted travel move would give too much. A height
    // from a comment stays.
    if (extrusion > 0 && length > 0) layer.z ??= z;

    // Without a way, the filament's length counts: 0.8 mm of retraction at F1800 takes 0.8 × 60 /
    // 1800 = 0.027 s.
    const seconds =
      this.#feedrate > 0 ? ((length || Math.abs(extrusion)) * 60) / this.#feedrate : 0;
    const columns = this.#columns;
    columns.positions[index * 6] = from.x;
    columns.positions[index * 6 + 1] = from.y;
    columns.positions[index * 6 + 2] = from.z;
    columns.positions[index * 6 + 3] = x;
    columns.positions[index * 6 + 4] = y;
    columns.positions[index * 6 + 5] = z;
    // A wipe goes over what is printed, and prints nothing itself.
    columns.kinds[index] = this.#isWiping ? UNKNOWN : this.#kind;
    columns.layers[index] = layer.index;
    columns.times[index] = seconds;
    columns.extrusion[index] = extrusion;
    columns.feedrates[index] = this.#feedrate;
    columns.tools[index] = this.#tool;
    columns.widths[index] = this.#width;
    columns.heights[index] = this.#height;
    columns.volumes[index] = extrusion * FILAMENT_AREA;
    columns.starts[index] = this.#clock;
    // Needs both a label for the kind and an announced layer.
    columns.confidence[index] = this.#kind !== UNKNOWN && !layer.implicit ? 1 : 0;
    this.#segmentCount = index + 1;
    // Added up in double precision and only rounded in the columns, so rounding errors don't pile
    // up.
    this.#clock += seconds;
    layer.segmentCount += 1;
    layer.endTime = this.#clock;
  }

  #annotate(comment: string): void {
    const dimension = dimensionPattern.exec(comment);
    if (dimension) {
      this.#setDimension(dimension[1]!, Number(dimension[2]));
      return;
    }
    if (layerChangePattern.test(comment)) {
      this.#startLayer();
      return;
    }
    const inline = inlineLayerPattern.exec(comment);
    if (inline) {
      this.#startLayer(Number(inline[1]));
      return;
    }
    const height = layerHeightPattern.exec(comment);
    const layer = this.#layers.at(-1);
    // Once a comment has given the layer its height, further ones fall through to the readers
    // below.
    if (height && layer && !layer.zAnnotated) {
      layer.z = Number(height[1]);
      layer.zAnnotated = true;
      return;
    }
    const label = readLabel(comment);
    if (label !== undefined) {
      this.#kind = featureKinds.indexOf(typeKind(label));
      return;
    }
    this.#readMark(comment);
  }

  #setDimension(name: string, value: number): void {
    if (value <= 0 || value > MAX_BEAD_DIMENSION) {
      this.#warnings.add('Invalid bead dimensions were ignored.');
    } else if (name.endsWith('WIDTH')) {
      this.#width = value;
    } else {
      this.#height = value;
    }
  }

  #readMark(comment: string): void {
    const mark = comment.trim();
    if (mark === 'HEADER_BLOCK_START' || mark === 'HEADER_BLOCK_END') {
      this.#isInHeader = mark === 'HEADER_BLOCK_START';
      return;
    }
    // Counts inside the header block only.
    const duration = this.#isInHeader ? headerEstimatePattern.exec(comment)?.[1] : undefined;
    if (duration !== undefined) {
      this.#headerEstimate = { seconds: readHeaderDuration(duration), source: 'bambu-header' };
      return;
    }
    const seconds = readPrintingTime(comment);
    if (seconds !== undefined) this.#slicerEstimate = seconds;
    if (mark === 'WIPE_START' || mark === 'WIPE_END') this.#isWiping = mark === 'WIPE_START';
  }

  #startLayer(z?: number): void {
    this.#hasAnnouncedLayers = true;
    const last = this.#layers.at(-1);
    // Segments before the first announcement join the first layer, so that they don't make one
    // more.
    if (last?.implicit) {
      last.implicit = false;
      if (z !== undefined) last.z = z;
      last.zAnnotated = z !== undefined;
    } else {
      this.#openLayer(z, false);
    }
    const value = this.#layers.length - 1;
    this.#events.push({ time: this.#clock, kind: 'layer-change', value });
  }

  #openLayer(z: number | undefined, implicit: boolean): void {
    this.#layers.push({
      index: this.#layers.length,
      ...(z !== undefined && { z }),
      zAnnotated: z !== undefined,
      firstSegment: this.#segmentCount,
      segmentCount: 0,
      startTime: this.#clock,
      endTime: this.#clock,
      implicit,
    });
  }

  /** In a program without layer comments, a layer begins where something is printed at another height. */
  #layerByHeight(): void {
    // Replaces the layer that was opened implicitly while reading. Heights are compared with the
    // last layer found, not with the line before, so a slow spiral still gets a new layer once it
    // has climbed more than the least height.
    const { positions, extrusion, layers, starts, times } = this.#columns;
    const found: ToolpathLayer[] = [];
    let next = 0; // the first segment since the last printed one: the way to a layer belongs to it
    for (let index = 0; index < this.#segmentCount; index += 1) {
      const at = index * 6;
      // Lifts and retractions don't move in x or y, and so begin no layer.
      const isMoved =
        positions[at] !== positions[at + 3] || positions[at + 1] !== positions[at + 4];
      if (!isMoved || extrusion[index]! <= 0) continue;
      const z = positions[at + 5]!;
      // The first printed line always opens a layer, as nothing is near -Infinity. Going down
      // counts too, as when parts are printed one after another.
      if (Math.abs(z - (found.at(-1)?.z ?? -Infinity)) > LEAST_LAYER_HEIGHT) {
        const startTime = starts[next]!;
        // The column holds 32-bit numbers, in which 0.2 reads as 0.20000000298; rounding makes it
        // 0.2 again.
        found.push({
          index: found.length,
          z: Number(z.toFixed(4)),
          zAnnotated: false,
          firstSegment: next,
          segmentCount: 0,
          startTime,
          endTime: startTime,
          implicit: true,
        });
      }
      next = index + 1;
    }
    // Nothing was printed, so the layers stay as they were read.
    if (found.length === 0) return;
    for (const [index, layer] of found.entries()) {
      // Each layer reaches to the start of the next, and the last one takes the moves after the
      // print. No segment is left out.
      const end = found[index + 1]?.firstSegment ?? this.#segmentCount;
      layer.segmentCount = end - layer.firstSegment;
      layer.endTime = starts[end - 1]! + times[end - 1]!;
      layers.fill(index, layer.firstSegment, end);
    }
    this.#layers = found;
  }
}

type Known = Readonly<Record<(typeof axes)[number][0], boolean>>;

const axes = [
  ['x', 'X'],
  ['y', 'Y'],
  ['z', 'Z'],
] as const;

/**
 * S and P are missing because they hold no lengths.
 */
const lengthLetters = ['X', 'Y', 'Z', 'E', 'F', 'I', 'J', 'R'];

function inMillimetres(words: Words): Words {
  // The copy keeps letters without a number, which homing and G92 look for. X1 becomes 25.4.
  const converted = { ...words };
  for (const letter of lengthLetters) {
    const value = words[letter];
    if (value !== undefined) converted[letter] = value * 25.4;
  }
  return converted;
}

function isEveryKnown({ x, y, z }: Known): boolean {
  return x && y && z;
}
